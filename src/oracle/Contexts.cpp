/*
 * Creates the environments and service contexts that calls to Oracle go through, and controls who
 * may use them when. An environment picks its creation call by the client's version and by whether
 * texts are UTF-16. A shared service context admits one calling thread at a time through Enter and
 * Leave, while Break and AbandonServer work beside a running call without that lock. FreeHandle
 * first ends the breaks and then waits for whoever still needs the handle.
 */
#include "oracle/Contexts.h"

#include "base/Text.h"
#include "oracle/Oci7Table.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

enum TEnvMode : uint32_t {
    ThreadedMode = 1,
    ObjectMode = 2,
    EventsMode = 4,
    WithoutMutex = 8,  // of OCIEnvInit: the environment has one of its own
    NationalLiteralsMode = 0x400000
};

}  // namespace

// Clears handle_ at the end, so a second call does nothing. The destructor comes here too, and an
// exception that left this noexcept method would end the program.
void TOCIHandle::Free() noexcept {
    if (!handle_) return;
    try {
        api_->OCIHandleFree(handle_, type_);
    } catch (...) {
        // Nothing is left to be done for a handle that can't be freed.
    }
    handle_ = nullptr;
}

TOCIEnvironment::TOCIEnvironment(THomeRef home, bool unicode, int32_t port, bool oldStyle, bool unique)
    : Home(std::move(home)),
      OldStyle(oldStyle),
      API(oldStyle ? Oci7Adapter() : Home->API()),
      Unicode(unicode),
      SubscriptionPort(port),
      Unique(unique) {
    // Owned before the steps below, which may throw: the handle is then freed together with the
    // members.
    handle_ = TOCIHandle(API, Home->IsDirect() ? CreateDirect() : CreateClient(), oci::HandleEnv);
    // Declared after handle_, so it is destroyed first, while its environment still exists.
    errorHandle_ = AllocHandle(oci::HandleError);
    constexpr uint16_t firstWithEvents = 10200;
    if (port && !Home->IsDirect() && Home->Version() >= firstWithEvents) {
        CheckOraStatus(
            {API, errorHandle_.Get(), Unicode},
            API.OCIAttrSet1(Handle(), oci::HandleEnv, &port, 0, oci::AttrNotificationPort, errorHandle_.Get()));
    }
}

// Wraps an environment that somebody else has made. isForeign_ makes the destructor forget that
// handle; the error handle allocated here is freed as usual.
TOCIEnvironment::TOCIEnvironment(THomeRef home, void* foreignHandle)
    : Home(std::move(home)),
      OldStyle(false),
      API(Home->API()),
      Unicode(IsUtf16(*Home, foreignHandle)),
      SubscriptionPort(0),
      Unique(false),
      handle_(API, foreignHandle, oci::HandleEnv),
      isForeign_(true) {
    errorHandle_ = AllocHandle(oci::HandleError);
}

// Runs while the members are still being initialized, when there is no errorHandle_ yet; so it
// allocates an error handle for itself, which owner frees on return or on an exception.
bool TOCIEnvironment::IsUtf16(const TOracleHome& home, void* handle) {
    if (!home.Has(9000)) return false;
    const TOciTable& api = home.API();
    void* err = nullptr;
    CheckOraStatus({api, nullptr}, api.OCIHandleAlloc(handle, &err, oci::HandleError, 0, nullptr));
    TOCIHandle owner(api, err, oci::HandleError);
    uint8_t isUtf16 = 0;
    CheckOraStatus({api, err}, api.OCIAttrGet1(handle, oci::HandleEnv, &isUtf16, nullptr, oci::AttrEnvUtf16, err));
    return isUtf16;
}

void* TOCIEnvironment::CreateDirect() const {
    uint32_t mode = ObjectMode | ThreadedMode | EventsMode;
    if (Unicode) mode |= uint32_t(oci::ModeUtf16) | NationalLiteralsMode;
    void* handle = nullptr;
    if (API.OCIEnvCreate(&handle, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr) != oci::Success) {
        throw EError("Can't initialize Direct mode");
    }
    return handle;
}

