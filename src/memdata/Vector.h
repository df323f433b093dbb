// Vector values, for drivers whose servers have such columns: numbers of one kind, stored one
// after the other or, in sparse vectors, with their indexes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/SharedObject.h"
#include "base/Variant.h"
#include "memdata/DataTypes.h"

namespace lumaris {

struct TSparseItem {
    int32_t Index;
    TVariant Value;
};

// Elements count from 1. A vector without dimensions takes any index and grows.
//
// Elements are read and written as any kind that holds theirs: a Float16 vector as half,
// single or double, a Float32 one as single or double. Anything else raises "Cannot
// access a %s vector as desired type". Elements that were never written are 0.
class TQVVector final : public TSharedObject {
public:
    static constexpr int32_t LowIndex = 1, MaxDimensions = 65535;

    // A code from fdtHalfVector to fdtSparseByteVector; "Unsupported vector type" for
    // the others.
    explicit TQVVector(uint16_t vectorType, int32_t dimensions = 0);

    uint16_t VectorType() const { return type_; }
    bool IsSparse() const { return type_ >= fdtSparseVector; }
    static std::string_view TypeName(uint16_t vectorType);  // "Float32"

    int32_t Dimensions() const { return dimensions_; }
    // Keeps the elements that are left, in sparse vectors none. Bits come by eights.
    void SetDimensions(int32_t count);
    void Clear();
    bool GetIsNull() const { return count_ == 0; }

    uint16_t GetAsHalf(int32_t index) const;  // the bits of a binary16
    float GetAsSingle(int32_t index) const;
    double GetAsDouble(int32_t index) const;
    int8_t GetAsShortInt(int32_t index) const;
    uint8_t GetAsByte(int32_t index) const;
    bool GetAsBit(int32_t index) const;
    void SetAsHalf(int32_t index, uint16_t value);
    void SetAsSingle(int32_t index, float value);
    void SetAsDouble(int32_t index, double value);
    void SetAsShortInt(int32_t index, int8_t value);
    void SetAsByte(int32_t index, uint8_t value);
    void SetAsBit(int32_t index, bool value);

    // Of any kind; a Float16 element as its bits.
    TVariant GetElementAsVariant(int32_t index) const;
    void SetElementFromVariant(int32_t index, const TVariant& value);

    // All elements, which set the dimensions too. Sparse vectors are only read this way.
    std::vector<uint16_t> GetAsHalfArray() const;
    std::vector<float> GetAsSingleArray() const;
    std::vector<double> GetAsDoubleArray() const;
    std::vector<int8_t> GetAsShortIntArray() const;
    std::vector<uint8_t> GetAsByteArray() const;
    std::vector<uint8_t> GetAsBitArray() const;  // a byte for each bit
    void SetAsHalfArray(const std::vector<uint16_t>& values);
    void SetAsSingleArray(const std::vector<float>& values);
    void SetAsDoubleArray(const std::vector<double>& values);
    void SetAsShortIntArray(const std::vector<int8_t>& values);
    void SetAsByteArray(const std::vector<uint8_t>& values);
    void SetAsBitArray(const std::vector<uint8_t>& values);
    std::vector<TSparseItem> GetAsSparseArray() const;
    void SetAsSparseArray(const std::vector<TSparseItem>& items);  // sparse vectors only

    // "[1.5,2]": the stored elements. Reading takes blanks around them.
    std::string GetAsString() const;
    void SetAsString(std::string_view text);

    TByteView GetBytes() const { return data_; }
    void SetBytes(TByteView bytes);

    void Assign(const TQVVector& source);  // of the same type
    // -1, 0 or 1: by the number of elements, then by the first difference.
    int Compare(const TQVVector& other) const;

private:
    enum TKind : uint8_t { Half, Single, Double, ShortInt, Byte, Bit };

    TKind Kind() const { return TKind((type_ - fdtVector) % 7 - 1); }
    void CheckKind(unsigned kinds) const;  // bit n for kind n
    void CheckIndex(int32_t index) const;
    void CheckDense() const;
    int32_t Find(int32_t index) const;  // the position, or -1
    int32_t Place(int32_t index);       // the same; makes room
    void SetCount(int32_t count);
    int32_t Extent() const;  // of an array with all elements

    // An element as a number; doubles hold every kind.
    double At(int32_t position) const;
    void Put(int32_t position, double value);
    double Get(int32_t index) const;
    void Set(int32_t index, double value);
    template <class T>
    std::vector<T> GetArray(unsigned kinds) const;
    template <class T>
    void SetArray(const std::vector<T>& values, unsigned kinds);

    uint16_t type_;
    int32_t dimensions_ = 0;
    int32_t count_ = 0;  // stored elements
    TBytes data_;
    std::vector<int32_t> indexes_;  // of the stored elements of a sparse vector, ascending
};

}  // namespace lumaris
