// XMLTYPE and ANYDATA. The server turns documents into text and back, in small blocks.
#include <algorithm>

#include "base/Text.h"
#include "oranet/NetErrors.h"
#include "oranet/ObjectImages.h"
#include "oranet/ObjectInstances.h"
#include "oranet/Statement.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

using namespace oci;

// ---------------------------------------------------------------- XMLTYPE

namespace {

// Runs a block that makes its second parameter of the first.
int32_t RunConversion(TNetSvcCtx& svc, TNetErrorHandle* error, const char* block, const TNetBuffers& input,
                      TNetObjectType* inputType, const TNetBuffers& output, TNetObjectType* outputType) {
    TNetStmt statement(svc.Env());
    statement.SvcCtx = &svc;
    statement.PrepareBlock(block, {"1", "2"});
    TNetParam* param = nullptr;
    statement.BindByPos(error, 1, input, &param);
    param->SetObjectType(inputType);
    if (input.DataType == TypeChar && svc.Env()->UTF16Mode) param->CharsetId = CharsetUtf16;
    statement.BindByPos(error, 2, output, &param);
    param->SetObjectType(outputType);
    return statement.Execute(error, 1);
}

TNetBuffers CellBind(uint16_t type, void*& cell, int16_t* indicator = nullptr) {
    return {.DataType = type,
            .Value = reinterpret_cast<uint8_t*>(&cell),
            .ValueSize = sizeof cell,
            .Indicators = reinterpret_cast<uint8_t*>(indicator)};
}

}  // namespace

int32_t TNetXMLStream::CreateFromText(TNetSvcCtx& svc, TByteView text, TNetObjectInstance& document,
                                      TNetErrorHandle* error) {
    void* cell = document.GetHandle();
    return RunConversion(svc, error, "DECLARE VAL VARCHAR2(4000) := :1; BEGIN :2 := XMLTYPE(VAL); END;",
                         TNetBuffers::TextToSend(AsText(text)), nullptr, CellBind(TypeObject, cell), document.Type);
}

int32_t TNetXMLStream::CreateFromClob(TNetSvcCtx& svc, TNetLobLocator& clob, TNetObjectInstance& document,
                                      TNetErrorHandle* error) {
    void *input = clob.GetHandle(), *cell = document.GetHandle();
    return RunConversion(svc, error, "DECLARE VAL CLOB := :1; BEGIN :2 := XMLTYPE(VAL); END;",
                         CellBind(TypeClob, input), nullptr, CellBind(TypeObject, cell), document.Type);
}

int32_t TNetXMLStream::Open(TNetObjectInstance& document, TNetErrorHandle* error) {
    Close();
    if (document.IsNull()) return Success;
    TNetSvcCtx& svc = document.Type->Cache.Svc();
    auto lob = std::make_unique<TNetLobLocator>(Parent, uint16_t(TypeClob));
    void *input = document.GetHandle(), *output = lob->GetHandle();
    int16_t indicator = -1;
    int32_t status =
        RunConversion(svc, error, "DECLARE XML SYS.XMLTYPE := :1; BEGIN :2 := XML.GetClobVal; END;",
                      CellBind(TypeObject, input), document.Type, CellBind(TypeClob, output, &indicator), nullptr);
    if (status != Success || indicator == -1) return status == Error ? status : int32_t(Success);
    status = lob->GetLength(svc, error, length_);
    if (status != Success) return status;
    svc_ = &svc;
    lob_ = std::move(lob);
    position_ = 0;
    return Success;
}

int32_t TNetXMLStream::ReadPiece(TNetErrorHandle* error, void* buffer, int64_t& size) {
    const uint32_t room = uint32_t(std::clamp<int64_t>(size, 0, INT32_MAX));
    size = 0;
    if (!lob_ || position_ >= length_) return Success;
    // Positions count UTF-16 units, whatever the text becomes.
    constexpr uint32_t utf8PerUnit = 3;
    const bool wide = svc_->Env()->UTF16Mode;
    uint32_t amount = std::min(room / (wide ? 2 : utf8PerUnit), length_ - position_);
    if (amount == 0) return Success;
    std::u16string units(amount, u'\0');
    int32_t status = lob_->Read(*svc_, error, amount, position_ + 1, units.data(), uint32_t(2 * units.size()),
                                CharsetUtf16, lob_->CharsetForm);
    if (status != Success && status != NeedData) return status;
    units.resize(std::min<size_t>(amount, units.size()));
    // A pair that the end of the piece splits comes whole with the next one.
    if (position_ + units.size() < length_ && units.size() > 1 && (units.back() & 0xFC00) == 0xD800) units.pop_back();
    position_ += uint32_t(units.size());
    if (wide) {
        size = int64_t(2 * units.size());
        std::memcpy(buffer, units.data(), size_t(size));
    } else {
        std::string text = Utf16ToUtf8(units);
        size = int64_t(text.size());
        std::memcpy(buffer, text.data(), text.size());
    }
    return Success;
}

