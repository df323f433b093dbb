// Loads many rows into an Oracle table.
#pragma once

#include <functional>

#include "access/Loader.h"
#include "base/Epoch.h"
#include "oracle/Connection.h"

namespace lumaris {

// What is to happen with a row that the server refuses.
enum TLoadErrorAction : uint8_t { dpAbort, dpFail, dpIgnore };

class TOCILoaderColumn final : public TQVLoaderColumn {
public:
    // Dates and times keep their kind: only how they are written depends on it.
    void SetDataType(uint16_t dataType) override;

    bool National = false;
    std::string DateFormat;  // of texts; a format model

private:
    friend class TOCILoader;
    uint16_t externalType_ = 0;
    bool isLob_ = false;
    size_t offset_ = 0;  // in a row of the buffer
};

// Through the direct path of a client library, which writes the table's blocks and goes past
// SQL, or with INSERT statements for 200 rows each, which serve every connection.
class TOCILoader final : public TQVLoader {
public:
    TOCILoader() { SkipReadOnlyColumns = false; }
    ~TOCILoader() override;

    bool DirectPath = true;
    enum TProp : int { PropDirectPath = 1059 };
    // Called by FlushPending for a row (from 1) and column (from 0) of the direct path. The
    // answer is dpFail at first, which raises the error; dpIgnore leaves the row out, dpAbort
    // ends with EAbort.
    std::function<void(const EError& error, int32_t column, int32_t row, TLoadErrorAction& action)> OnLoadError;

    void SetConnection(TQVConnection* connection) override;
    void SetProp(int code, const TVariant& value) override;
    TVariant GetProp(int code) override;

    void PutColumnData(int32_t column, int32_t row, const TVariant& value) override;
    void FlushPending() override;
    void Finish() override;
    void Reset() override;

protected:
    std::unique_ptr<TQVLoaderColumn> CreateColumn() const override { return std::make_unique<TOCILoaderColumn>(); }
    void FillColumn(TQVLoaderColumn& column, const TFieldDesc& field) const override;
    void InternalPrepare() override;
    void DoPutColumnData(int32_t column, int32_t row, const TVariant& value) override;
    bool CanPutColumnData() const override { return DirectPath || insert_.GetPrepared(); }

private:
    struct TCell {
        const uint8_t* Data;
        size_t Size;
    };

    TOCILoaderColumn& Column(size_t index) const { return static_cast<TOCILoaderColumn&>(*Columns()[index]); }
    // That of the direct path. When it has ended, frees the path and raises an error.
    const TOCISvcCtx& SvcCtx();
    void PrepareInsert();
    void PrepareDirectPath();
    void DescribeColumn(void* columnList, size_t index);
    bool IsWide(const TOCILoaderColumn& column) const;
    TCell Store(const TOCILoaderColumn& column, uint8_t* slot, const TVariant& value);
    TCell StoreText(const TOCILoaderColumn& column, uint8_t* slot, std::string_view text);
    TCell StoreBytes(const TOCILoaderColumn& column, uint8_t* slot, TByteView bytes);
    void SetEntry(int32_t item, int32_t column, TCell cell);  // no data: NULL
    // Gives what wasn't put in the waiting rows its value: NULL, or that of the row before.
    void FillGaps(int32_t count);
    void EndBatch(int32_t count);
    void InsertRows(int32_t count);
    void LoadRows(int32_t count);
    bool HandleError(const EError& error, int32_t row);
    void FreeDirectPath() noexcept;

    TOCIConnection* oraConnection_ = nullptr;
    TOCICommand insert_;
    int32_t batchRows_ = 0;

    TSvcCtxRef svcCtx_;
    TOCIHandle context_, columnArray_, stream_;
    size_t rowSize_ = 0;
    TBytes rows_;
    TEpoch load_;                     // what an error event may end
    uint32_t sentRows_ = 0;           // of those that wait; some when a batch has failed
    std::vector<bool> filled_;        // which entries were put
    std::vector<TCell> cells_;        // what they were given
    std::vector<TBytes> kept_;        // the last row of the batch before, unless values are cleared
    std::vector<TBytes> longValues_;  // of the rows that aren't sent yet
};

}  // namespace lumaris
