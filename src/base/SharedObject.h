// Values that several records, parameters and objects hold at once: LOBs, numbers,
// timestamps, cursors, database objects.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "base/Bytes.h"

namespace lumaris {

// The base of shared values. A new object has one reference, its creator's: hand it
// to a TRef at once with TRef<T>::Adopt or MakeRef. The last release destroys it.
class TSharedObject {
public:
    TSharedObject() = default;
    TSharedObject(const TSharedObject&) = delete;
    TSharedObject& operator=(const TSharedObject&) = delete;

    void AddRef() const noexcept { count_.fetch_add(1, std::memory_order_relaxed); }
    void Release() const noexcept {
        if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }
    int32_t RefCount() const noexcept { return count_.load(std::memory_order_relaxed); }

    // Gives up what the value holds on the server; called when its connection closes.
    virtual void Disconnect() {}

protected:
    virtual ~TSharedObject() = default;

private:
    mutable std::atomic<int32_t> count_{1};
};

// Holds one reference.
template <class T>
class TRef {
public:
    TRef() = default;
    TRef(std::nullptr_t) {}
    explicit TRef(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    TRef(const TRef& other) : TRef(other.object_) {}
    TRef(TRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    TRef(const TRef<U>& other) : TRef(other.Get()) {}
    template <class U>
    TRef(TRef<U>&& other) noexcept : object_(other.Detach()) {}
    ~TRef() {
        if (object_) object_->Release();
    }

    TRef& operator=(TRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    // Takes over a reference that the caller already owns.
    static TRef Adopt(T* object) {
        TRef ref;
        ref.object_ = object;
        return ref;
    }
    // Gives the reference to the caller.
    T* Detach() noexcept { return std::exchange(object_, nullptr); }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const TRef& a, const TRef& b) { return a.object_ == b.object_; }

private:
    T* object_ = nullptr;
};

template <class T, class... Args>
TRef<T> MakeRef(Args&&... args) {
    return TRef<T>::Adopt(new T(std::forward<Args>(args)...));
}

// A record slot keeps the bare address of a shared object and owns one reference of
// it. These three are the only way in and out of a slot. A slot of zeros is empty.
inline TSharedObject* SlotObject(const void* slot) { return Load<TSharedObject*>(slot); }
inline void SetSlotObject(void* slot, TRef<TSharedObject> object) {
    TSharedObject* old = SlotObject(slot);
    Store<TSharedObject*>(slot, object.Detach());
    if (old) old->Release();
}
inline void ReleaseSlotObject(void* slot) { SetSlotObject(slot, nullptr); }

}  // namespace lumaris
