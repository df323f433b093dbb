// Objects that are read from JSON and written as JSON. Each lists its fields once:
//
//   struct TOrder : TSerializedObject {
//       int32_t Count = 0;
//       StringNullable Note;
//       TSerializedList<TLine> Lines;
//       std::string_view ClassName() const override { return "TOrder"; }
//       void Fields(TFieldVisitor& visit) override {
//           visit("Count", Count);
//           visit("Note", Note);
//           visit("Lines", Lines);
//       }
//   };
//
//   std::string text = SerializeObject(order);
//   TRef<TOrder> copy = DeserializeObject<TOrder>(text);
//
// A field may be an integer, an enumeration, a Boolean, a double, a date, a text, one of the
// nullable kinds below, a vector of numbers, Booleans or texts, another object, or a list of
// objects. A class calls its base's Fields first.
#pragma once

#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/SharedObject.h"
#include "base/Variant.h"
#include "web/JsonValue.h"
#include "web/JsonWriter.h"

namespace lumaris {

// A value that may be null. It leaves that state with the zero value.
template <class T>
class TNullable {
public:
    bool GetIsNull() const { return isNull_; }
    void SetIsNull(bool value) {
        if (isNull_ && !value) value_ = {};
        isNull_ = value;
    }
    const T& Value() const { return value_; }
    void SetValue(T value) {
        isNull_ = false;
        value_ = std::move(value);
    }

private:
    bool isNull_ = true;
    T value_{};
};
using IntegerNullable = TNullable<int64_t>;
using DoubleNullable = TNullable<double>;
using BooleanNullable = TNullable<bool>;
using StringNullable = TNullable<std::string>;
using DateTimeNullable = TNullable<TDateTime>;

// Null exactly while it is empty.
class TIntArrNullable {
public:
    std::vector<int32_t> Value;
    bool GetIsNull() const { return Value.empty(); }
};

class TFieldVisitor;

class TSerializedObject : public TSharedObject {
public:
    virtual std::string_view ClassName() const = 0;  // for messages
    virtual void Fields(TFieldVisitor& visit) = 0;
};
using TSerializedRef = TRef<TSerializedObject>;
using TSerializedMaker = TSerializedRef (*)();

template <class T>
TSerializedRef MakeSerialized() {
    return MakeRef<T>();
}

class TSerializedListBase {
public:
    virtual ~TSerializedListBase() = default;
    virtual size_t Count() const = 0;
    virtual TSerializedObject& Item(size_t index) const = 0;
    virtual TSerializedObject& AddNew() = 0;
};

template <class T>
class TSerializedList final : public TSerializedListBase {
public:
    std::vector<TRef<T>> Items;

    size_t Count() const override { return Items.size(); }
    TSerializedObject& Item(size_t index) const override { return *Items.at(index); }
    TSerializedObject& AddNew() override { return *Items.emplace_back(MakeRef<T>()); }
};

// A field whose type isn't known here: an enumeration's ordinal, or a reference to an object.
struct TEnumField {
    void* Field;
    int32_t (*Get)(const void* field);
    void (*Set)(void* field, int32_t ordinal);
};
struct TObjectField {
    void* Field;
    TSerializedObject* (*Get)(const void* field);
    TSerializedObject* (*Renew)(void* field, bool makeOne);  // the former object is let go
};

using TFieldRef = std::variant<int32_t*, int64_t*, bool*, double*, TDateTime*, std::string*, TEnumField,
                               IntegerNullable*, DoubleNullable*, BooleanNullable*, StringNullable*, DateTimeNullable*,
                               TIntArrNullable*, std::vector<int32_t>*, std::vector<int64_t>*, std::vector<double>*,
                               std::vector<bool>*, std::vector<std::string>*, TObjectField, TSerializedListBase*>;

class TFieldVisitor {
public:
    virtual ~TFieldVisitor() = default;

    template <class T>
    void operator()(std::string_view name, T& field) {
        if constexpr (std::is_enum_v<T>) {
            Visit(name, TEnumField{&field, [](const void* p) { return int32_t(*static_cast<const T*>(p)); },
                                   [](void* p, int32_t ordinal) { *static_cast<T*>(p) = T(ordinal); }});
        } else if constexpr (std::is_base_of_v<TSerializedListBase, T>) {
            Visit(name, static_cast<TSerializedListBase*>(&field));
        } else {
            Visit(name, &field);
        }
    }
    template <class T>
    void operator()(std::string_view name, TRef<T>& field) {
        Visit(name,
              TObjectField{&field,
                           [](const void* p) -> TSerializedObject* { return static_cast<const TRef<T>*>(p)->Get(); },
                           [](void* p, bool makeOne) -> TSerializedObject* {
                               auto& ref = *static_cast<TRef<T>*>(p);
                               ref = makeOne ? MakeRef<T>() : TRef<T>();
                               return ref.Get();
                           }});
    }

protected:
    virtual void Visit(std::string_view name, TFieldRef field) = 0;
};

// Plain JSON: 64-bit integers are numbers, dates are texts, what is null is written as null.
std::string SerializeObject(TSerializedObject& object);
std::string SerializeList(TSerializedListBase& list);
void WriteObject(TCustomJSONWriter& writer, TSerializedObject& object);
void WriteValue(TCustomJSONWriter& writer, const TVariant& value);

// Members without a field are ignored, the case of a name's ASCII letters doesn't count. A value
// that doesn't fit its field raises JSONException "Data mismatch for property %s.%s".
void FillObject(TSerializedObject& object, std::string_view text);
void FillObject(TSerializedObject& object, const TQVJSONValue& value);  // ArgumentException for no object
void FillList(TSerializedListBase& list, std::string_view text);

template <class T>
TRef<T> DeserializeObject(std::string_view text) {
    TRef<T> object = MakeRef<T>();
    FillObject(*object, text);
    return object;
}
template <class T>
TSerializedList<T> DeserializeList(std::string_view text) {
    TSerializedList<T> list;
    FillList(list, text);
    return list;
}

// The value as a variant of the wanted kind; `make` creates the object that SharedObject asks
// for. InvalidDataException for a value of another kind.
TVariant ValueToVariant(const TQVJSONValue& value, TVariantType type, TSerializedMaker make = nullptr);

}  // namespace lumaris
