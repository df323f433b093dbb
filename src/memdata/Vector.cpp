/*
 * Holds a vector of numbers of one element kind, either dense or sparse, in one packed byte
 * buffer. Callers name elements by index, counted from Low; Find and Place turn an index into a
 * position in the buffer, and At and Put convert between the bytes there and a double. The typed
 * accessors check the kind first and then go through these, except that Float16 values also travel
 * as raw bits. For sparse vectors a sorted list of indexes runs parallel to the buffer, and the
 * two must change together. The dimensions are a limit on the indexes, with 0 meaning that none is
 * set, while the count is the number of elements stored.
 */
#include "memdata/Vector.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/Text.h"
#include "memdata/ValueHelpers.h"

namespace lumaris {
namespace {

// Bytes for one element, by kind. Bit has 0 because eight elements share a byte, so code that uses
// this table must treat it apart.
constexpr size_t ElementSizes[] = {2, 4, 8, 1, 1, 0};
constexpr int32_t Low = TQVVector::LowIndex;

// The shortest text that reads back the same.
template <class T>
std::string ShortestText(T value) {
    // 32 characters hold the shortest form of any float or double, so the error code of to_chars
    // is not looked at.
    char buffer[32];
    return {buffer, std::to_chars(buffer, std::end(buffer), value).ptr};
}

}  // namespace

TQVVector::TQVVector(uint16_t vectorType, int32_t dimensions) : type_(vectorType) {
    // The two general types, dense and sparse, are refused because they have no fixed element
    // size. The type must be set before SetDimensions, which depends on it.
    if (vectorType <= fdtVector || vectorType == fdtSparseVector || vectorType > fdtSparseByteVector)
        throw EError("Unsupported vector type");
    SetDimensions(dimensions);
}

std::string_view TQVVector::TypeName(uint16_t vectorType) {
    static constexpr std::string_view names[] = {"Variant", "Float16", "Float32", "Float64", "Int8", "UInt8", "Bit"};
    // The names repeat after seven types, so a sparse type gets the name of its dense counterpart.
    return vectorType >= fdtVector && vectorType <= fdtSparseByteVector ? names[(vectorType - fdtVector) % 7] : "";
}

// `kinds` is a set of bits, one for each permitted kind: 1 << Half | 1 << Single admits Float16
// and Float32.
void TQVVector::CheckKind(unsigned kinds) const {
    if (!(kinds >> Kind() & 1)) throw EError(Format("Cannot access a %s vector as desired type", TypeName(type_)));
}

void TQVVector::CheckIndex(int32_t index) const {
    // Without set dimensions an index may go up to the general maximum, and storing there makes
    // the vector grow.
    const int32_t last = dimensions_ > 0 ? dimensions_ : MaxDimensions;
    if (index < Low || index > last)
        throw EError(Format("Index out of range. The value must be in range %d - %d.", Low, last));
}

void TQVVector::CheckDense() const {
    if (IsSparse()) throw EError("Cannot access a sparse vector as a consistent array. Use AsSparseArray instead.");
}

void TQVVector::SetCount(int32_t count) {
    if (Kind() == Bit) {
        // Thrown before anything changes, so the buffer and the count still agree afterwards.
        if (count % 8) throw EError("Dimension mismatch. The value must be a multiple of 8.");
        data_.resize(size_t(count) / 8);
    } else {
        data_.resize(size_t(count) * ElementSizes[Kind()]);
    }
    count_ = count;
}

void TQVVector::SetDimensions(int32_t count) {
    if (count < 0 || count > MaxDimensions)
        throw EError(Format("Invalid vector dimensions. The value must be in range 0 - %d.", MaxDimensions));
    // A sparse vector loses its items here and keeps just the new limit. A dense one is resized,
    // and the elements that still fit keep their values.
    if (IsSparse()) Clear();
    else SetCount(count);
    dimensions_ = count;
}

// Leaves the dimensions alone, so the limit on indexes still holds.
void TQVVector::Clear() {
    SetCount(0);
    indexes_.clear();
}

// Gives the position in the buffer, or -1 when nothing is stored for the index. The binary search
// needs `indexes_` in ascending order, which Place maintains.
int32_t TQVVector::Find(int32_t index) const {
    if (!IsSparse()) return index - Low < count_ ? index - Low : -1;
    const auto found = std::lower_bound(indexes_.begin(), indexes_.end(), index);
    return found != indexes_.end() && *found == index ? int32_t(found - indexes_.begin()) : -1;
}

// Like Find, but makes room when the element is missing. Callers run CheckIndex first, because
// nothing here limits the growth.
int32_t TQVVector::Place(int32_t index) {
    if (const int32_t position = Find(index); position >= 0) return position;
    if (!IsSparse()) {
        const int32_t count = index - Low + 1;
        // Bits grow by whole bytes: a ninth element makes the count 16.
        SetCount(Kind() == Bit ? (count + 7) / 8 * 8 : count);
        return index - Low;
    }
    const auto place = std::lower_bound(indexes_.begin(), indexes_.end(), index) - indexes_.begin();
    indexes_.insert(indexes_.begin() + place, index);
    const size_t size = ElementSizes[Kind()];
    // The new element starts as zero bytes at the same rank as its index, which keeps buffer and
    // indexes parallel.
    data_.insert(data_.begin() + place * ptrdiff_t(size), size, 0);
    ++count_;
    return int32_t(place);
}

// The position must come from Find or Place or lie below the count; it is not checked. A double
// holds the value of any kind exactly.
double TQVVector::At(int32_t position) const {
    const auto i = size_t(position);
    switch (Kind()) {
        case Half: return HalfToSingle(Load<uint16_t>(&data_[i * 2]));
        case Single: return Load<float>(&data_[i * 4]);
        case Double: return Load<double>(&data_[i * 8]);
        case ShortInt: return int8_t(data_[i]);
        case Byte: return data_[i];
        // Bits count from the lowest of each byte: position 10 is bit 2 of byte 1.
        default: return data_[i / 8] >> i % 8 & 1;
    }
}

void TQVVector::Put(int32_t position, double value) {
    const auto i = size_t(position);
    switch (Kind()) {
        case Half: Store<uint16_t>(&data_[i * 2], SingleToHalf(float(value))); break;
        case Single: Store<float>(&data_[i * 4], float(value)); break;
        case Double: Store<double>(&data_[i * 8], value); break;
        case ShortInt:
        // The step through int64_t makes negative numbers well defined: -5 is stored as 0xFB, and
        // At reads it back as -5 for ShortInt.
        case Byte: data_[i] = uint8_t(int64_t(value)); break;
        // Only exactly 1 sets the bit; any other number clears it. The neighbours in the byte are
        // kept.
        default: data_[i / 8] = uint8_t((data_[i / 8] & ~(1 << i % 8)) | (value == 1) << i % 8);
    }
}

double TQVVector::Get(int32_t index) const {
    CheckIndex(index);
    const int32_t position = Find(index);
    // Elements without a place read as 0, whether a gap in a sparse vector or an index past the
    // end of a dense one without dimensions.
    return position < 0 ? 0 : At(position);
}

void TQVVector::Set(int32_t index, double value) {
    CheckIndex(index);
    // Storing 0 in a sparse vector keeps an item with the value 0 and does not remove it.
    Put(Place(index), value);
}

// Halves go in and out as their bits: a NaN keeps them.
uint16_t TQVVector::GetAsHalf(int32_t index) const {
    CheckKind(1 << Half);
    CheckIndex(index);
    const int32_t position = Find(index);
    return position < 0 ? 0 : Load<uint16_t>(&data_[size_t(position) * 2]);
}
void TQVVector::SetAsHalf(int32_t index, uint16_t value) {
    CheckKind(1 << Half);
    CheckIndex(index);
    // Place may move the buffer, so it has to finish before the address of the element is taken.
    const auto position = size_t(Place(index));
    Store<uint16_t>(&data_[position * 2], value);
}
float TQVVector::GetAsSingle(int32_t index) const {
    // Only kinds that fit into a float without loss are admitted, so Float64 is refused.
    CheckKind(1 << Half | 1 << Single);
    return float(Get(index));
}
double TQVVector::GetAsDouble(int32_t index) const {
    CheckKind(1 << Half | 1 << Single | 1 << Double);
    return Get(index);
}
int8_t TQVVector::GetAsShortInt(int32_t index) const {
    CheckKind(1 << ShortInt);
    return int8_t(Get(index));
}
uint8_t TQVVector::GetAsByte(int32_t index) const {
    CheckKind(1 << Byte);
    return uint8_t(Get(index));
}
bool TQVVector::GetAsBit(int32_t index) const {
    CheckKind(1 << Bit);
    return Get(index) != 0;
}

void TQVVector::SetAsSingle(int32_t index, float value) {
    CheckKind(1 << Half | 1 << Single);
    Set(index, value);
}
void TQVVector::SetAsDouble(int32_t index, double value) {
    // Narrower floats are admitted here as well; Put rounds the value to the element's precision.
    CheckKind(1 << Half | 1 << Single | 1 << Double);
    Set(index, value);
}
void TQVVector::SetAsShortInt(int32_t index, int8_t value) {
    CheckKind(1 << ShortInt);
    Set(index, value);
}
void TQVVector::SetAsByte(int32_t index, uint8_t value) {
    CheckKind(1 << Byte);
    Set(index, value);
}
void TQVVector::SetAsBit(int32_t index, bool value) {
    CheckKind(1 << Bit);
    Set(index, value);
}

TVariant TQVVector::GetElementAsVariant(int32_t index) const {
    // Float16 leaves as the integer of its bits, not as a number: 1.5 gives 15872 (0x3E00).
    // SetElementFromVariant expects the same form.
    if (Kind() == Half) return GetAsHalf(index);
    const double value = Get(index);
    switch (Kind()) {
        case Single: return float(value);
        case Double: return value;
        case ShortInt: return int8_t(value);
        default: return uint8_t(value);
    }
}

void TQVVector::SetElementFromVariant(int32_t index, const TVariant& value) {
    switch (Kind()) {
        case Half: SetAsHalf(index, uint16_t(value.AsInt64())); break;
        case Single:
        case Double: Set(index, value.AsDouble()); break;
        // Taking the low eight bits suits both signs: -5 becomes 251 and is stored as 0xFB, which
        // ShortInt reads as -5.
        default: Set(index, uint8_t(value.AsInt64()));
    }
}

int32_t TQVVector::Extent() const {
    if (!IsSparse()) return count_;
    // The last index is the highest. Without dimensions, a single item at Low + 4 gives an extent
    // of 5.
    return std::max(dimensions_, indexes_.empty() ? 0 : indexes_.back() - Low + 1);
}

template <class T>
std::vector<T> TQVVector::GetArray(unsigned kinds) const {
    CheckKind(kinds);
    std::vector<T> values{};
    // Resizing fills with zeros, and the loop then writes just the stored elements, so gaps of a
    // sparse vector read as 0.
    values.resize(size_t(Extent()));
    for (int32_t i = 0; i < count_; ++i) values[size_t(IsSparse() ? indexes_[size_t(i)] - Low : i)] = T(At(i));
    return values;
}

template <class T>
void TQVVector::SetArray(const std::vector<T>& values, unsigned kinds) {
    CheckDense();
    CheckKind(kinds);
    // The cap keeps a huge size from wrapping to a small or negative number; SetDimensions then
    // judges it. Afterwards the count equals the size of the array.
    SetDimensions(int32_t(std::min<size_t>(values.size(), INT32_MAX)));
    for (int32_t i = 0; i < count_; ++i) Put(i, double(values[size_t(i)]));
}

std::vector<uint16_t> TQVVector::GetAsHalfArray() const {
    CheckKind(1 << Half);
    std::vector<uint16_t> halves;
    // Goes element by element through GetAsHalf rather than GetArray, so that the bits are not
    // converted.
    for (int32_t index = Low; index < Low + Extent(); ++index) halves.push_back(GetAsHalf(index));
    return halves;
}
std::vector<float> TQVVector::GetAsSingleArray() const { return GetArray<float>(1 << Half | 1 << Single); }
std::vector<double> TQVVector::GetAsDoubleArray() const {
    return GetArray<double>(1 << Half | 1 << Single | 1 << Double);
}
std::vector<int8_t> TQVVector::GetAsShortIntArray() const { return GetArray<int8_t>(1 << ShortInt); }
std::vector<uint8_t> TQVVector::GetAsByteArray() const { return GetArray<uint8_t>(1 << Byte); }
std::vector<uint8_t> TQVVector::GetAsBitArray() const { return GetArray<uint8_t>(1 << Bit); }

void TQVVector::SetAsHalfArray(const std::vector<uint16_t>& values) {
    CheckDense();
    CheckKind(1 << Half | 1 << Single);
    if (Kind() == Half) {
        SetDimensions(int32_t(std::min<size_t>(values.size(), INT32_MAX)));
        // The buffer now has two bytes for each value, so its size is the right length for the
        // copy.
        std::memcpy(data_.data(), values.data(), data_.size());
        return;
    }
    std::vector<float> singles;
    for (uint16_t value : values) singles.push_back(HalfToSingle(value));
    SetArray(singles, 1 << Single);
}
void TQVVector::SetAsSingleArray(const std::vector<float>& values) { SetArray(values, 1 << Half | 1 << Single); }
void TQVVector::SetAsDoubleArray(const std::vector<double>& values) {
    SetArray(values, 1 << Half | 1 << Single | 1 << Double);
}
void TQVVector::SetAsShortIntArray(const std::vector<int8_t>& values) { SetArray(values, 1 << ShortInt); }
void TQVVector::SetAsByteArray(const std::vector<uint8_t>& values) { SetArray(values, 1 << Byte); }
void TQVVector::SetAsBitArray(const std::vector<uint8_t>& values) {
    // As bool, any byte but 0 becomes 1. Without this step Put would clear the bit for a byte such
    // as 5.
    std::vector<bool> bits(values.begin(), values.end());
    SetArray(bits, 1 << Bit);
}

std::vector<TSparseItem> TQVVector::GetAsSparseArray() const {
    std::vector<TSparseItem> items;
    // A sparse vector lists just its stored items, including stored zeros; a dense one lists every
    // element.
    if (IsSparse())
        for (int32_t index : indexes_) items.push_back({index, GetElementAsVariant(index)});
    else
        for (int32_t index = Low; index < Low + std::max(dimensions_, count_); ++index)
            items.push_back({index, GetElementAsVariant(index)});
    return items;
}

void TQVVector::SetAsSparseArray(const std::vector<TSparseItem>& items) {
    if (!IsSparse())
        throw EError("Cannot access a consistent vector as a sparse array. Use appropriate AsArray instead.");
    int32_t dimensions = dimensions_;
    // The dimensions are raised before storing, since CheckIndex would refuse a higher index and
    // SetDimensions empties the vector. Items may come in any order, and the later of two with the
    // same index wins.
    for (const TSparseItem& item : items) dimensions = std::max(dimensions, item.Index);
    SetDimensions(dimensions);
    for (const TSparseItem& item : items) SetElementFromVariant(item.Index, item.Value);
}

std::string TQVVector::GetAsString() const {
    std::string text = "[";
    // Sparse vectors write their stored values without indexes or gaps.
    for (int32_t i = 0; i < count_; ++i) {
        if (i) text += ',';
        const double value = At(i);
        // Narrowing to float first gives 0.1 as "0.1"; as a double it would show the digits of the
        // rounding error.
        if (Kind() == Half || Kind() == Single) text += ShortestText(float(value));
        else if (Kind() == Double) text += ShortestText(value);
        else text += std::to_string(int(value));
    }
    return text + "]";
}

void TQVVector::SetAsString(std::string_view text) {
    // Text before the first "[" and behind the next "]" is ignored.
    const size_t start = text.find('['), end = start == text.npos ? start : text.find(']', start);
    if (end == text.npos) throw EError("Invalid vector string");
    text = text.substr(start + 1, end - start - 1);
    const bool isEmpty = text.find_first_not_of(' ') == text.npos;
    // One more element than commas, and none between empty brackets: "1,2,3" gives 3. The cap
    // leaves room for the added 1.
    SetDimensions(isEmpty ? 0
                          : int32_t(std::min<ptrdiff_t>(std::count(text.begin(), text.end(), ','), INT32_MAX - 1)) + 1);
    for (int32_t i = 0; i < dimensions_; ++i) {
        const std::string_view element = Trim(text.substr(0, text.find(',')));
        if (Kind() <= Double) Set(Low + i, ToDouble(element));
        else Set(Low + i, uint8_t(ToInt64(element)));
        // Cuts through the next comma: "1,2" becomes "2". Without a comma the whole rest goes.
        text.remove_prefix(std::min(text.find(','), text.size() - 1) + 1);
    }
}

void TQVVector::SetBytes(TByteView bytes) {
    const size_t size = ElementSizes[Kind()];
    if (size && bytes.size() % size) throw EError("Invalid bytes number");
    const size_t count = size ? bytes.size() / size : bytes.size() * 8;
    // For a sparse vector the bytes replace the values of the items it has, so their number must
    // match. The checks come before any change.
    if (count > size_t(MaxDimensions) || (IsSparse() && count != indexes_.size())) throw EError("Invalid bytes number");
    data_.assign(bytes.begin(), bytes.end());
    count_ = int32_t(count);
    if (!IsSparse()) dimensions_ = count_;
}

void TQVVector::Assign(const TQVVector& source) {
    if (source.type_ != type_) throw EError("Invalid assign type");
    dimensions_ = source.dimensions_;
    count_ = source.count_;
    data_ = source.data_;
    indexes_ = source.indexes_;
}

int TQVVector::Compare(const TQVVector& other) const {
    if (other.type_ != type_) throw EError("Invalid compare type");
    // The number of stored elements decides first, whatever their values.
    if (count_ != other.count_) return count_ > other.count_ ? 1 : -1;
    if (Kind() == Bit) return (data_ > other.data_) - (data_ < other.data_);
    // In any kind of float but Float16 a NaN makes a difference.
    const double tolerance = Kind() == Single ? 1.19e-07 : Kind() == Double ? 2.22e-16 : 0;
    for (int32_t i = 0; i < count_; ++i) {
        // At the first place where the indexes differ, the vector with the higher index is the
        // greater one.
        if (IsSparse() && indexes_[size_t(i)] != other.indexes_[size_t(i)])
            return indexes_[size_t(i)] > other.indexes_[size_t(i)] ? 1 : -1;
        const double a = At(i), b = other.At(i);
        if (Kind() == Half && std::isunordered(a, b)) continue;
        // The tolerance is absolute: floats next to each other near 0.1 lie about 7.5e-09 apart
        // and count as equal, those just above 1 do not. Testing a != b first keeps equal
        // infinities equal, as their difference is NaN.
        if (a != b && !(std::fabs(a - b) <= tolerance)) return a < b ? -1 : 1;
    }
    return 0;
}

}  // namespace lumaris
