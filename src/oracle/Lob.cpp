/*
 * Ties the contents of a blob in memory to a LOB on the server, which is reached through an OCI
 * locator. ReadLob fetches the whole value, Read only a range of it into the caller's buffer, and
 * WriteLob replaces the value on the server by the one in memory. contents_ tells where the value
 * is at present: on the server, to be read on use, or in memory. Methods that give up the locator
 * or the session while the old value is still needed call CheckValue first. Text is read as
 * UTF-16, whose units the positions count, and is turned into UTF-8 only for a blob that isn't
 * Unicode.
 */
#include "oracle/Lob.h"

#include <algorithm>

#include "oracle/Text.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

// How much is asked for at once. A LOB that is shorter takes one call.
constexpr size_t ReadSize = 1 << 20;

// True for the first half of a surrogate pair, D800 to DBFF: D83D masks to D800, while the second
// half DE00 masks to DC00.
bool StartsPair(char16_t unit) { return (unit & 0xFC00) == 0xD800; }

// Clients before 10.1, and the direct protocol, count LOBs in 32 bits.
bool HasLargeOffsets(const TOracleHome& home) { return home.Version() >= 10000; }

void CheckSize(uint64_t size) {
    if (size > UINT32_MAX) throw EError("LOB values above 4 GB are not supported");
}

}  // namespace

// Only CLOB and NCLOB can be Unicode; for other types the flag is dropped, so their contents stay
// plain bytes.
TOraLob::TOraLob(TSvcCtxRef svcCtx, TLobType type, bool isUnicode)
    : TBlob(isUnicode && (type == ltClob || type == ltNClob)), svcCtx_(std::move(svcCtx)), type_(type) {}

void* TOraLob::AllocLocator(const TOCISvcCtx& svcCtx, bool isFile) {
    void* locator = nullptr;
    // Files have a descriptor type of their own, and FreeLocator must be told the same kind that
    // was allocated here.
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
    // A locator is of no use in another session, so the value is fetched while the old one still
    // lives.
    if (svcCtx_ && svcCtx_->Handle()) CheckValue();
    Disconnect();
    svcCtx_ = svcCtx;
}

void** TOraLob::GetOCILobLocatorPtr() {
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    // Allocated on first use. The caller gets the address of the member, so a locator that OCI
    // writes there becomes that of this object.
    if (!locator_) locator_ = AllocLocator(*svcCtx_, type_ == ltFile);
    return &locator_;
}

// Takes over the locator: the next FreeLob frees it, so the caller must not.
void TOraLob::AdoptLocator(void* locator) {
    FreeLob();
    locator_ = locator;
}

void TOraLob::FreeLob() {
    if (!locator_) return;
    // A temporary LOB also takes room on the server, which can be given back only while the
    // session lives. The descriptor is freed either way.
    if (isTemporary_ && svcCtx_->Handle()) {
        try {
            auto lock = svcCtx_->Lock();
            svcCtx_->API.OCILobFreeTemporary(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_);
        } catch (...) {
            // The server frees it with the session.
        }
    }
    isTemporary_ = isFresh_ = false;
    // locator_ is emptied in the same step, so a second call finds nothing to free.
    FreeLocator(*svcCtx_, std::exchange(locator_, nullptr), type_ == ltFile);
}

// The contents outlive the session when they are in memory by now.
void TOraLob::Disconnect() {
    FreeLob();
    svcCtx_.reset();
}

void TOraLob::CheckLocator() const {
    if (!locator_) throw EError("Lob is not allocated");
    if (!svcCtx_) throw EError("OCISvcCtx is not defined");
    if (!svcCtx_->Handle()) throw EError("Session is not connected");
}

void TOraLob::Clear() {
    if (KeepsOld()) CheckValue();
    contents_ = InMemory;
    TBlob::Clear();
}

void TOraLob::Truncate(uint64_t size) {
    // Cutting to 0 needs nothing of the old value unless it has to be kept; any other size needs
    // it read first.
    if (size || KeepsOld()) CheckValue();
    contents_ = InMemory;
    TBlob::Truncate(size);
}

void TOraLob::SetCached(bool on) {
    if (on && contents_ == OnServer) contents_ = ReadOnUse;
    // The memory is not given up without a locator to read from again, with an old value to roll
    // back to, or for a null.
    if (on || !locator_ || HasRollback() || (HasContents() && IsNull())) return;
    SetData(MakeRef<TQVBlobData>(IsUnicode()));
    contents_ = OnServer;
}

