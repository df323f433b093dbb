#include "oracle/Lob.h"

#include "oracle/Text.h"

namespace lumaris {

namespace {

enum : uint8_t { FormImplicit = 1, FormNational = 2 };

// How much is asked for at once. A LOB that is shorter takes one call.
constexpr size_t ReadSize = 1 << 20;

bool StartsPair(char16_t unit) { return (unit & 0xFC00) == 0xD800; }

void CheckSize(uint64_t size) {
    if (size > UINT32_MAX) throw EError("LOB values above 4 GB are not supported");
}

}  // namespace

TOraLob::TOraLob(TSvcCtxRef svcCtx, TLobType type, bool isUnicode)
    : TBlob(isUnicode), svcCtx_(std::move(svcCtx)), type_(type) {}

void* TOraLob::AllocLocator(const TOCISvcCtx& svcCtx, bool isFile) {
    void* locator = nullptr;
    uint32_t type = isFile ? oci::DescriptorFile : oci::DescriptorLob;
    svcCtx.Check(svcCtx.API.OCIDescriptorAlloc(svcCtx.EnvHandle(), &locator, type, 0, nullptr));
    return locator;
}

void TOraLob::FreeLocator(const TOCISvcCtx& svcCtx, void* locator, bool isFile) noexcept {
    if (!locator) return;
    try {
        svcCtx.API.OCIDescriptorFree(locator, isFile ? oci::DescriptorFile : oci::DescriptorLob);
    } catch (...) {
        // Nothing else can be done for it.
    }
}

void TOraLob::SetSvcCtx(const TSvcCtxRef& svcCtx) {
    if (svcCtx == svcCtx_) return;
    if (svcCtx_ && svcCtx_->Handle()) CheckValue();
    Disconnect();
    svcCtx_ = svcCtx;
}

void** TOraLob::GetOCILobLocatorPtr() {
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (!locator_) locator_ = AllocLocator(*svcCtx_, type_ == ltFile);
    return &locator_;
}

void TOraLob::AdoptLocator(void* locator) {
    FreeLob();
    locator_ = locator;
}

void TOraLob::FreeLob() {
    if (!locator_) return;
    if (isTemporary_ && svcCtx_->Handle()) {
        try {
            auto lock = svcCtx_->Lock();
            svcCtx_->API.OCILobFreeTemporary(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_);
        } catch (...) {
            // The server frees it with the session.
        }
    }
    isTemporary_ = false;
    FreeLocator(*svcCtx_, std::exchange(locator_, nullptr), type_ == ltFile);
}

// The contents outlive the session when they are in memory by now.
void TOraLob::Disconnect() {
    FreeLob();
    needRead_ = false;
    svcCtx_.reset();
}

void TOraLob::Truncate(uint64_t size) {
    if (size) CheckValue();
    needRead_ = false;
    TBlob::Truncate(size);
}

bool TOraLob::IsInit() {
    int32_t isInit = 0;
    svcCtx_->Check(svcCtx_->API.OCILobLocatorIsInit(svcCtx_->EnvHandle(), svcCtx_->ErrorHandle(), locator_, &isInit));
    return isInit;
}

void TOraLob::CreateTemporary() {
    FreeLob();
    constexpr uint8_t temporaryBlob = 1, temporaryClob = 2;
    constexpr uint16_t durationSession = 10;
    void* locator = GetOCILobLocator();
    auto lock = svcCtx_->Lock();
    svcCtx_->Check(svcCtx_->API.OCILobCreateTemporary(
        svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator, 0, type_ == ltNClob ? FormNational : FormImplicit,
        type_ == ltBlob ? temporaryBlob : temporaryClob, true, durationSession));
    isTemporary_ = true;
}

void TOraLob::ReadLob() {
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (!locator_) throw EError("Lob is not allocated");
    needRead_ = false;
    TBlob::Clear();
    if (!IsInit()) return;
    TBlob::Write(0, {});  // from here on it is empty, and no longer null

    uint8_t form = 0;
    const bool isText = type_ == ltClob || type_ == ltNClob;
    if (isText) {
        svcCtx_->Check(svcCtx_->API.OCILobCharSetForm(svcCtx_->EnvHandle(), svcCtx_->ErrorHandle(), locator_, &form));
        if (form == FormNational) type_ = ltNClob;
    }
    // Amounts and offsets count bytes of a BLOB, else UTF-16 units. So text is read as
    // UTF-16: what is left of it as UTF-8 doesn't tell how much was read.
    const uint32_t request = uint32_t(isText ? ReadSize / 2 : ReadSize);
    auto buffer = std::make_unique_for_overwrite<uint8_t[]>(ReadSize);
    auto lock = svcCtx_->Lock();
    uint32_t amount = request;
    for (uint64_t offset = 1; amount == request;) {
        CheckSize(offset);
        int32_t status = svcCtx_->API.OCILobRead(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &amount,
                                                 uint32_t(offset), buffer.get(), uint32_t(ReadSize), nullptr, nullptr,
                                                 isText ? CharsetUtf16 : 0, form);
        if (status == oci::NoData) break;
        if (status != oci::NeedData) svcCtx_->Check(status);
        uint32_t count = amount;
        const char16_t* units = reinterpret_cast<const char16_t*>(buffer.get());
        // A character that the end of the piece splits comes whole with the next one.
        if (isText && amount == request && StartsPair(units[count - 1])) --count;
        offset += count;
        if (isText && !IsUnicode()) {
            TBlob::Write(TBlob::GetSize(), AsBytes(Utf16ToUtf8({units, count})));
        } else {
            TBlob::Write(TBlob::GetSize(), {buffer.get(), isText ? 2 * size_t(count) : count});
        }
    }
}

void TOraLob::WriteLob() {
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (!locator_) throw EError("Lob is not allocated");
    if (!IsInit()) throw EError("Lob locator should be inited");
    if (type_ != ltBlob && !IsUnicode() && svcCtx_->Environment->Unicode) {
        throw EError("IsUnicode must be set to True for CLOB in Unicode OCI environment");
    }
    auto lock = svcCtx_->Lock();
    if (!isTemporary_) svcCtx_->Check(svcCtx_->API.OCILobTrim(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, 0));
    TByteView bytes = Contents();
    if (bytes.empty()) return;
    CheckSize(bytes.size());
    uint32_t amount = uint32_t(type_ != ltBlob && IsUnicode() ? bytes.size() / 2 : bytes.size());
    constexpr uint8_t onePiece = 0;
    svcCtx_->Check(svcCtx_->API.OCILobWrite(
        svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &amount, 1, const_cast<uint8_t*>(bytes.data()),
        uint32_t(bytes.size()), onePiece, nullptr, nullptr, Charset(), type_ == ltNClob ? FormNational : FormImplicit));
}

}  // namespace lumaris
