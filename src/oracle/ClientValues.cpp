#include "oracle/ClientValues.h"

#include "base/Text.h"
#include "oracle/Descriptors.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

namespace {

// Counts units of two bytes, not bytes: 41 00 becomes 00 41. Applied twice it restores the text,
// so it serves both directions. The two areas must not overlap, since the first store would
// destroy the byte that the second one reads.
void SwapUnits(uint8_t* target, const uint8_t* source, size_t count) {
    for (size_t i = 0; i < 2 * count; i += 2) {
        target[i] = source[i + 1];
        target[i + 1] = source[i];
    }
}

uint64_t ToUnsigned(TByteView number) {
    uint64_t value = 0;
    // Goes through the number's text; what can't be read as an unsigned 64-bit value raises the
    // server's own message.
    if (!TryToUInt64(TOCINumber::ToText(number), value)) {
        throw EConvertError("ORA-01455: converting column overflows integer datatype");
    }
    return value;
}

}  // namespace

// An item size of 0 means that the client takes our form. An integer of 4 bytes stays as it is,
// for example, while one of 8 becomes a NUMBER. Descriptor types have cells that hold one pointer.
TClientValues::TForm TClientValues::FormOf(uint16_t externalType, int32_t size) {
    constexpr int32_t cell = sizeof(void*);
    switch (externalType) {
        case oci::TypeInteger:
        case oci::TypeUnsigned:
            if (size == 8) return {oci::TypeVarNum, sizeof(TOCINumberValue), 0};
            break;
        case oci::TypeTimeStampBytes: return {oci::TypeTimeStamp, cell, oci::DescriptorTimeStamp};
        case oci::TypeTimeStampTZBytes: return {oci::TypeTimeStampTZ, cell, oci::DescriptorTimeStampTZ};
        case oci::TypeIntervalYMBytes: return {oci::TypeIntervalYM, cell, oci::DescriptorIntervalYM};
        case oci::TypeIntervalDSBytes: return {oci::TypeIntervalDS, cell, oci::DescriptorIntervalDS};
        default: break;
    }
    return {externalType, 0, 0};
}

std::unique_ptr<TClientValues> TClientValues::Create(const TSvcCtxRef& svcCtx, uint16_t externalType, int32_t size,
                                                     size_t count, bool isWideBind) {
    constexpr uint16_t firstWithNativeTexts = 12200;
    const TOracleHome& home = svcCtx->Home;
    if (home.IsDirect()) return nullptr;
    TForm form = FormOf(externalType, size);
    // The type stays and only the byte order changes, so the cells are as large as ours: 200 bytes
    // remain 200. From 12200 on the size stays 0, and nothing stands in for the texts.
    if (isWideBind && home.Version() < firstWithNativeTexts) form.ItemSize = size;
    if (!form.ItemSize) return nullptr;
    if (form.Descriptor && (home.Version() < 9000 || svcCtx->Environment->OldStyle)) {
        throw EError("Data type is not supported");
    }
    // Owned before the first descriptor is allocated: if a later allocation fails, the destructor
    // frees those already stored and passes over null cells.
    std::unique_ptr<TClientValues> values(new TClientValues(svcCtx, externalType, form, count));
    for (size_t i = 0; form.Descriptor && i < count; ++i) {
        void* descriptor = nullptr;
        svcCtx->Check(svcCtx->API.OCIDescriptorAlloc(svcCtx->EnvHandle(), &descriptor, form.Descriptor, 0, nullptr));
        Store<void*>(values->Cell(i), descriptor);
    }
    return values;
}

TClientValues::TClientValues(const TSvcCtxRef& svcCtx, uint16_t ours, TForm form, size_t count)
    : svcCtx_(svcCtx), ours_(ours), form_(form), cells_(count * size_t(form.ItemSize)) {
    // Only texts need lengths here; for other types the list stays empty and Lengths gives null.
    if (ours == oci::TypeChar || ours == oci::TypeFixedChar) lengths_.resize(count);
}

TClientValues::~TClientValues() {
    // Steps by the size of a pointer, which is the cell size of every form with a descriptor.
    // Cells with plain values have nothing to free.
    for (size_t at = 0; form_.Descriptor && at < cells_.size(); at += sizeof(void*)) {
        void* descriptor = Load<void*>(&cells_[at]);
        if (descriptor) svcCtx_->API.OCIDescriptorFree(descriptor, form_.Descriptor);
    }
}