// Texts are UTF-8 whatever NLS_LANG says: clients from 9.0 on take the character set with the
// environment.
void* TOCIEnvironment::CreateClient() const {
    // Versions are numbers such as 9000 for 9.0 and 10200 for 10.2.
    const uint16_t version = Home->Version();
    uint32_t mode = ObjectMode;
    if (Unicode) Home->CheckRelease(9000, "9");
    if (Unicode) mode |= uint32_t(oci::ModeUtf16) | (version >= 10000 ? uint32_t(NationalLiteralsMode) : 0);
    if (version > 8040) mode |= ThreadedMode;
    if (version >= 10200) mode |= EventsMode;
    void* handle = nullptr;
    int32_t status;
    if (OldStyle) {
        // The adapter gets the release 7 interface in place of a context pointer, and none of the
        // modes above.
        status = API.OCIEnvCreate(&handle, 0, Home->API7(), nullptr, nullptr, nullptr, 0, nullptr);
    } else if (version < 8100) {
        // OCIEnvCreate came with 8.1; older clients need these two calls in this order.
        status = API.OCIInitialize(mode, nullptr, nullptr, nullptr, nullptr);
        if (status == oci::Success) status = API.OCIEnvInit(&handle, WithoutMutex, 0, nullptr);
    } else if (version < 9000 || Unicode) {
        // With Unicode the mode already sets UTF-16, so no character sets are named. A 9.2 client
        // without Unicode goes to the branch below.
        status = API.OCIEnvCreate(&handle, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    } else {
        status = API.OCIEnvNlsCreate(&handle, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr, CharsetUtf8,
                                     CharsetUtf16);
    }
    if (status != oci::Success) throw EError(Format("Can't initialize OCI. Error %d", status));
    return handle;
}

TOCIHandle TOCIEnvironment::AllocHandle(oci::THandleType type) const {
    void* handle = nullptr;
    CheckOraStatus({API, errorHandle_.Get(), Unicode}, API.OCIHandleAlloc(Handle(), &handle, type, 0, nullptr));
    return {API, handle, type};
}

TOCISvcCtx::TOCISvcCtx(std::shared_ptr<TOCIEnvironment> environment, bool useUnicode, bool threadSafe)
    : Environment(std::move(environment)),
      Home(*Environment->Home),
      API(Environment->API),
      UseUnicode(useUnicode),
      threadSafe_(threadSafe),
      errorHandle_(Environment->AllocHandle(oci::HandleError)),
      breakErrorHandle_(Environment->AllocHandle(oci::HandleError)) {}

// Gives up all holds of this thread at once and remembers their number.
TOCISvcCtx::TPause::TPause(std::shared_ptr<TOCISvcCtx> svcCtx)
    : svcCtx_(std::move(svcCtx)), held_(svcCtx_->calls_.Leave()) {}

TOCISvcCtx::TPause::~TPause() {
    // Each TCall still alive will unlock once, so two nested ones need two entries here.
    for (int i = 0; i < held_; ++i) svcCtx_->Enter();
}

// Comes back only with the lock, if there is one. When the limit runs out, the server is abandoned
// so that the running call fails, and the wait goes on in steps of AbandonPause.
void TOCISvcCtx::Enter(const TDeadline& limit) {
    if (threadSafe_) {
        for (TDeadline end = limit.Never() ? Limit() : limit; !calls_.LockBefore(end);
             end = TDeadline::After(AbandonPause))
            AbandonServer();
    }
    // The plain read keeps the usual case cheap; the exchange lets just one thread send. It
    // happens inside the lock because SendLimit uses errorHandle_.
    if (isLimitNew_ && isLimitNew_.exchange(false)) SendLimit();
}

void TOCISvcCtx::LimitWaiting(const TDeadline& limit) {
    limit_ = limit;
    // Set after limit_, so whoever sees the flag reads the new limit. If the lock is busy, the
    // next Enter sends it.
    isLimitNew_ = true;
    if (threadSafe_ && !calls_.try_lock()) return;  // whoever is in there has his own
    if (isLimitNew_.exchange(false)) SendLimit();
    Leave();
}

void TOCISvcCtx::SendLimit() const {
    if (!Handle() || !Home.IsDirect()) return;
    int32_t left = Limit().Left();
    API.OCIAttrSet1(Handle(), oci::HandleSvcCtx, &left, 0, oci::AttrWaitLimit, ErrorHandle());
}

void TOCISvcCtx::FreeHandle() {
    // Done before ending_ is taken, because Break locks ending_ first and breaking_ second.
    EndBreaks();
    std::lock_guard lock(ending_);
    service_ = nullptr;
    if (std::exchange(isPooled_, false)) handle_.Forget();
    // The assignment swaps, so the temporary frees the old handle. A pooled one was forgotten just
    // before, since it belongs to the client's pool.
    handle_ = TOCIHandle();
}

// Doesn't take calls_, which the call to be stopped is holding. The shared lock keeps the handle
// from being freed meanwhile.
void TOCISvcCtx::Break() {
    std::shared_lock keeping(ending_);
    std::lock_guard lock(breaking_);
    if (!isEnding_) API.OCIBreak(Handle(), breakErrorHandle_.Get());
}

void TOCISvcCtx::AbandonServer() {
    std::shared_lock keeping(ending_);
    if (!Handle() || !Home.IsDirect()) return;
    // Passes no error handle: one may be in use by the running call, the other by a break.
    API.OCIAttrSet1(Handle(), oci::HandleSvcCtx, nullptr, 0, oci::AttrAbandonServer, nullptr);
}

void TOCISvcCtx::EndBreaks() {
    // Set before the wait, so a break that gets breaking_ later finds it and does nothing.
    isEnding_ = true;
    std::lock_guard lock(breaking_);  // the last one has left
}

// The encoding follows the environment and not UseUnicode, which is for values.
void TOCISvcCtx::SetTextAttr(void* target, uint32_t type, oci::TAttribute attribute, std::string_view text) const {
    TOCIText value(text, Environment->Unicode);
    Check(API.OCIAttrSet1(target, type, value.Data(), value.Size(), attribute, ErrorHandle()));
}

std::string TOCISvcCtx::GetTextAttr(void* target, uint32_t type, oci::TAttribute attribute) const {
    void* text = nullptr;
    uint32_t size = 0;
    Check(API.OCIAttrGet1(target, type, &text, &size, attribute, ErrorHandle()));
    return TextFromOCI(text, size, Environment->Unicode);
}

}  // namespace lumaris
