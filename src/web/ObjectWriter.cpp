#include "web/Objects.h"

namespace lumaris {

namespace {

class TWritingVisitor final : public TFieldVisitor {
public:
    explicit TWritingVisitor(TCustomJSONWriter& writer) : writer_(writer) {}

protected:
    void Visit(std::string_view name, TFieldRef field) override {
        writer_.WriteValueSeparator();
        writer_.WriteName(name);
        writer_.WriteNameSeparator();
        std::visit([this](auto& value) { Write(value); }, field);
    }

private:
    void Scalar(int32_t value) { writer_.WriteInt32(value); }
    void Scalar(int64_t value) { writer_.WriteInt64(value, false); }
    void Scalar(bool value) { writer_.WriteBoolean(value); }
    void Scalar(double value) { writer_.WriteDouble(value); }
    void Scalar(TDateTime value) { writer_.WriteName(FormatISODateTime(value)); }
    void Scalar(const std::string& value) { writer_.WriteString(value); }

    template <class T>
    void Write(T* field) {
        Scalar(*field);
    }
    template <class T>
    void Write(TNullable<T>* field) {
        if (field->GetIsNull()) writer_.WriteNull();
        else Scalar(field->Value());
    }
    template <class T>
    void Write(std::vector<T>* field) {
        writer_.WriteArrayBegin();
        for (const auto& item : *field) {
            writer_.WriteValueSeparator();
            Scalar(T(item));
        }
        writer_.WriteArrayEnd();
    }
    void Write(TIntArrNullable* field) {
        if (field->GetIsNull()) writer_.WriteNull();
        else Write(&field->Value);
    }
    void Write(const TEnumField& field) { Scalar(field.Get(field.Field)); }
    void Write(const TObjectField& field) {
        if (TSerializedObject* object = field.Get(field.Field)) WriteObject(writer_, *object);
        else writer_.WriteNull();
    }

public:
    void Write(TSerializedListBase* list) {
        writer_.WriteArrayBegin();
        for (size_t i = 0; i < list->Count(); ++i) {
            writer_.WriteValueSeparator();
            WriteObject(writer_, list->Item(i));
        }
        writer_.WriteArrayEnd();
    }

private:
    TCustomJSONWriter& writer_;
};

}  // namespace

void WriteObject(TCustomJSONWriter& writer, TSerializedObject& object) {
    writer.WriteObjectBegin();
    TWritingVisitor visitor(writer);
    object.Fields(visitor);
    writer.WriteObjectEnd();
}

std::string SerializeObject(TSerializedObject& object) {
    std::string text;
    TJSONTextWriter writer(text);
    WriteObject(writer, object);
    return text;
}

std::string SerializeList(TSerializedListBase& list) {
    std::string text;
    TJSONTextWriter writer(text);
    TWritingVisitor(writer).Write(&list);
    return text;
}

void WriteValue(TCustomJSONWriter& writer, const TVariant& value) {
    switch (value.Type()) {
        case TVariantType::Empty:
        case TVariantType::Null: return writer.WriteNull();
        case TVariantType::Single:
        case TVariantType::Double:
        case TVariantType::Currency: return writer.WriteDouble(value.AsDouble());
        case TVariantType::Date: return writer.WriteName(FormatISODateTime(*value.Get<TDateTime>()));
        case TVariantType::Boolean: return writer.WriteBoolean(value.AsBool());
        case TVariantType::UInt64: return writer.WriteNumber(TQVJSONNumber(value.AsText(), jtInt64));
        case TVariantType::SharedObject: {
            TRef<TSharedObject> shared = value.AsObject();
            auto* object = dynamic_cast<TSerializedObject*>(shared.Get());
            if (!object) throw JSONException("Can not serialize the object");
            return WriteObject(writer, *object);
        }
        default: break;
    }
    if (value.IsInteger()) writer.WriteInt64(value.AsInt64(), false);
    else writer.WriteString(value.AsText());
}

}  // namespace lumaris