// REQUIRES: no more values than there are cells. An indicator of -1 marks a null; its cell keeps
// what it held, and the indicator alone tells of it.
void TClientValues::Give(const TArray& ours) {
    for (size_t i = 0; i < ours.Count; ++i) {
        if (Load<int16_t>(ours.Indicators + i * ours.IndicatorSkip) == -1) continue;
        size_t length = ours.Lengths ? Load<uint16_t>(ours.Lengths + i * ours.LengthSkip) : 0;
        GiveValue(ours.Values + i * ours.ValueSkip, length, i);
    }
}

// A null leaves our value untouched and only sets its length, where there is one, to 0.
void TClientValues::Take(const TArray& ours) {
    for (size_t i = 0; i < ours.Count; ++i) {
        size_t length = 0;
        if (Load<int16_t>(ours.Indicators + i * ours.IndicatorSkip) != -1) {
            length = TakeValue(ours.Values + i * ours.ValueSkip, i);
        }
        if (ours.Lengths) Store<uint16_t>(ours.Lengths + i * ours.LengthSkip, uint16_t(length));
    }
}

void TClientValues::GiveValue(const uint8_t* value, size_t length, size_t index) {
    uint8_t* cell = Cell(index);
    void* descriptor = form_.Descriptor ? Load<void*>(cell) : nullptr;
    switch (ours_) {
        case oci::TypeChar:
        case oci::TypeFixedChar:
            SwapUnits(cell, value, length);
            // Our lengths count units, the client's count bytes: 3 becomes 6. The doubled length
            // must fit into 16 bits, so 32767 units are the most.
            lengths_[index] = uint16_t(2 * length);
            break;
        case oci::TypeInteger: Store<TOCINumberValue>(cell, TOCINumber::FromInt(Load<int64_t>(value))); break;
        case oci::TypeUnsigned: Store<TOCINumberValue>(cell, TOCINumber::FromUInt(Load<uint64_t>(value))); break;
        case oci::TypeTimeStampBytes:
        case oci::TypeTimeStampTZBytes: {
            TOCIDateTime time{int(form_.Descriptor)};
            // The length decides how many bytes are taken, so timestamps need the array of
            // lengths. Intervals below have a fixed size for each type and do without.
            time.SetBytes({value, length});
            return WriteDescriptor(*svcCtx_, descriptor, time);
        }
        default: {
            TOCIInterval interval{int(form_.Descriptor)};
            interval.SetBytes({value, size_t(ours_ == oci::TypeIntervalYMBytes ? IntervalYMSize : IntervalDSSize)});
            return WriteDescriptor(*svcCtx_, descriptor, interval);
        }
    }
}

// Returns the length as our array counts it: units for texts, so 6 bytes give 3, and bytes for
// everything else. The caller's value must have room for that much, as nothing is checked here.
size_t TClientValues::TakeValue(uint8_t* value, size_t index) {
    uint8_t* cell = Cell(index);
    void* descriptor = form_.Descriptor ? Load<void*>(cell) : nullptr;
    auto copy = [&](TByteView bytes) {
        std::memcpy(value, bytes.data(), bytes.size());
        return bytes.size();
    };
    switch (ours_) {
        case oci::TypeChar:
        case oci::TypeFixedChar: SwapUnits(value, cell, lengths_[index] / 2); return lengths_[index] / 2;
        case oci::TypeInteger: Store<int64_t>(value, TOCINumber::ToInt(OCINumberBytes(cell))); return 8;
        case oci::TypeUnsigned: Store<uint64_t>(value, ToUnsigned(OCINumberBytes(cell))); return 8;
        case oci::TypeTimeStampBytes:
        case oci::TypeTimeStampTZBytes: {
            TOCIDateTime time{int(form_.Descriptor)};
            // The descriptor is unpacked into a local object, and its bytes are copied out before
            // that object goes.
            ReadDescriptor(*svcCtx_, descriptor, time);
            return copy(time.Bytes());
        }
        default: {
            TOCIInterval interval{int(form_.Descriptor)};
            ReadDescriptor(*svcCtx_, descriptor, interval);
            return copy(interval.Bytes());
        }
    }
}

}  // namespace lumaris
