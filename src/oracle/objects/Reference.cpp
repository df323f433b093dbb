#include "oracle/objects/Reference.h"

namespace lumaris {

void TOraRef::Unpin() {
    Parts().Free();
    target_ = nullptr;
    isInvalid_ = false;
}

void TOraRef::SetOCIRef(void* ref) {
    if (ref != GetOCIRef()) AttachInstance(ref);
}

void TOraRef::DropInstance() {
    Unpin();
    TOraObject::DropInstance();
}

void TOraRef::AllocObject() {
    CheckType();
    if (!IsPart() && !instance_) instance_.Own(SvcCtx(), NewInstance(*SvcCtx(), *OraType(), tcReference));
}

bool TOraRef::GetIsNull() const {
    void* ref = isInvalid_ ? nullptr : GetOCIRef();
    if (!ref || API().OCIRefIsNull(Env(), ref)) return true;
    return IsPart() && OwnPlace(ToRead).IsNull;
}

void TOraRef::SetIsNull(bool isNull) {
    if (!isNull || !GetOCIRef()) return;
    Unpin();
    if (IsPart()) return OwnPlace(ToRead).SetNull(true);
    FreeObject();
}

void TOraRef::BeforeBind(const TSvcCtxRef& svcCtx) {
    if (!SvcCtx()) SetSvcCtx(svcCtx);
    CheckType();
    if (IsPart()) instance_.Borrow(GetOCIRef());
    instance_.Bind(SvcCtx());
}

// The REFs of a client library have none besides that of the parameter.
void** TOraRef::GetIndicatorPtr() {
    static void* none = nullptr;
    return IsDirect(*SvcCtx()) ? TOraObject::GetIndicatorPtr() : &none;
}

void TOraRef::Pin() const {
    if (target_) throw EAssertionFailed("The object is fetched already");
    if (GetIsNull()) throw EError("OCIRef is not assigned");
    if (!SvcCtx()->Handle()) throw EError("Session is not connected");
    constexpr int32_t latest = 3, noLock = 1;
    void* ref = GetOCIRef();
    int32_t status = IsDirect(*SvcCtx())
                         ? API().OCIObjectPin2(Env(), SvcCtx()->Handle(), Err(), ref, nullptr, latest, DurationSession,
                                               noLock, &target_)
                         : API().OCIObjectPin(Env(), Err(), ref, nullptr, latest, DurationSession, noLock, &target_);
    isInvalid_ = status != oci::Success || !target_;
    if (isInvalid_) target_ = nullptr;
}

TOraPlace TOraRef::AttributesPlace(TAccess) const {
    if (!target_ && !GetIsNull()) Pin();
    return TOraPlace::OfInstance(*SvcCtx(), &target_, OraType());
}

void TOraRef::Replace(TOraObject& source) {
    auto* ref = dynamic_cast<TOraRef*>(&source);
    if (!ref) return TOraObject::Replace(source);
    CheckSource(source);
    if (ref->GetIsNull()) return SetIsNull(true);
    if (IsDirect(*SvcCtx()) != IsDirect(*ref->SvcCtx())) throw EError("REFs don't go from direct sessions to others");
    Unpin();
    if (!IsDirect(*SvcCtx())) {
        void* copy = nullptr;
        Check(API().OCIRefAssign(Env(), Err(), ref->GetOCIRef(), &copy));
        if (!IsPart()) return AttachInstance(copy);
        const TOraPlace place = OwnPlace(ToSet);
        return Store<void*>(place.Slot, copy);
    }
    AllocObject();
    if (IsPart()) OwnPlace(ToSet);
    Check(API().OCIObjectCopy(Env(), Err(), SvcCtx()->Handle(), ref->GetOCIRef(), nullptr, GetOCIRef(), nullptr,
                              OraType()->Descriptor, DurationSession, 0));
}

std::string TOraRef::GetAsHex() const {
    if (!GetOCIRef()) return "";
    char text[1000];
    uint32_t size = sizeof text;
    Check(API().OCIRefToHex(Env(), Err(), GetOCIRef(), text, &size));
    return std::string(text, std::min<size_t>(size, sizeof text));
}

}  // namespace lumaris