// ---------------------------------------------------------------- ANYDATA

void TNetAnyDataInstance::SetValue(uint16_t typeCode, TNetObjectType* type, TByteView oid, TBytes image) {
    auto valueType = std::make_unique<TNetTypeAttribute>(this);
    valueType->SetTypeCode(typeCode);
    valueType->SetObjectType(type);
    if (!type) valueType->TypeOid.assign(oid.begin(), oid.end());
    ClearValues();
    valueType_ = std::move(valueType);
    Image = std::move(image);
}

void TNetAnyDataInstance::ClearValues() {
    if (valueType_) TNetSlots::Free(*valueType_, value_);
    hasValue_ = false;
    std::fill(std::begin(value_), std::end(value_), uint8_t(0));
    valueType_.reset();
    Image.clear();
}

TNetObjectType* TNetAnyDataInstance::ObjectType(TNetErrorHandle* error) {
    if (!valueType_) return nullptr;
    if (!valueType_->ObjectType && !valueType_->TypeOid.empty()) {
        TNetObjectType& type = Type->Cache.GetTypeByOid(valueType_->TypeOid, error);
        if (!valueType_->CanHold(type)) throw EDBError(3115, "Unsupported data type");
        valueType_->ObjectType = &type;
    }
    return valueType_->ObjectType;
}

uint32_t TNetAnyDataInstance::ValueLength() const {
    if (!valueType_) return 0;
    return valueType_->Slot == TSlotKind::String ? uint32_t(Image.size()) : valueType_->ValueSize();
}

void* TNetAnyDataInstance::Access(TNetErrorHandle* error) {
    if (!valueType_ || Image.empty()) return nullptr;
    if (!hasValue_) {
        if (valueType_->Slot == TSlotKind::Instance) {
            ObjectType(error);
            TNetSlots::Create(Parent, *valueType_, value_, nullptr);
            auto* instance = TNetSlots::Object<TNetObjectInstance>(value_);
            if (auto* ref = dynamic_cast<TNetRefInstance*>(instance)) ref->SetRef(Image);
            else if (instance) instance->SetImage(Image);
        } else {
            ScalarFromImage(Type->Cache.Svc(), *valueType_, Image, value_);
        }
        hasValue_ = true;
    }
    switch (valueType_->Slot) {
        case TSlotKind::Number:
        case TSlotKind::Date:
        case TSlotKind::Float:
        case TSlotKind::Double: return value_;
        default: return lumaris::Load<void*>(value_);
    }
}

void TNetAnyDataInstance::Convert(uint16_t typeCode, TNetObjectType* type, const void* value) {
    TNetTypeAttribute attribute(this);
    attribute.SetTypeCode(typeCode);
    const bool isHandle = attribute.Slot > TSlotKind::Double;
    const uint8_t* slot = static_cast<const uint8_t*>(isHandle ? static_cast<const void*>(&value) : value);
    TBytes image;
    if (attribute.Slot == TSlotKind::Instance) {
        auto* instance = TNetSlots::Object<TNetObjectInstance>(slot);
        if (!instance) throw EAssertionFailed("Invalid value of ANYDATA");
        if (auto* ref = dynamic_cast<TNetRefInstance*>(instance)) image = ref->Image;
        else instance->AppendImage(image);
    } else {
        TBytes scratch;
        TByteView bytes = ScalarToImage(Type->Cache.Svc(), attribute, slot, scratch);
        image.assign(bytes.begin(), bytes.end());
    }
    SetValue(typeCode, type, {}, std::move(image));
    SetIndicator(0);
}

void TNetAnyDataInstance::AssignValue(TNetObjectInstance& other) {
    auto& source = static_cast<TNetAnyDataInstance&>(other);
    if (!source.valueType_) return ClearValues();
    TNetTypeCache& types = Type->Cache;
    if (&source.Type->Cache == &types)
        return SetValue(source.valueType_->TypeCode, source.valueType_->ObjectType, source.valueType_->TypeOid,
                        source.Image);
    // Of another session: the image is written anew, with types and texts of this one.
    TNetErrorHandle error(types.Svc().Env());
    TNetObjectType* type = source.ObjectType(&error);
    if (type) type = &types.GetOwn(*type);
    const void* value = source.Access(&error);
    std::unique_ptr<TNetObjectInstance> copy;
    if (type && source.valueType_->TypeCode != CodeRef && (copy = type->CreateInstance(Duration))) {
        copy->Assign(*NetHandle<TNetObjectInstance>(value));
        value = copy->GetHandle();
    }
    if (value) Convert(source.valueType_->TypeCode, type, value);
    else ClearValues();
}

}  // namespace lumaris
