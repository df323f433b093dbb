// Environments and service contexts: what a call through the entry table needs besides
// its own arguments.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "base/Waiting.h"
#include "oci/OciTable.h"
#include "oci/OraError.h"
#include "oracle/Home.h"
#include "oracle/Text.h"

namespace lumaris {

// Owns one handle of the table's OCIHandleAlloc.
class TOCIHandle {
public:
    TOCIHandle() = default;
    TOCIHandle(const TOciTable& api, void* handle, uint32_t type) : api_(&api), handle_(handle), type_(type) {}
    TOCIHandle(TOCIHandle&& other) noexcept { *this = std::move(other); }
    TOCIHandle& operator=(TOCIHandle&& other) noexcept {
        std::swap(api_, other.api_);
        std::swap(handle_, other.handle_);
        std::swap(type_, other.type_);
        return *this;
    }
    ~TOCIHandle() { Free(); }

    void Free() noexcept;
    void Forget() { handle_ = nullptr; }  // somebody else has freed it
    void* Get() const { return handle_; }
    explicit operator bool() const { return handle_; }

private:
    const TOciTable* api_ = nullptr;
    void* handle_ = nullptr;
    uint32_t type_ = 0;
};

// An environment handle with its error handle, shared by connections. Made by its home; raises
// EError "Can't initialize Direct mode" or "Can't initialize OCI. Error %d" when the client
// refuses.
class TOCIEnvironment {
public:
    ~TOCIEnvironment() {
        if (isForeign_) handle_.Forget();
    }

    // A handle made on this environment; raises EOraError when there is none to have.
    TOCIHandle AllocHandle(oci::THandleType type) const;

    const THomeRef Home;
    const bool OldStyle;  // works through the interface of release 7
    const TOciTable& API;
    const bool Unicode;  // texts and their error messages are UTF-16
    const int32_t SubscriptionPort;
    const bool Unique;  // never handed to a second caller
    void* Handle() const { return handle_.Get(); }

private:
    friend class TOracleHome;
    TOCIEnvironment(THomeRef home, bool unicode, int32_t port, bool oldStyle, bool unique);
    TOCIEnvironment(THomeRef home, void* foreignHandle);
    static bool IsUtf16(const TOracleHome& home, void* handle);
    void* CreateDirect() const;
    void* CreateClient() const;

    TOCIHandle handle_;
    TOCIHandle errorHandle_;
    bool isForeign_ = false;
};

// What a connection, and everything made on it, calls the server through. Whoever holds a
// value of the session holds this object too; after the logoff Handle() is null, and calls
// that only give back server resources are left out.
//
// A call holds a TCall from before it goes out until its error has been read; so it keeps the
// context, whatever a handler of that error does to the connection. REQUIRES: a shared_ptr owns
// the context.
class TOCISvcCtx : public std::enable_shared_from_this<TOCISvcCtx> {
public:
    // Keeps the context, and other threads from it when they share it. A thread may hold several.
    class TCall {
    public:
        // Waits for the others until the limit, or the one that the session has. Then they have waited
        // long enough for the server, which is abandoned.
        explicit TCall(std::shared_ptr<TOCISvcCtx> svcCtx, const TDeadline& limit = {}) : svcCtx_(std::move(svcCtx)) {
            svcCtx_->Enter(limit);
        }
        ~TCall() { svcCtx_->Leave(); }
        TCall(const TCall&) = delete;
        TCall& operator=(const TCall&) = delete;

    private:
        std::shared_ptr<TOCISvcCtx> svcCtx_;
    };
    // Lets the others in as long as it lives, whatever the thread holds: handlers run so.
    class TPause {
    public:
        explicit TPause(std::shared_ptr<TOCISvcCtx> svcCtx);
        ~TPause();
        TPause(const TPause&) = delete;
        TPause& operator=(const TPause&) = delete;

    private:
        std::shared_ptr<TOCISvcCtx> svcCtx_;
        int held_ = 0;
    };

    TOCISvcCtx(std::shared_ptr<TOCIEnvironment> environment, bool useUnicode, bool threadSafe);

