#include "oranet/SvcCtx.h"

#include <algorithm>
#include <cerrno>
#include <ctime>

#include "base/Text.h"
#include "oranet/Charsets.h"
#include "oranet/Logon.h"
#include "oranet/NetText.h"
#include "oravalues/CharsetIds.h"

namespace lumaris {

namespace {

constexpr int ErrorCompilation = 24344, ErrorEndOfFile = 3113;
constexpr uint8_t WarningCompilation = 0x21;

int32_t LocalUtcOffset() {
    time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    return int32_t(local.tm_gmtoff / 60);
}

}  // namespace

TNetSvcCtx::TNetSvcCtx(TNetEnvHandle* env, std::unique_ptr<TTNSConnection> connection, TNetAgreement agreed)
    : TNetHandle(env),
      connection_(std::move(connection)),
      agreed_(std::move(agreed)),
      clientUtcOffset_(LocalUtcOffset()),
      sessionZone_{clientUtcOffset_} {}

TNetSvcCtx::~TNetSvcCtx() {
    ForgetTypes();
    cleanup_->EndLogon();
    connection_.ReleaseConnection();
}

// ---------------------------------------------------------------- attributes

int32_t TNetSvcCtx::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case oci::AttrEnv: Store<void*>(value, Parent ? Parent->GetHandle() : nullptr); return oci::Success;
        case oci::AttrCharsetId: Store<uint16_t>(value, agreed_.ClientCharsetId); return oci::Success;
        case oci::AttrDatabaseCharsetId: Store<uint16_t>(value, agreed_.ServerCharsetId); return oci::Success;
        case oci::AttrUnauthorizedBanner: return ReturnText(Env(), value, size, GetConnection().AcceptData());
        case oci::AttrAuditBanner: return ReturnText(Env(), value, size, auditBanner_);
        default: return TNetHandle::GetAttribute(value, size, attribute, error);
    }
}

int32_t TNetSvcCtx::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    auto setCharset = [&](int id, bool known) {
        agreed_.ClientCharsetId = known ? Utf8CharsetForVersion(agreed_.ServerVersion) : uint16_t(id);
    };
    // The Oracle layer's own option objects, which a connect changes: it switches them on.
    void* object = const_cast<void*>(value);
    TNetTransportOptions& options = GetConnection().Options;
    switch (attribute) {
        case oci::AttrServer: server_ = NetHandle<TNetServerHandle>(value); break;
        case oci::AttrSession: break;  // OCISessionBegin names it again
        case oci::AttrCharsetName: {
            std::string name = AsciiUpper(Trim(OCITextToStr(false, value, size)));
            std::optional<int> id = FindCharset(name);
            if (!id) throw EError("Unknown charset");
            setCharset(*id, IsUTF8CharsetId(*id));
            break;
        }
        case oci::AttrCharsetId: {
            uint16_t id = Load<uint16_t>(value);
            setCharset(id, IsUTF8CharsetId(id) || id == CharsetUtf16);
            break;
        }
        case oci::AttrConnectTimeout: connectTimeout_ = Load<int32_t>(value); break;
        case oci::AttrWaitLimit: LimitWaiting(Load<int32_t>(value)); break;
        case oci::AttrAbandonServer: GetConnection().Interrupt(); break;
        case oci::AttrIPVersion: GetConnection().IPVersion = TIPVersion(std::clamp(Load<int32_t>(value), 0, 2)); break;
        case oci::AttrIOHandler: options.Argument = object; break;
        case oci::AttrSSLOptions: options.SSLOptions = static_cast<TSSLOptions*>(object); break;
        case oci::AttrSSHOptions: options.SSHOptions = static_cast<TSSHOptions*>(object); break;
        case oci::AttrHttpOptions: options.HttpOptions = static_cast<THttpOptions*>(object); break;
        case oci::AttrProxyOptions: options.ProxyOptions = static_cast<TProxyOptions*>(object); break;
        default: return TNetHandle::SetAttribute(value, size, attribute, error);
    }
    return oci::Success;
}

// ---------------------------------------------------------------- framing of calls

void TNetSvcCtx::WriteFunctionHeader(uint8_t function) {
    TTNSConnection& out = GetConnection();
    out.WriteUB1(MsgFunction);
    out.WriteUB1(function);
    out.WriteUB1(0);
    if (agreed_.TTCLevel >= 25) out.WriteUB1(0);
}

