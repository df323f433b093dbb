/*
 * Copies JSON into the fields of a serialized object or list, and single JSON values into
 * variants. Fill looks up a field for each member with TFieldFinder, sorts the value by ShapeOf
 * and lets TFieldSetter choose by the field's type; nested objects and lists lead back to Fill. A
 * value that doesn't suit its field throws TMismatch, which Fill or FillList turns into a
 * JSONException. Fields are set as the walk goes, so those set before a failure stay set.
 * ValueToVariant shares the shapes but has its own rules and throws InvalidDataException.
 */
#include <optional>

#include "base/Text.h"
#include "web/JsonReader.h"
#include "web/Objects.h"

namespace lumaris {

namespace {

// What a JSON value is to a field.
enum class TShape { Number, Text, Boolean, Null, Object, Array, Extended };

TShape ShapeOf(const TQVJSONValue& value) {
    switch (value.Tag()) {
        case jtNumber: return TShape::Number;
        case jtString:
        // A decimal goes into a string field as its text, and a double field refuses it;
        // ValueToVariant counts it as a number.
        case jtDecimal128: return TShape::Text;
        case jtBoolean: return TShape::Boolean;
        case jtNull:
        case jtUndefined:
        case jtMinKey:
        case jtMaxKey: return TShape::Null;
        case jtObject: return TShape::Object;
        case jtArray: return TShape::Array;
        default: return TShape::Extended;  // fields take the text of these
    }
}

// Carries no details, as the catcher knows the names. The innermost Fill turns it into a
// JSONException, which the outer ones let pass, so the message names the deepest property.
struct TMismatch {};

// Null is a mismatch in each branch, as these types have no null state. The number 5 doesn't go
// into a string, nor the text "5" into an integer.
template <class T>
void ReadScalar(const TQVJSONValue& value, TShape shape, T& target) {
    constexpr bool isText = std::is_same_v<T, std::string>, isDate = std::is_same_v<T, TDateTime>;
    if constexpr (std::is_same_v<T, bool>) {
        if (shape != TShape::Boolean) throw TMismatch();
        target = static_cast<const TQVJSONBoolean&>(value).Value;
    } else if constexpr (isText || isDate) {
        if (isDate && shape == TShape::Number) {
            // A number is taken as a count of days, so 1.5 is 1899-12-31 12:00.
            if constexpr (isDate) target = {ToDouble(value.GetAsString())};
            return;
        }
        if (shape != TShape::Text && shape != TShape::Extended) throw TMismatch();
        if constexpr (isText) target = value.GetAsString();
        else target = ParseISODateTime(value.GetAsString());
    } else {
        if (shape != TShape::Number) throw TMismatch();
        std::string text = value.GetAsString();
        if constexpr (std::is_same_v<T, double>) {
            target = ToDouble(text);
        } else {
            int64_t number = ToInt64(text);
            // The cast finds values that don't fit: 4294967297 as int32_t is 1, which differs.
            // Fill doesn't catch EConvertError, so it leaves without the property's name.
            if (number != T(number)) throw EConvertError(Format("'%s' is not a valid integer value", text));
            target = T(number);
        }
    }
}

void Fill(TSerializedObject& object, const TQVJSONObject& members);

// Puts one value into a field.
struct TFieldSetter {
    const TQVJSONValue& Value;
    TShape Shape;

