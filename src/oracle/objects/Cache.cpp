// Objects in the cache of a client library.
#include "oracle/objects/Object.h"

namespace lumaris {

using namespace oci;

void* TOraObject::InstanceInCache(bool mayBeCached) {
    CheckAlloc();
    if (instance_.IsCached() && !mayBeCached) throw EError("Object is cached");
    return AttributesPlace(ToRead).Handle();
}

void* TOraObject::GetObjectRef() {
    constexpr uint16_t durationDefault = 8;
    void* instance = InstanceInCache(true);
    void* handle = nullptr;
    Check(API().OCIObjectNew(Env(), Err(), svcCtx_->Handle(), tcReference, OraType()->Descriptor, nullptr,
                             durationDefault, true, &handle));
    TInstance ref(svcCtx_, handle);
    Check(API().OCIObjectGetObjectRef(Env(), Err(), instance, handle));
    return ref.Release();
}

int32_t GetObjectCacheMaxSize(const TOCISvcCtx& svcCtx) {
    return int32_t(svcCtx.GetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheMaxSize));
}
void SetObjectCacheMaxSize(const TOCISvcCtx& svcCtx, int32_t size) {
    svcCtx.SetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheMaxSize, size);
}
int32_t GetObjectCacheOptSize(const TOCISvcCtx& svcCtx) {
    return int32_t(svcCtx.GetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheOptSize));
}
void SetObjectCacheOptSize(const TOCISvcCtx& svcCtx, int32_t size) {
    svcCtx.SetAttr(svcCtx.EnvHandle(), HandleEnv, AttrCacheOptSize, size);
}

}  // namespace lumaris