int32_t TNetSvcCtx::ReadCallReply(TNetErrorHandle* error) {
    int32_t code = 0;
    switch (GetConnection().ReadUB1()) {
        case MsgError: return ReadErrorBlock(error, code);
        case MsgEndOfCall: GetConnection().EndReply(); return oci::Success;
        default: throw EProtocolError();
    }
}

void TNetSvcCtx::ReadRowid(std::array<uint8_t, 13>& physical) {
    TTNSConnection& in = GetConnection();
    uint32_t object = in.ReadUB4();
    uint16_t file = in.ReadUB2();
    physical[0] = in.ReadUB1();
    StoreBE<uint32_t>(&physical[1], object);
    StoreBE<uint16_t>(&physical[5], file);
    StoreBE<uint32_t>(&physical[7], in.ReadUB4());
    StoreBE<uint16_t>(&physical[11], in.ReadUB2());
}

void TNetSvcCtx::ReadRowidValue(TNetRowid& rowid) {
    TBytes value = GetConnection().ReadUB4LenBytes();
    if (value.size() == rowid.Physical.size() && value[0] == 1) {
        std::copy(value.begin(), value.end(), rowid.Physical.begin());
        rowid.Physical[0] = 0;
    } else if (!value.empty() && value[0] == 2) {
        rowid.Logical.assign(value.begin() + 1, value.end());
    }
}

// Numbers of a batch error list. Behind a byte 0xFE each is announced by a non-zero byte,
// and a zero byte ends them; otherwise there is just one.
static std::vector<uint16_t> ReadBatchNumbers(TTNSConnection& in, uint32_t count) {
    std::vector<uint16_t> numbers;
    if (count == 0) return numbers;
    if (in.PeekUB1() != 0xFE) return {in.ReadUB2()};
    in.ReadUB1();
    while (in.ReadUB1() != 0) {
        uint16_t number = in.ReadUB2();
        if (numbers.size() < count) numbers.push_back(number);
    }
    return numbers;
}

// The text of an error is a byte string. Some servers put its length in front, as in other
// texts: a count byte of 1 to 4, which no error text is short enough to begin with.
static std::string ReadErrorText(TTNSConnection& in) {
    constexpr uint8_t longestCount = 4;
    return in.PeekUB1() <= longestCount ? in.ReadUB4LenString() : in.ReadCLRString();
}

int32_t TNetSvcCtx::ReadErrorBlock(TNetErrorHandle* error, int32_t& code, TNetStmtResult* result) {
    TTNSConnection& in = GetConnection();
    TNetStmtResult block;
    block.RowCount = in.ReadUB4();
    code = in.ReadUB2();
    in.ReadUB2();
    in.ReadUB2();
    const int32_t cursorId = in.ReadUB2();
    block.ParseErrorOffset = in.ReadSB2();
    block.SqlCommand = in.ReadUB1();
    in.ReadUB1();
    in.ReadUB2();
    in.ReadUB2();
    in.ReadUB1();
    uint8_t warnings = in.ReadUB1();
    ReadRowid(block.LastRowid.Physical);
    in.ReadUB4();
    in.ReadUB1();
    in.ReadUB1();
    in.ReadUB2();
    in.ReadUB4();

    if (error) error->BatchErrors.clear();
    if (agreed_.TTCLevel >= 6) {
        ReadRowidValue(block.LastRowid);
        std::vector<uint16_t> codes = ReadBatchNumbers(in, in.ReadUB2());
        std::vector<uint16_t> offsets = ReadBatchNumbers(in, in.ReadUB4());
        uint32_t messages = in.ReadUB2();
        if (messages > 0) in.ReadUB1();
        for (uint32_t i = 0; i < messages; i++) {
            TNetErrorInfo info;
            info.RowOffset = i < offsets.size() ? offsets[i] : 0;
            info.ErrorCode = i < codes.size() ? codes[i] : 0;
            info.Message = in.ReadUB4LenString();
            in.ReadUB1();
            in.ReadUB1();
            if (error) error->BatchErrors.push_back(std::move(info));
        }
    }
    std::string text = code != 0 ? ReadErrorText(in) : "";
    in.EndReply();

    if (result) {
        block.Cursor = result->Cursor.Id ? std::move(result->Cursor) : ServerCursor(cursorId);
        *result = std::move(block);
    }
    int32_t status = code != 0 ? oci::Error : oci::Success;
    int32_t reported = code;
    if (code == 0 && (warnings & WarningCompilation) == WarningCompilation) {
        status = oci::SuccessWithInfo;
        reported = ErrorCompilation;
        text = "ORA-24344: success with compilation error\n";
    }
    if (error) error->Store(reported, std::move(text));
    return status;
}