    template <class T>
    void operator()(T* field) const {
        ReadScalar(Value, Shape, *field);
    }
    template <class T>
    void operator()(TNullable<T>* field) const {
        if (Shape == TShape::Null) return field->SetIsNull(true);
        T value;
        ReadScalar(Value, Shape, value);
        field->SetValue(std::move(value));
    }
    // Replaces the old items only when the new ones are all read, so a mismatch leaves the field
    // as it was. Null gives an empty vector, but a null item is refused by ReadScalar.
    template <class T>
    void operator()(std::vector<T>* field) const {
        std::vector<T> items;
        if (Shape == TShape::Array) {
            auto& array = static_cast<const TQVJSONArray&>(Value);
            for (size_t i = 0; i < array.Count(); ++i) {
                T item;
                ReadScalar(array[i], ShapeOf(array[i]), item);
                items.push_back(std::move(item));
            }
        } else if (Shape != TShape::Null) {
            throw TMismatch();
        }
        *field = std::move(items);
    }
    void operator()(TIntArrNullable* field) const { (*this)(&field->Value); }
    void operator()(const TEnumField& field) const {
        int32_t ordinal;
        ReadScalar(Value, Shape, ordinal);
        field.Set(field.Field, ordinal);
    }
    // Renew gets true for an object and false for null. For null it must return no object, since
    // the cast below holds only for an object.
    void operator()(const TObjectField& field) const {
        if (Shape != TShape::Object && Shape != TShape::Null) throw TMismatch();
        TSerializedObject* object = field.Renew(field.Field, Shape == TShape::Object);
        if (object) Fill(*object, static_cast<const TQVJSONObject&>(Value));
    }
    // Adds to the list without emptying it first, and null leaves it alone. An element that isn't
    // an object throws after those before it have been added.
    void operator()(TSerializedListBase* list) const {
        if (Shape == TShape::Null) return;
        if (Shape != TShape::Array) throw TMismatch();
        auto& array = static_cast<const TQVJSONArray&>(Value);
        for (size_t i = 0; i < array.Count(); ++i) {
            if (array[i].Tag() != jtObject) throw TMismatch();
            Fill(list->AddNew(), static_cast<const TQVJSONObject&>(array[i]));
        }
    }
};

// Handed to an object's Fields to pick one field by name; the first match stays. It holds a view
// of the name, which has to outlive it.
class TFieldFinder final : public TFieldVisitor {
public:
    explicit TFieldFinder(std::string_view name) : name_(name) {}
    std::optional<TFieldRef> Found;

protected:
    void Visit(std::string_view name, TFieldRef field) override {
        if (!Found && SameText(name, name_)) Found = field;
    }

private:
    std::string_view name_;
};

// Members without a field are skipped, and fields without a member keep their value. A name that
// comes twice sets its field twice: the later value wins in a plain field, while a list gets the
// elements of both.
void Fill(TSerializedObject& object, const TQVJSONObject& members) {
    for (size_t i = 0; i < members.Count(); ++i) {
        TFieldFinder finder(members[i].Name);
        object.Fields(finder);
        if (!finder.Found) continue;
        const TQVJSONValue& value = members[i].Value();
        try {
            std::visit(TFieldSetter{value, ShapeOf(value)}, *finder.Found);
        } catch (TMismatch) {
            throw JSONException(Format("Data mismatch for property %s.%s", object.ClassName(), members[i].Name));
        }
    }
}

// Text has no place for the kinds that only documents know.
void RefuseExtended(const TQVJSONValue& value) {
    if (value.Tag() == jtObject) {
        auto& object = static_cast<const TQVJSONObject&>(value);
        for (size_t i = 0; i < object.Count(); ++i) RefuseExtended(object[i].Value());
    } else if (value.Tag() == jtArray) {
        auto& array = static_cast<const TQVJSONArray&>(value);
        for (size_t i = 0; i < array.Count(); ++i) RefuseExtended(array[i]);
    } else if (ShapeOf(value) == TShape::Extended || value.Tag() == jtDecimal128 ||
               (ShapeOf(value) == TShape::Null && value.Tag() != jtNull)) {
        // Decimals have the shape Text, and undefined and the minimum and maximum keys the shape
        // Null, so the test above asks for their tags too.
        throw JSONException("JSON deserializer internal error");
    }
}

}  // namespace

void FillObject(TSerializedObject& object, std::string_view text) {
    TJSONValueRef value = TJSONDeserializer::FromText(text);
    if (!value || value->Tag() != jtObject) throw JSONException("JSON is not an object declaration");
    // Checks the whole tree before Fill starts, so a refused kind leaves the object untouched. It
    // counts also in a member that has no field.
    RefuseExtended(*value);
    Fill(object, static_cast<const TQVJSONObject&>(*value));
}

void FillObject(TSerializedObject& object, const TQVJSONValue& value) {
    if (value.Tag() != jtObject) throw ArgumentException("JSON is not an object declaration");
    Fill(object, static_cast<const TQVJSONObject&>(value));
}

void FillList(TSerializedListBase& list, std::string_view text) {
    TJSONValueRef value = TJSONDeserializer::FromText(text);
    if (!value || value->Tag() != jtArray) throw JSONException("JSON is not an object array declaration");
    RefuseExtended(*value);
    try {
        // A mismatch that arrives here is an element of the root array that is no object; one
        // inside an element has already become a JSONException in Fill.
        TFieldSetter{*value, TShape::Array}(&list);
    } catch (TMismatch) { throw JSONException("JSON is not an object array declaration"); }
}

TVariant ValueToVariant(const TQVJSONValue& value, TVariantType type, TSerializedMaker make) {
    TShape shape = ShapeOf(value);
    // Holds for whatever type is asked for, so the case TVariantType::Null below only meets values
    // that aren't null and refuses them.
    if (shape == TShape::Null) return TNull();
    auto refuse = [&](std::string_view expected) -> TVariant {
        throw InvalidDataException(
            Format("Unexpected JSON token type '%s'. Expected a %s type", ClassNameOfTag(value.Tag()), expected));
    };
    bool isNumber = shape == TShape::Number || value.Tag() == jtDecimal128;
    auto integer = [&](std::string_view expected, int64_t least, int64_t most) -> TVariant {
        int64_t number;
        // Int32 and Int64 nodes have the shape Extended, so their tags are asked. An Int64 node
        // that holds 5 is still refused where an Int32 is expected.
        if (value.Tag() == jtInt32) number = static_cast<const TQVJSONInt32&>(value).Value;
        else if (value.Tag() == jtInt64 && expected == "TQVJSONInt64")
            number = static_cast<const TQVJSONInt64&>(value).Value;
        else if (!isNumber || !TryToInt64(value.GetAsString(), number)) return refuse(expected);
        if (number < least || number > most) return refuse(expected);
        // Only the exact Int32 range gives an int32_t; 4000000000 for UInt32 comes back as
        // int64_t.
        if (least == INT32_MIN && most == INT32_MAX) return int32_t(number);
        return number;
    };
    switch (type) {
        case TVariantType::Null: return refuse("TQVJSONNull");
        case TVariantType::Int8:
        case TVariantType::UInt8:
        case TVariantType::Int16:
        case TVariantType::UInt16:
        case TVariantType::Int32: return integer("TQVJSONInt32", INT32_MIN, INT32_MAX);
        case TVariantType::UInt32: return integer("TQVJSONInt32", 0, UINT32_MAX);
        case TVariantType::Int64: return integer("TQVJSONInt64", INT64_MIN, INT64_MAX);
        case TVariantType::UInt64: {
            uint64_t number;
            // Takes numbers above INT64_MAX, such as 18446744073709551615. What fails here goes to
            // integer, which reads Int32 and Int64 nodes and refuses negative numbers.
            if (isNumber && TryToUInt64(value.GetAsString(), number)) return number;
            return integer("TQVJSONInt64", 0, INT64_MAX);
        }
        case TVariantType::Single:
        case TVariantType::Double:
        case TVariantType::Currency: {
            if (value.Tag() == jtDouble) return static_cast<const TQVJSONDouble&>(value).Value;
            double number;
            if (isNumber && TryToDouble(value.GetAsString(), number)) return number;
            return refuse("TQVJSONDouble");
        }
        case TVariantType::Date: {
            if (value.Tag() == jtDateTime) return static_cast<const TQVJSONDateTime&>(value).Value;
            TDateTime date;
            if (shape != TShape::Text) return refuse("TQVJSONDateTime");
            try {
                // ParseJSONDate gets the text only when this throws EConvertError. A number is
                // refused, unlike for a date field in ReadScalar.
                return ParseISODateTime(value.GetAsString());
            } catch (const EConvertError&) {
                return ParseJSONDate(value.GetAsString(), date) ? TVariant(date) : refuse("TQVJSONDateTime");
            }
        }
        case TVariantType::Boolean:
            if (shape != TShape::Boolean) return refuse("TQVJSONBoolean");
            return static_cast<const TQVJSONBoolean&>(value).Value;
        case TVariantType::Text: return value.GetAsString();
        case TVariantType::SharedObject: {
            if (shape != TShape::Object || !make) return refuse("TQVJSONObject");
            TSerializedRef object = make();
            // Errors from here pass as they are, so a mismatch inside the object is a
            // JSONException and not an InvalidDataException.
            FillObject(*object, value);
            return TRef<TSharedObject>(object);
        }
        default:
            if (shape != TShape::Text && shape != TShape::Number) return refuse("TQVJSONString");
            return value.GetAsString();
    }
}

}  // namespace lumaris
