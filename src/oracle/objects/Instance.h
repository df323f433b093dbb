// Instances of the call interface: what stands behind structured values.
#pragma once

#include "oracle/objects/ObjectTypes.h"

namespace lumaris {

// A new one of a type, for the caller to free. With tcReference it is a REF to such an object.
void* NewInstance(const TOCISvcCtx& svcCtx, const TOraType& type, uint16_t typeCode = 0);

// The handle of an instance, and who frees it: this object, the object cache of a client
// library, or somebody else. Strings and REFs of the call interface are instances too.
class TInstance {
public:
    TInstance() = default;
    TInstance(TSvcCtxRef svcCtx, void* handle) { Own(std::move(svcCtx), handle); }
    TInstance(const TInstance&) = delete;
    TInstance& operator=(const TInstance&) = delete;
    ~TInstance() { Drop(); }

    void* Get() const { return handle_; }
    explicit operator bool() const { return handle_; }

    // Each of them drops what was there.
    void Own(TSvcCtxRef svcCtx, void* handle);
    void Borrow(void* handle);
    void Drop() noexcept;  // frees what it owns

    void* Release() { return std::exchange(handle_, nullptr); }  // the caller owns it
    // The instance was fetched into the client's cache. Direct sessions have none.
    void MarkCached() { owner_ = Cache; }
    bool IsCached() const { return owner_ == Cache; }

    // Where the handle stands. Between Bind and TakeResult a statement may put another one there,
    // which this object owns then.
    void** Cell() { return &handle_; }
    void Bind(TSvcCtxRef svcCtx);
    void TakeResult();

private:
    enum TOwner : uint8_t { This, Cache, Other };

    void* handle_ = nullptr;
    TOwner owner_ = Other;
    TSvcCtxRef svcCtx_;
    void* bound_ = nullptr;
};

}  // namespace lumaris
