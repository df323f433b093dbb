#include "oracle/Contexts.h"

namespace lumaris {

namespace {

constexpr uint32_t ObjectMode = 2, ThreadedMode = 1, EventsMode = 4, NationalLiteralsMode = 0x400000;

struct TDirectHome {
    std::mutex Mutex;
    const TOciTable* Table = nullptr;
    std::weak_ptr<TOCIEnvironment> Environments[2];  // by their Unicode flag
};

TDirectHome& DirectHome() {
    static auto* home = new TDirectHome;  // never destroyed: connections may outlive static objects
    return *home;
}

}  // namespace

void SetDirectTable(const TOciTable* table) {
    TDirectHome& home = DirectHome();
    std::lock_guard lock(home.Mutex);
    home.Table = table;
    for (auto& environment : home.Environments) environment.reset();
}

void TOCIHandle::Free() noexcept {
    if (!handle_) return;
    try {
        api_->OCIHandleFree(handle_, type_);
    } catch (...) {
        // Nothing is left to be done for a handle that can't be freed.
    }
    handle_ = nullptr;
}

std::shared_ptr<TOCIEnvironment> TOCIEnvironment::Direct(bool unicode) {
    TDirectHome& home = DirectHome();
    std::lock_guard lock(home.Mutex);
    if (!home.Table) throw EError("OCI is not loaded.");
    std::shared_ptr<TOCIEnvironment> environment = home.Environments[unicode].lock();
    if (!environment) {
        environment.reset(new TOCIEnvironment(*home.Table, unicode));
        home.Environments[unicode] = environment;
    }
    return environment;
}

TOCIEnvironment::TOCIEnvironment(const TOciTable& api, bool unicode) : API(api), Unicode(unicode) {
    uint32_t mode = ObjectMode | ThreadedMode | EventsMode;
    if (unicode) mode |= oci::ModeUtf16 | NationalLiteralsMode;
    void* handle = nullptr;
    if (API.OCIEnvCreate(&handle, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr) != oci::Success) {
        throw EError("Can't initialize Direct mode");
    }
    handle_ = TOCIHandle(API, handle, oci::HandleEnv);
    errorHandle_ = AllocHandle(oci::HandleError);
}

TOCIHandle TOCIEnvironment::AllocHandle(oci::THandleType type) const {
    void* handle = nullptr;
    CheckOraStatus({API, errorHandle_.Get(), Unicode}, API.OCIHandleAlloc(Handle(), &handle, type, 0, nullptr));
    return {API, handle, type};
}

TOCISvcCtx::TOCISvcCtx(std::shared_ptr<TOCIEnvironment> environment, bool useUnicode, bool threadSafe)
    : Environment(std::move(environment)),
      API(Environment->API),
      UseUnicode(useUnicode),
      threadSafe_(threadSafe),
      errorHandle_(Environment->AllocHandle(oci::HandleError)),
      breakErrorHandle_(Environment->AllocHandle(oci::HandleError)) {}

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
