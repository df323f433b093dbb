// Values in the forms that only client libraries want.
#pragma once

#include <memory>

#include "base/Bytes.h"
#include "oracle/Contexts.h"

namespace lumaris {

// Binds and defines hand the direct protocol 64-bit integers, timestamps and intervals as they
// stand in parameters and records. A client library wants NUMBERs for the first and descriptors
// for the others. This is an array of them that stands in for one of ours: Give fills it before
// the call, Take reads it after.
class TClientValues {
public:
    // Our own array. The parts of the next value are so many bytes further.
    struct TArray {
        uint8_t* Values;
        size_t ValueSkip;
        const uint8_t* Indicators;
        size_t IndicatorSkip;
        uint8_t* Lengths;  // or null
        size_t LengthSkip;
        size_t Count;
    };

    // Null when the client takes our form as it is. Clients before 12.2 want the UTF-16 texts of
    // binds big-endian, with lengths in bytes.
    static std::unique_ptr<TClientValues> Create(const TSvcCtxRef& svcCtx, uint16_t externalType, int32_t size,
                                                 size_t count, bool isWideBind = false);
    ~TClientValues();
    TClientValues(const TClientValues&) = delete;
    TClientValues& operator=(const TClientValues&) = delete;

    void Give(const TArray& ours);
    void Take(const TArray& ours);

    size_t Count() const { return cells_.size() / size_t(form_.ItemSize); }
    uint16_t ExternalType() const { return form_.Type; }
    int32_t ItemSize() const { return form_.ItemSize; }
    void* Data() { return cells_.data(); }
    uint16_t* Lengths() { return lengths_.empty() ? nullptr : lengths_.data(); }

private:
    struct TForm {
        uint16_t Type;
        int32_t ItemSize;
        uint32_t Descriptor;  // 0: the value itself
    };
    static TForm FormOf(uint16_t externalType, int32_t size);
    uint8_t* Cell(size_t index) { return &cells_[index * size_t(form_.ItemSize)]; }
    TClientValues(const TSvcCtxRef& svcCtx, uint16_t ours, TForm form, size_t count);

    void GiveValue(const uint8_t* value, size_t length, size_t index);
    size_t TakeValue(uint8_t* value, size_t index);  // returns its length

    const TSvcCtxRef svcCtx_;
    const uint16_t ours_;
    const TForm form_;
    TBytes cells_;
    std::vector<uint16_t> lengths_;  // of texts
};

}  // namespace lumaris
