#include "oracle/objects/Instance.h"

namespace lumaris {

void* NewInstance(const TOCISvcCtx& svcCtx, const TOraType& type, uint16_t typeCode) {
    void* instance = nullptr;
    svcCtx.Check(svcCtx.API.OCIObjectNew(svcCtx.EnvHandle(), svcCtx.ErrorHandle(), svcCtx.Handle(),
                                         typeCode ? typeCode : type.TypeCode, type.Descriptor, nullptr, DurationSession,
                                         true, &instance));
    return instance;
}

void TInstance::Own(TSvcCtxRef svcCtx, void* handle) {
    Drop();
    handle_ = handle;
    owner_ = This;
    svcCtx_ = std::move(svcCtx);
}

void TInstance::Borrow(void* handle) {
    Drop();
    handle_ = handle;
}

void TInstance::Drop() noexcept {
    void* handle = std::exchange(handle_, nullptr);
    const TOwner owner = std::exchange(owner_, Other);
    const TSvcCtxRef svcCtx = std::exchange(svcCtx_, nullptr);
    if (!handle || !svcCtx || owner == Other) return;
    // What a client library has in its cache goes with the session.
    if (!IsDirect(*svcCtx) && (owner == Cache || !svcCtx->Handle())) return;
    constexpr uint16_t force = 1;
    try {
        svcCtx->API.OCIObjectFree(svcCtx->EnvHandle(), svcCtx->ErrorHandle(), handle, force);
    } catch (...) {
        // Nothing else can be done for it.
    }
}

void TInstance::Bind(TSvcCtxRef svcCtx) {
    bound_ = handle_;
    svcCtx_ = std::move(svcCtx);
}

void TInstance::TakeResult() {
    if (handle_ && handle_ != bound_) owner_ = This;
}

}  // namespace lumaris