bool TOraLob::IsTemporary() {
    int32_t isTemporary = 0;
    if (!locator_ || !svcCtx_->Home.Has(8100)) return false;
    svcCtx_->Check(
        svcCtx_->API.OCILobIsTemporary(svcCtx_->EnvHandle(), svcCtx_->ErrorHandle(), locator_, &isTemporary));
    return isTemporary;
}

uint64_t TOraLob::GetLength() {
    CheckLocator();
    if (!IsInit()) return 0;
    auto lock = svcCtx_->Lock();
    uint64_t length = 0;
    if (HasLargeOffsets(svcCtx_->Home)) {
        svcCtx_->Check(svcCtx_->API.OCILobGetLength2(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &length));
    } else {
        uint32_t shortLength = 0;
        svcCtx_->Check(svcCtx_->API.OCILobGetLength(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &shortLength));
        length = shortLength;
    }
    return length;
}

uint64_t TOraLob::GetSize() {
    // The server counts characters, which doesn't tell the length in UTF-8, so such text is read
    // and measured in memory. Otherwise a unit takes 2 bytes: a Unicode text of length 5 has size
    // 10.
    if (HasContents() || (IsText() && !IsUnicode())) {
        CheckValue();
        return TBlob::GetSize();
    }
    return GetLength() * (IsText() ? 2 : 1);
}

bool TOraLob::IsInit() {
    int32_t isInit = 0;
    svcCtx_->Check(svcCtx_->API.OCILobLocatorIsInit(svcCtx_->EnvHandle(), svcCtx_->ErrorHandle(), locator_, &isInit));
    return isInit;
}

void TOraLob::CreateTemporary() {
    if (svcCtx_ && !svcCtx_->Handle()) throw EError("Session is not connected");
    CheckValue();  // while it has its locator
    FreeLob();
    constexpr uint8_t temporaryBlob = 1, temporaryClob = 2;
    constexpr uint16_t durationSession = 10;
    void* locator = GetOCILobLocator();
    auto lock = svcCtx_->Lock();
    svcCtx_->Check(svcCtx_->API.OCILobCreateTemporary(
        svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator, 0, type_ == ltNClob ? oci::FormNational : oci::FormImplicit,
        type_ == ltBlob ? temporaryBlob : temporaryClob, true, durationSession));
    // A new temporary LOB is empty, so the first WriteLob can skip the trim.
    isTemporary_ = isFresh_ = true;
}

// Texts of a national character set show it only now.
uint8_t TOraLob::ReadCharsetForm() {
    uint8_t form = 0;
    if (!IsText()) return form;
    svcCtx_->Check(svcCtx_->API.OCILobCharSetForm(svcCtx_->EnvHandle(), svcCtx_->ErrorHandle(), locator_, &form));
    if (form == oci::FormNational) type_ = ltNClob;
    return form;
}

// Positions and amounts count bytes of a BLOB, else UTF-16 units. So text is read as UTF-16:
// what is left of it as UTF-8 doesn't tell how much was read. Returns how much there was.
uint64_t TOraLob::ReadPart(uint64_t position, uint64_t amount, uint8_t* buffer, uint8_t form) {
    const TOciTable& api = svcCtx_->API;
    const uint16_t charset = IsText() ? CharsetUtf16 : 0;
    const uint64_t unit = IsText() ? 2 : 1, size = amount * unit;
    constexpr uint8_t onePiece = 0;
    int32_t status;
    if (HasLargeOffsets(svcCtx_->Home)) {
        // The amount that doesn't apply is 0. After the call bytes holds what arrived, for text
        // too, hence the division by the unit: 10 bytes are 5 units.
        uint64_t bytes = IsText() ? 0 : amount, characters = IsText() ? amount : 0;
        status = api.OCILobRead2(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &bytes, &characters, position + 1,
                                 buffer, size, onePiece, nullptr, nullptr, charset, form);
        amount = bytes / unit;
    } else {
        CheckSize(position + 1);
        uint32_t count = uint32_t(amount);
        status = api.OCILobRead(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &count, uint32_t(position + 1),
                                buffer, uint32_t(size), nullptr, nullptr, charset, form);
        amount = count;
    }
    if (status == oci::NoData) return 0;
    // NeedData means that the LOB goes on behind this part, which is no error here.
    if (status != oci::NeedData) svcCtx_->Check(status);
    return amount;
}

