// Attributes of objects as fields of record sets.
#include "base/Text.h"
#include "oracle/objects/Object.h"
#include "oravalues/Interval.h"

namespace lumaris {

TValueRef TOraObject::GetAttributeValue(std::string_view path) {
    CheckType();
    const TAttributePath steps = OraType()->AttributePathByName(path);
    const TOraPlace place = Walk(steps, ToRead);
    TValueRef result;
    result.IsNull = place.IsNull;
    const uint16_t type = place.Attribute->DataType;
    auto give = [&](const void* bytes, size_t size, size_t length) {
        if (length > UINT16_MAX) throw EError("Text is too long for a field");
        auto* from = static_cast<const uint8_t*>(bytes);
        result.Copy.assign(from, from + size);
        result.Data = result.Copy.data();
        result.Length = uint16_t(length);
    };
    if (IsStructuredType(type) || HasLocator(type)) {
        TOraParts& parts = Around(steps, true)->parts_;
        const int32_t index = PartIndex(steps.back());
        TSharedObject* part = &parts.Get(index);
        result.IsNull = place.IsNull && !parts.HasContents(index);
        give(&part, sizeof part, 0);
        return result;
    }
    if (place.IsNull) return result;
    switch (type) {
        case fdtString: {
            std::string text = place.AsText(!TrimFixedChar);
            give(text.c_str(), text.size() + 1, text.size());
            break;
        }
        case fdtWideString: {
            std::u16string text = Utf8ToUtf16(place.AsText(!TrimFixedChar));
            give(text.c_str(), 2 * text.size() + 2, text.size());
            break;
        }
        case fdtInt32: {
            int32_t value = place.AsInt32();
            give(&value, sizeof value, 0);
            break;
        }
        case fdtInt64: {
            int64_t value = place.AsInteger();
            give(&value, sizeof value, 0);
            break;
        }
        case fdtFloat: {
            double value = place.AsFloat();
            give(&value, sizeof value, 0);
            break;
        }
        case fdtDateTime: {
            double value = place.AsDateTime().Days;
            give(&value, sizeof value, 0);
            break;
        }
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            TOCIDateTime value = place.AsTimeStamp();
            give(value.Bytes().data(), value.Bytes().size(), value.Bytes().size());
            break;
        }
        case fdtIntervalYM:
        case fdtIntervalDS: {
            TOCIInterval value = place.AsInterval();
            give(value.Bytes().data(), value.Bytes().size(), value.Bytes().size());
            break;
        }
        default: throw EAssertionFailed("Unknown data type");
    }
    return result;
}

void TOraObject::SetAttributeValue(std::string_view path, const uint8_t* source, uint16_t length) {
    if (!source) return SetAttrIsNull(path, true);
    const uint16_t type = Attribute(path).Attribute->DataType;
    switch (type) {
        case fdtString: return AttributeToSet(path).SetText(AsText({source, length}));
        case fdtWideString: {
            std::u16string text(length, u'\0');
            std::memcpy(text.data(), source, 2 * text.size());
            return AttributeToSet(path).SetText(Utf16ToUtf8(text));
        }
        case fdtInt32: return SetAttrAsInteger(path, Load<int32_t>(source));
        case fdtInt64: return SetAttrAsLargeInt(path, Load<int64_t>(source));
        case fdtFloat: return SetAttrAsFloat(path, Load<double>(source));
        case fdtDateTime: return SetAttrAsDateTime(path, {Load<double>(source)});
        case fdtOraBlob:
        case fdtOraClob:
        case fdtWideOraClob: return;  // written through the LOB itself
        case fdtTimeStamp:
        case fdtTimeStampTZ:
        case fdtTimeStampLTZ: {
            TOCIDateTime value(type == fdtTimeStampTZ ? dtTimeStampTZ : dtTimeStamp);
            value.SetBytes({source, length});
            return SetAttrAsTimeStamp(path, value);
        }
        case fdtIntervalYM:
        case fdtIntervalDS: {
            TOCIInterval value(type == fdtIntervalYM ? itYearToMonth : itDayToSecond);
            value.SetBytes({source, size_t(type == fdtIntervalYM ? IntervalYMSize : IntervalDSSize)});
            return SetAttrAsInterval(path, value);
        }
        default: throw EError("Unknown data type");
    }
}

}  // namespace lumaris