int32_t TNetSvcCtx::ReadReturnStatus(TNetErrorHandle* error) {
    TTNSConnection& in = GetConnection();
    int32_t code = in.ReadUB2();
    in.ReadUB2();
    in.ReadUB2();
    std::string text = code != 0 ? ReadErrorText(in) : "";
    in.ReadRest();
    in.EndReply();
    if (error) error->Store(code, std::move(text));
    return code != 0 ? oci::SuccessWithInfo : oci::Success;
}

// 0x0A200500: 10.2.0.5.0
void TNetSvcCtx::SetServerVersion(uint32_t v) {
    agreed_.ServerVersionNumber =
        int32_t((v >> 24) * 1000 + (v >> 20 & 15) * 100 + (v >> 12 & 15) * 10 + (v >> 8 & 15));
}

void TNetSvcCtx::AskVersion() {
    constexpr uint32_t bannerSize = 256;
    TTNSConnection& out = GetConnection();
    WriteFunctionHeader(FnVersion);
    out.WritePtr();
    out.WriteUB4(bannerSize);
    out.WritePtr();
    out.WritePtr();
    if (agreed_.TTCLevel >= 25) out.WriteUB1(0);

    TTNSConnection& in = out;
    if (in.ReadUB1() != MsgReturnParameters) throw EProtocolError();
    versionBanner_ = in.ReadUB4LenString();
    SetServerVersion(in.ReadUB4());
    in.ReadUB1();
    in.EndReply();
}

int32_t TNetSvcCtx::GetServerVersionText(TNetErrorHandle* error, void* buffer, uint32_t size) {
    return Guard(error, nullptr, [&] {
        if (agreed_.TTCLevel >= 5 && versionBanner_.empty()) AskVersion();
        StrToOCIBuffer(agreed_.TTCLevel < 5 ? "Oracle7" : versionBanner_, buffer, size, Env() && Env()->UTF16Mode);
        return int32_t(oci::Success);
    });
}

// ---------------------------------------------------------------- errors

int32_t TNetSvcCtx::StoreException(TNetErrorHandle* error, TNetStmtResult* result) noexcept {
    try {
        int32_t code = -1;
        std::string text;
        bool lost = false;  // the position in the stream
        try {
            throw;
        } catch (const ENetBreak&) {
            int32_t serverCode = 0;
            int32_t status = ReadErrorBlock(error, serverCode, result);
            return status == oci::Error && serverCode == oci::ErrorNoDataFound ? oci::NoData : oci::Error;
        } catch (const EDBError& e) {
            lost = dynamic_cast<const EProtocolError*>(&e) || e.Code() == ErrorEndOfFile;
            code = e.CodeForCaller();
            text = e.what();
        } catch (const SocketException& e) {
            lost = true;
            switch (e.ErrorCode()) {
                case 0: text = Format("NET: Network error (%s)", e.what()); break;
                case ECONNREFUSED: text = "NET: Service unavailable"; break;
                case ETIMEDOUT: text = "NET: Connection timed out"; break;
                case ECONNRESET:
                case EPIPE:
                    code = ErrorEndOfFile;
                    text = "ORA-03113: end-of-file on communication channel\n";
                    break;
                default: text = Format("NET: Network error (%d)", e.ErrorCode());
            }
            if (connection_.HasConnection()) text += "\r<Host = " + GetConnection().AddressText() + "> ";
        } catch (const ENetError& e) {
            lost = true;
            text = Format("NET: %s", e.what());
            if (e.Code() == 0) {
                code = 12571;
                text = "ORA-12571: TNS:packet writer failure\n";
            }
        } catch (const std::exception& e) { text = Format("NET: %s", e.what()); }
        if (error) error->Store(code, std::move(text));
        if (lost && connection_.HasConnection()) GetConnection().Abort();
        AbandonRequest();
    } catch (...) {
        // The error block of a break was damaged, or memory ran out.
        if (connection_.HasConnection()) GetConnection().Abort();
        if (error) error->Store(ErrorEndOfFile, "ORA-03113");  // short: needs no memory
    }
    return oci::Error;
}

// ---------------------------------------------------------------- work that waits for the next call

void TNetSvcCtx::SendPiggybacks() { cleanup_->Write(GetConnection(), agreed_.TTCLevel); }

void TNetSvcCtx::AbandonRequest() {
    if (!connection_.HasConnection()) return;
    TTNSConnection& connection = GetConnection();
    if (!connection.DiscardRequest()) return connection.Abort();
    cleanup_->TakeBack(connection.RequestNumber());
}

}  // namespace lumaris