// The old contents stay until all has been read.
void TOraLob::ReadLob() {
    CheckLocator();
    auto data = MakeRef<TQVBlobData>(IsUnicode());
    if (IsInit()) {
        data->Write(0, {});  // from here on it is empty, and no longer null
        const uint8_t form = ReadCharsetForm();
        const uint64_t request = IsText() ? ReadSize / 2 : ReadSize;
        auto buffer = std::make_unique_for_overwrite<uint8_t[]>(ReadSize);
        auto lock = svcCtx_->Lock();
        uint64_t position = 0;
        // A part shorter than the request is the last. When the length is an exact multiple of the
        // request, one more call returns 0 and ends the loop.
        for (uint64_t amount = request; amount == request;) {
            amount = ReadPart(position, request, buffer.get(), form);
            uint64_t count = amount;
            const char16_t* units = reinterpret_cast<const char16_t*>(buffer.get());
            // A character that the end of the piece splits comes whole with the next one.
            if (IsText() && amount == request && StartsPair(units[count - 1])) --count;
            // Behind a split pair this moves on by 524287 of the 524288 units, so the next part
            // begins with the first half again.
            position += count;
            if (IsText() && !IsUnicode()) data->Write(data->Size(), AsBytes(Utf16ToUtf8({units, count})));
            else data->Write(data->Size(), {buffer.get(), IsText() ? 2 * count : count});
        }
    }
    SetData(std::move(data));
    contents_ = InMemory;
    isFresh_ = false;
}

uint64_t TOraLob::Read(uint64_t position, std::span<uint8_t> dest) {
    const uint64_t unit = IsText() ? 2 : 1;
    // An offset into UTF-8 text can't be turned into a position on the server, nor can an odd one
    // into UTF-16 units; both are left to the base class.
    if (IsCached() || (IsText() && !IsUnicode()) || position % unit) return TBlob::Read(position, dest);
    CheckLocator();
    if (!IsInit()) return 0;
    const uint8_t form = ReadCharsetForm();
    auto lock = svcCtx_->Lock();
    // For text this makes 2 GB, which still fits the 32-bit size of the older call.
    constexpr uint64_t maxRequest = 1 << 30;
    // Only whole units are read: a buffer of 7 bytes takes 3 units, and 6 is returned.
    const uint64_t wanted = dest.size() / unit;
    uint64_t done = 0;
    while (done < wanted) {
        const uint64_t request = std::min(wanted - done, maxRequest);
        const uint64_t count = ReadPart(position / unit + done, request, dest.data() + done * unit, form);
        done += count;
        if (count < request) break;
    }
    return done * unit;
}

void TOraLob::WriteLob() {
    CheckLocator();
    if (!IsInit()) throw EError("Lob locator should be inited");
    if (!HasContents()) return;
    if (type_ != ltBlob && !IsUnicode() && svcCtx_->Environment->Unicode) {
        throw EError("IsUnicode must be set to True for CLOB in Unicode OCI environment");
    }
    auto lock = svcCtx_->Lock();
    // Without the trim, the end of a longer old value would remain behind a shorter new one.
    if (!std::exchange(isFresh_, false))
        svcCtx_->Check(svcCtx_->API.OCILobTrim(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, 0));
    const TByteView bytes = Contents();
    if (bytes.empty()) return;
    CheckSize(bytes.size());
    // Counts units for UTF-16 but bytes for UTF-8 and binary data: 10 bytes of UTF-16 are an
    // amount of 5.
    uint32_t amount = uint32_t(type_ != ltBlob && IsUnicode() ? bytes.size() / 2 : bytes.size());
    constexpr uint8_t onePiece = 0;
    svcCtx_->Check(svcCtx_->API.OCILobWrite(svcCtx_->Handle(), svcCtx_->ErrorHandle(), locator_, &amount, 1,
                                            const_cast<uint8_t*>(bytes.data()), uint32_t(bytes.size()), onePiece,
                                            nullptr, nullptr,
                                            type_ == ltBlob ? 0
                                            : IsUnicode()   ? CharsetUtf16
                                                            : CharsetUtf8,
                                            type_ == ltNClob ? oci::FormNational : oci::FormImplicit));
}

}  // namespace lumaris
