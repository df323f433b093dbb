// The parameters of an Oracle command.
#pragma once

#include <memory>

#include "access/Params.h"
#include "base/TimeStamp.h"
#include "memdata/ObjectType.h"
#include "oracle/ClientValues.h"
#include "oracle/DataTypes.h"
#include "oracle/PieceReader.h"

namespace lumaris {

class TOCICommand;
class TOraObjectValue;
class TOraCursor;
class TOraLob;

// Keeps its values in the memory that the statement binds: one slot, one 16-bit length
// and one indicator for each item, so that nothing is copied when the statement runs.
// LOBs and cursors are shared objects, whose handles stand in the slots.
//
// Many items of one type are set fastest with the setters that take no variant.
class TOraParamDesc final : public TParamDesc {
public:
    explicit TOraParamDesc(TOCICommand* command);

    void SetDataType(uint16_t dataType) override;
    void SetSubDataType(uint16_t subDataType) override;
    void SetNational(bool national) override {
        if (national != national_) ForgetBind();
        national_ = national;
    }
    void SetColumnType(uint16_t dataType, uint16_t subDataType) override;
    // A command has one result at most: the one before becomes an output.
    void SetParamType(TParamDirection paramType) override;
    void SetSize(int32_t size) override;
    void SetArraySize(int32_t arraySize) override;

    TVariant GetItemValue(int32_t index) override;
    // An unknown data type is chosen by the value. A value of another kind is converted, or
    // raises EConvertError. Empty text and empty bytes are NULL, as the server has it.
    void SetItemValue(int32_t index, const TVariant& value) override;
    bool GetItemNull(int32_t index) override;
    void SetItemNull(int32_t index, bool isNull) override;
    TRef<TSharedObject> GetItemObject(int32_t index) override;
    void SetItemObject(int32_t index, TRef<TSharedObject> object) override;
    // Values go straight into the bound memory: better no encryptor than one that some pass by.
    void SetEncryptor(TEncryptor) override { throw EError("Oracle parameters can't be encrypted"); }

    bool IsObjectValue() const override {
        return IsLobType(dataType_) || IsFileType(dataType_) || IsLongType(dataType_);
    }
    void CreateValueObjects() override;
    TRef<TOraLob> GetItemLob(int32_t index);  // REQUIRES: the data type of a LOB or a file

    // Each REQUIRES the data type it is for. Texts and bytes longer than the size make
    // room; above 65534 bytes they raise EError.
    void SetItemText(int32_t index, std::string_view text);         // fdtString, fdtFixedChar
    void SetItemWideText(int32_t index, std::u16string_view text);  // fdtWideString, fdtFixedWideChar
    void SetItemBytes(int32_t index, TByteView bytes);              // fdtBytes, fdtVarBytes
    void SetItemInt64(int32_t index, int64_t value) { SetItem(index, &value, sizeof value); }  // fdtInt64
    void SetItemFloat(int32_t index, double value) { SetItem(index, &value, sizeof value); }   // fdtFloat
    void SetItemSQLTimeStamp(int32_t index, const TSQLTimeStamp& value);  // fdtSQLTimeStamp, fdtTimeStamp
    void SetItemDateTime(int32_t index, TDateTime value);                 // fdtDate, fdtTime, fdtDateTime
    void CopyItem(int32_t from, int32_t to);

    // Of an object, REF or collection. XMLTYPE and ANYDATA do without.
    TRef<TObjectType> ObjectType;
    bool IsTable = false;  // an index-by table of PL/SQL: the array is one value
    // How many elements a run has left in the table; those behind them are NULL.
    int32_t GetTableLength() const { return int32_t(tableLength_); }
    void SetTableLength(int32_t length) { tableLength_ = uint32_t(length); }  // until the next run
    bool HasDefault = false;                                                  // an argument that a call may leave out

private:
    friend class TOCICommand;

    // What a bind needs to know about the slots.
    struct TForm {
        uint16_t ExternalType = 0;
        int32_t ItemSize = 0;
        bool HasLength = false;
    };
    TForm FormOf(int32_t size) const;
    // What the data type means: one line of the table in ParamKinds.cpp, or null.
    struct TKind;
    const TKind* FindKind() const;
    TOCICommand* Command() const;
    bool HoldsObjects() const { return IsObjectValue() || dataType_ == fdtCursor || IsStructuredType(dataType_); }
    int32_t Room() const;
    void Alloc();
    void FreeBuffer();
    void EnsureSize(size_t length, size_t limit);
    void Grow(int32_t capacity);
    void StoreText(int32_t index, std::string_view text);
    void StoreWideText(int32_t index, std::u16string_view text);
    void ForgetBind() { bindHandle_ = nullptr; }
    uint8_t* Slot(int32_t index) { return values_.data() + size_t(index) * form_.ItemSize; }
    void SetItem(int32_t index, const void* value, size_t size);
    void SetItemWithLength(int32_t index, const void* value, size_t size, size_t length);
    void ChooseDataType(const TVariant& value);
    TOraCursor& ItemCursor(int32_t index);
    TOraObjectValue& ItemStructure(int32_t index);
    void TrimFixedText(bool all);  // of output values; else behind the size only
    void FreeLobs();               // on the server; the values stay
    // Brings what the objects say into slots and indicators, before a bind.
    void PrepareObjects(const TSvcCtxRef& svcCtx);
    void CheckArray() const;  // REQUIRES: the objects are prepared
    // Around a run. What an output had before doesn't go to the server, nor stay when the
    // server sets nothing. Afterwards what the server has set is read; a value that was cut raises.
    void ClearOutputs(int32_t first, int32_t count);
    void ReadOutputs(bool trimFixedText);
    void CheckWhole(int32_t index) const;
    // Called while the statement runs, for long values.
    static int32_t GiveValue(void* context, void* bind, uint32_t item, uint32_t index, void** buffer, uint32_t* length,
                             uint8_t* piece, void** indicator) noexcept;
    static int32_t TakePiece(void* context, void* bind, uint32_t item, uint32_t index, void** buffer, uint32_t** length,
                             uint8_t* piece, void** indicator, uint16_t** code) noexcept;
    bool IsWideText() const { return dataType_ == fdtWideString || dataType_ == fdtFixedWideChar; }

    bool mayBeFilled_ = false;  // by a CALL or a RETURNING clause, whatever its direction says
    TForm form_;
    int32_t capacity_ = 0;  // the size that the slots have room for
    TBytes values_;
    std::vector<uint16_t> lengths_;
    std::vector<int16_t> indicators_;  // -1 is NULL; empty until the first use
    std::vector<TRef<TSharedObject>> objects_;

    TClientValues::TArray Array();
    std::unique_ptr<TClientValues> client_;  // what is bound in place of the slots, if anything

    void* bindHandle_ = nullptr;  // valid as long as the slots stay where they are
    uint32_t tableLength_ = 0;
    TPieceReader pieces_;
};

}  // namespace lumaris