    void AllocHandle() {
        handle_ = Environment->AllocHandle(oci::HandleSvcCtx);
        service_ = handle_.Get();
    }
    // Takes over the handle of a session that belongs to the client's pool.
    void AdoptPooled(void* handle) {
        handle_ = TOCIHandle(API, handle, oci::HandleSvcCtx);
        service_ = handle;
        isPooled_ = true;
    }
    bool IsPooled() const { return isPooled_; }
    // What is open should have been ended, and wasn't. A logoff would commit it: the session ends without.
    std::atomic<bool> MustNotCommit = false;
    void FreeHandle();
    void* Handle() const { return service_; }
    void* ErrorHandle() const { return errorHandle_.Get(); }
    void* EnvHandle() const { return Environment->Handle(); }

    // Raises EOraError for a status that is an error; an information status passes.
    void Check(int32_t status) const {
        if (status != oci::Success) CheckOraStatus(Errors(), status);
    }
    TErrorSource Errors() const { return {API, ErrorHandle(), Environment->Unicode}; }

    TCall Lock() { return TCall(shared_from_this()); }

    // Stops the call that runs in another thread. Its failure shows there. Any thread may ask, at
    // any time; once the session is being ended, nothing happens.
    void Break();
    // See TOCIConnection. Any thread, until the session has ended; waits neither for calls nor for breaks.
    void AbandonServer();
    static constexpr int64_t AbandonPause = 200;  // milliseconds until it is tried again: who connects may go on
    void EndBreaks();
    // See TQVConnection.
    void LimitWaiting(const TDeadline& limit);
    TDeadline Limit() const { return limit_; }
    // Waits for the calls of other threads, but no longer.
    void AwaitCalls(const TDeadline& limit) {
        if (threadSafe_ && calls_.LockBefore(limit)) calls_.unlock();
    }

    // An attribute of a service-context, session... handle or of a descriptor.
    template <class T>
    void SetAttr(void* target, uint32_t type, oci::TAttribute attribute, T value) const {
        Check(API.OCIAttrSet1(target, type, &value, 0, attribute, ErrorHandle()));
    }
    void SetTextAttr(void* target, uint32_t type, oci::TAttribute attribute, std::string_view text) const;
    // Integers of any width up to 32 bits come without a sign.
    uint32_t GetAttr(void* target, uint32_t type, oci::TAttribute attribute) const {
        uint32_t value = 0;
        Check(API.OCIAttrGet1(target, type, &value, nullptr, attribute, ErrorHandle()));
        return value;
    }
    std::string GetTextAttr(void* target, uint32_t type, oci::TAttribute attribute) const;
    void* GetHandleAttr(void* target, uint32_t type, oci::TAttribute attribute) const {
        void* value = nullptr;
        Check(API.OCIAttrGet1(target, type, &value, nullptr, attribute, ErrorHandle()));
        return value;
    }

    // The item of a list or a statement, from 1 on: the caller's own until it is freed.
    struct TFreeItem {
        const TOciTable& API;
        void operator()(void* item) const { API.OCIDescriptorFree(item, oci::DescriptorParam); }
    };
    std::unique_ptr<void, TFreeItem> GetItem(void* owner, uint32_t type, uint32_t position) const {
        void* item = nullptr;
        Check(API.OCIParamGet(owner, type, ErrorHandle(), &item, position));
        return {item, TFreeItem{API}};
    }

    const std::shared_ptr<TOCIEnvironment> Environment;
    const TOracleHome& Home;  // the environment's
    const TOciTable& API;
    const bool UseUnicode;  // text values travel as UTF-16

private:
    void Enter(const TDeadline& limit = {});
    void Leave() {
        if (threadSafe_) calls_.unlock();
    }
    void SendLimit() const;

    // Locks, in the order in which they are taken. Nobody holds one while a handler runs.
    const bool threadSafe_;
    TRecursiveLock calls_;                // by who calls the server
    std::shared_mutex ending_;            // shared by those who break or abandon, who need the handle; by who frees it
    std::mutex breaking_;                 // by who breaks: breakErrorHandle_ is in use
    std::atomic<bool> isEnding_ = false;  // no more breaks
    std::atomic<TDeadline> limit_{};
    std::atomic<bool> isLimitNew_ = false;  // the next call tells the server's side
    TOCIHandle errorHandle_;
    TOCIHandle breakErrorHandle_;  // a thread that breaks must not touch the one in use
    TOCIHandle handle_;
    std::atomic<void*> service_ = nullptr;  // handle_, for those who only look
    bool isPooled_ = false;
};

using TSvcCtxRef = std::shared_ptr<TOCISvcCtx>;

}  // namespace lumaris
