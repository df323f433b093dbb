#include "memdata/Comparison.h"

#include <algorithm>
#include <cmath>

#include "memdata/MemData.h"
#include "memdata/TimeStamps.h"
#include "memdata/ValueHelpers.h"
#include "memdata/Vector.h"

namespace lumaris {
namespace {

template <class T>
int Order(const T& a, const T& b) {
    const int order = (a > b) - (a < b);
    if constexpr (std::is_floating_point_v<T>)
        if (order == 0 && a != b) return std::isnan(a) - std::isnan(b);  // NaN is the greatest
    return order;
}

template <class T>
int OrderAt(const uint8_t* a, const uint8_t* b) {
    return Order(Load<T>(a), Load<T>(b));
}

constexpr bool IsDate(uint16_t dataType) { return dataType >= fdtDate && dataType <= fdtDateTime; }

std::string_view ViewOf(const uint8_t* value, int32_t length, uint16_t dataType) {
    if (dataType == fdtExtString) value = Load<const uint8_t*>(value);
    return {reinterpret_cast<const char*>(value), value ? size_t(length) : 0};
}

// The text of a slot or key, heap buffer included, as UTF-8.
std::string TextOf(const uint8_t* value, int32_t length, uint16_t dataType) {
    if (IsHeapDataType(dataType)) value = Load<const uint8_t*>(value);
    if (!value) return {};
    if (!IsWideType(dataType)) {
        const auto* text = reinterpret_cast<const char*>(value);
        return length > 0 ? std::string(text, size_t(length)) : std::string(text);
    }
    std::u16string text;
    if (length > 0) {
        text.resize(size_t(length));
        std::memcpy(text.data(), value, size_t(length) * 2);
    } else {
        while (const auto c = Load<char16_t>(value + text.size() * 2)) text += c;
    }
    return Utf16ToUtf8(text);
}

// Bytes are compared with a text by those of the text.
bool IsTextOrBytes(const TVariant& value) { return value.IsText() || value.Is<TBytes>(); }

int CompareVariantFields(const TVariant& key, const TVariant& value, TCompareOptions options) {
    const auto *keyBytes = key.Get<TBytes>(), *bytes = value.Get<TBytes>();
    const auto isNumber = [](const TVariant& v) {
        return v.IsInteger() || v.Is<float>() || v.Is<double>() || v.Is<TCurrency>();
    };
    if (keyBytes && bytes) {
        if (keyBytes->size() != bytes->size()) return Order(keyBytes->size(), bytes->size());
        return CompareBytes(*keyBytes, *bytes, options);
    }
    if (!keyBytes && !bytes) {
        if (!key.HasValue() && key.Type() == value.Type()) return 0;
        const bool hasText = key.IsText() || value.IsText();
        if (!hasText && (key.Type() == value.Type() || (isNumber(key) && isNumber(value))))
            return CompareVariants(key, value);
        if (hasText) return CompareTexts(key.AsText(), value.AsText(), options);
    }
    return key.Type() > value.Type() ? 1 : -1;
}

}  // namespace

int CompareDates(double a, double b) {
    constexpr double tolerance = 1.15e-08;
    // Below 0 the time of day is counted away from 0.
    const auto moment = [](double days) { return days < 0 ? 2 * std::trunc(days) - days : days; };
    return std::fabs(moment(a) - moment(b)) <= tolerance ? 0 : Order(moment(a), moment(b));
}

__int128 WideInteger(const TVariant& value) {
    return value.Is<uint64_t>() ? __int128(value.AsUInt64()) : __int128(value.AsInt64());
}

int CompareVariants(const TVariant& a, const TVariant& b) {
    if (IsTextOrBytes(a) && IsTextOrBytes(b)) return Order(a.AsText().compare(b.AsText()), 0);
    if (a.Is<TSQLTimeStamp>() && b.Is<TSQLTimeStamp>())
        return CompareSQLTimeStamps(*a.Get<TSQLTimeStamp>(), *b.Get<TSQLTimeStamp>());
    if (a.Is<TSQLTimeStampOffset>() && b.Is<TSQLTimeStampOffset>())
        return CompareSQLTimeStampOffsets(*a.Get<TSQLTimeStampOffset>(), *b.Get<TSQLTimeStampOffset>());
    if (IsDate(a) && IsDate(b)) return CompareDates(a.AsDouble(), b.AsDouble());
    if (a.IsInteger() && b.IsInteger()) return Order(WideInteger(a), WideInteger(b));
    if (a.Is<TBcd>() && b.Is<TBcd>()) return CompareBcd(*a.Get<TBcd>(), *b.Get<TBcd>());
    return Order(a.AsDouble(), b.AsDouble());
}

bool VariantsEqual(const TVariant& a, const TVariant& b) {
    if (!a.HasValue() || !b.HasValue()) return a.Type() == b.Type();
    const auto isNumber = [](const TVariant& v) {
        return v.IsInteger() || v.Is<float>() || v.Is<double>() || v.Is<TCurrency>() || v.Is<TBcd>() || IsDate(v);
    };
    if ((isNumber(a) && isNumber(b)) || (IsTextOrBytes(a) && IsTextOrBytes(b))) return CompareVariants(a, b) == 0;
    const TVariant &text = a.IsText() ? a : b, &other = a.IsText() ? b : a;
    if (!text.IsText() || !isNumber(other)) return a == b;
    double number;
    return TryToDouble(text.AsText(), number) && number == other.AsDouble();
}

int CompareTexts(std::string_view key, std::string_view text, TCompareOptions options, bool isWide) {
    if (options & coPartialCompare) {
        if (key.empty()) return 1;
        if (options & coCaseInsensitive) return UpperText(text).find(UpperText(key)) == std::string::npos;
        return text.find(key) == text.npos;
    }
    if (options & coPartialKey && !(key.empty() && !isWide)) {
        if (text.size() < key.size()) return 1;
        text = text.substr(0, key.size());
    }
    if (options & coOrdinalCompare) return Order(key.compare(text), 0);
    return CompareText(key, text, options & coCaseInsensitive);
}

int CompareBytes(TByteView key, TByteView bytes, TCompareOptions options) {
    if (options & coPartialCompare)
        return !key.empty() && std::search(bytes.begin(), bytes.end(), key.begin(), key.end()) == bytes.end();
    if (options & coPartialKey) {
        if (bytes.size() < key.size()) return 1;
        bytes = bytes.first(key.size());
    }
    const size_t size = std::min(key.size(), bytes.size());
    if (const int order = size ? std::memcmp(key.data(), bytes.data(), size) : 0) return Order(order, 0);
    return Order(key.size(), bytes.size());
}

int TRecordFormat::InternalCompareFieldValue(const uint8_t* key, int32_t keyLength, uint16_t keyType,
                                             const uint8_t* value, int32_t valueLength, const TValueKind& kind,
                                             TCompareOptions options) {
    const auto dateOf = [&](const uint8_t* date) {
        double days;
        GetDateFromBuf(date, &days, kind.HasParent, dfDateTime);
        return days;
    };
    const auto bytesOf = [](const uint8_t* bytes, int32_t length, uint16_t dataType) -> TByteView {
        if (dataType == fdtExtVarBytes) bytes = Load<const uint8_t*>(bytes);
        return {bytes, bytes ? size_t(length) : 0};
    };

    switch (keyType) {
        case fdtString:
        case fdtExtString:
        case fdtGuid:
        case fdtWideString:
        case fdtExtWideString: {
            const auto isShort = [](uint16_t dataType) { return dataType == fdtString || dataType == fdtExtString; };
            if (isShort(keyType) && isShort(kind.DataType) && keyLength > 0 && !RightTrimText(kind.Fixed))
                return CompareTexts(ViewOf(key, keyLength, keyType), ViewOf(value, valueLength, kind.DataType),
                                    options);

            std::string keyText = TextOf(key, keyLength, keyType);
            const bool trim =
                RightTrimText(kind.Fixed) && kind.DataType >= fdtString && kind.DataType <= fdtExtWideString;
            if (trim) keyText.resize(TrimRightText(std::string_view(keyText)).size());
            // Numbers and identifiers have no letter case of their own.
            if (kind.DataType == fdtBCD || kind.DataType == fdtFMTBCD || kind.DataType == fdtGuid ||
                IsVectorType(kind.DataType))
                options = options | coCaseInsensitive;
            return CompareTexts(keyText, GetDataAsText(*this, value, valueLength, kind), options, IsWideType(keyType));
        }
        case fdtInt8: return OrderAt<int8_t>(key, value);
        case fdtInt16: return OrderAt<int16_t>(key, value);
        case fdtInt32: return OrderAt<int32_t>(key, value);
        case fdtInt64:
        case fdtBCD: return OrderAt<int64_t>(key, value);
        case fdtUInt8: return OrderAt<uint8_t>(key, value);
        case fdtUInt16: return OrderAt<uint16_t>(key, value);
        case fdtUInt32: return OrderAt<uint32_t>(key, value);
        case fdtUInt64: return OrderAt<uint64_t>(key, value);
        case fdtSingle: return OrderAt<float>(key, value);
        case fdtFloat:
        case fdtCurrency:
            if (IsDate(kind.DataType)) return CompareDates(Load<double>(key), dateOf(value));
            return OrderAt<double>(key, value);
        case fdtFMTBCD: return CompareBcd(Load<TBcd>(key), Load<TBcd>(value));
        case fdtDate:
        case fdtTime:
        case fdtDateTime: return CompareDates(dateOf(key), dateOf(value));
        case fdtSQLTimeStamp: return CompareSQLTimeStamps(Load<TSQLTimeStamp>(key), Load<TSQLTimeStamp>(value));
        case fdtSQLTimeStampOffset:
            return CompareSQLTimeStampOffsets(Load<TSQLTimeStampOffset>(key), Load<TSQLTimeStampOffset>(value));
        case fdtBoolean: return Order(Load<uint16_t>(key) != 0, Load<uint16_t>(value) != 0);
        case fdtBytes: {  // padded with zeros to its length
            while (keyLength > valueLength && key[keyLength - 1] == 0) --keyLength;
            while (valueLength > keyLength && value[valueLength - 1] == 0) --valueLength;
            return CompareBytes({key, size_t(keyLength)}, {value, size_t(valueLength)}, options);
        }
        case fdtVarBytes:
        case fdtExtVarBytes:
            return CompareBytes(bytesOf(key, keyLength, keyType), bytesOf(value, valueLength, kind.DataType), options);
        case fdtVariant:
            return CompareVariantFields(static_cast<TVariantObject*>(SlotObject(key))->Value,
                                        static_cast<TVariantObject*>(SlotObject(value))->Value, options);
        default: break;
    }
    if (IsVectorType(keyType))
        return static_cast<TQVVector*>(SlotObject(key))->Compare(*static_cast<TQVVector*>(SlotObject(value)));
    if (rules_.IsBlobDataType(keyType)) {
        auto* blob = static_cast<TBlob*>(SlotObject(key));
        return CompareTexts(blob->Utf8(),
                            GetDataAsText(*this, value, valueLength, {kind.DataType, 0, kind.HasParent, false}),
                            options, blob->IsUnicode());
    }
    throw EError(Format("Internal error in TData.InternalCompareFieldValuer.\r\nInvalid ValueType: %d", keyType));
}

// A field's value as the text that keys are compared with.
std::string GetDataAsText(TRecordFormat& data, const uint8_t* value, int32_t length, const TValueKind& kind) {
    const TFormatSettings& settings = TFormatSettings::Default();
    switch (kind.DataType) {
        case fdtString:
        case fdtExtString:
        case fdtWideString:
        case fdtExtWideString:
        case fdtGuid: {
            std::string text = length > 0 ? TextOf(value, length, kind.DataType) : std::string();
            if (kind.DataType != fdtGuid && data.RightTrimText(kind.Fixed))
                text.resize(TrimRightText(std::string_view(text)).size());
            return text;
        }
        case fdtDate:
        case fdtTime:
        case fdtDateTime: {
            double days;
            data.GetDateFromBuf(value, &days, kind.HasParent, dfDateTime);
            const TSQLTimeStamp time = ToSQLTimeStamp({days});
            return FormatSQLTimeStamp(kind.DataType == fdtDate ? "ddddd" : kind.DataType == fdtTime ? "tt" : "c", time);
        }
        case fdtSQLTimeStamp: {
            const auto time = Load<TSQLTimeStamp>(value);
            std::string text = FormatSQLTimeStamp("ddddd tt", time);
            if (time.Fractions) text += settings.DecimalSeparator + FormatSQLTimeStamp("zzz", time);
            return text;
        }
        case fdtFixedChar:
        case fdtFixedWideChar:
        case fdtExtended:
        case fdtSQLTimeStampOffset:
        case fdtBoolean:
        case fdtBytes:
        case fdtVarBytes:
        case fdtExtVarBytes: throw EConvertError("Cannot convert type");
        default: break;
    }
    if (IsVectorType(kind.DataType)) return static_cast<TQVVector*>(SlotObject(value))->GetAsString();
    if (data.TypeRules().IsBlobDataType(kind.DataType)) return static_cast<TBlob*>(SlotObject(value))->GetAsString();
    if (kind.DataType > fdtVariant) throw EConvertError("Cannot convert type");
    return data.GetDataAsVariant(value, uint16_t(length), kind).AsText();
}

int CompareFieldValue(TRecordFormat& data, const uint8_t* key, uint16_t keyLength, uint16_t keyType,
                      const TFieldDesc& field, uint8_t* record, TCompareOptions options, bool mapped) {
    TMeanwhile comparing(data.IsComparing, true);
    if (mapped || field.HasParent()) {
        const TValueRef value = data.GetMappedData(field, record);
        return data.InternalCompareFieldValue(key, keyLength, keyType, value.Data, value.Length, value.Kind, options);
    }
    return data.InternalCompareFieldValue(key, keyLength, keyType, field.Value(record), field.ValueLen(record),
                                          {field.DataType, field.SubDataType, false, field.Fixed}, options);
}

int CompareNullableFieldValue(TRecordFormat& data, const uint8_t* key, uint16_t keyLength, bool keyIsNull,
                              uint16_t keyType, const TFieldDesc& field, uint8_t* record, TCompareOptions options,
                              bool mapped) {
    const bool isNull = data.GetNull(field, record);
    if (keyIsNull || isNull) return (isNull - keyIsNull) * (options & coInvertNullOrder ? -1 : 1);
    return CompareFieldValue(data, key, keyLength, keyType, field, record, options, mapped);
}

int CompareFields(TRecordFormat& data, uint8_t* record1, uint8_t* record2, const TFieldDesc& field,
                  TCompareOptions options, bool mapped) {
    if (mapped || field.HasParent()) {
        TMeanwhile comparing(data.IsComparing, true);
        const TValueRef value = data.GetMappedData(field, record1);
        return CompareNullableFieldValue(data, value.Data, value.Length, data.GetNull(field, record1),
                                         value.Kind.DataType, field, record2, options, mapped);
    }
    return CompareNullableFieldValue(data, field.Value(record1), field.ValueLen(record1), data.GetNull(field, record1),
                                     field.DataType, field, record2, options, false);
}

TCompareOptions TData::GetSortCompareOptions(const TSortColumn& column) const {
    return column.SortType == stCaseInsensitive ? coCaseInsensitive
           : column.SortType == stBinary        ? coOrdinalCompare
                                                : coNone;
}

}  // namespace lumaris
