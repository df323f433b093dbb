#include "oranet/NetTransport.h"

#include <cerrno>

#include "base/Text.h"
#include "oranet/NetErrors.h"
#include "transport/TcpVio.h"

namespace lumaris {

namespace {

std::unique_ptr<TNetTransport> MakeTcpTransport(const TNetTransportOptions& options) {
    TProxyOptions proxy = options.ProxyOptions ? *options.ProxyOptions : TProxyOptions();
    auto makeVio = [proxy](TIPVersion ipVersion, const std::string& host, int port) {
        return std::make_unique<TQVVioTcp>(proxy, "", host, port, ipVersion);
    };
    return std::make_unique<TNetVioTransport>(makeVio, !proxy.Hostname.empty());
}

}  // namespace

void TNetVioTransport::Connect(TIPVersion ipVersion, const std::string& host, int port, int timeout) {
    Close();
    process_ = {};
    Hold(makeVio_(ipVersion, host, port));
    vio_->SetConnectionTimeout(timeout);
    vio_->SetSendTimeout(0);
    vio_->SetReceiveTimeout(0);
    try {
        CheckWanted();
        vio_->Connect();
        CheckWanted();
    } catch (const SocketException& error) {
        Close();
        if (!detour_) throw;
        throw EError(error.what());
    } catch (...) {
        Close();
        throw;
    }
}

void TNetVioTransport::Hold(std::unique_ptr<TQVVio> vio) {
    std::lock_guard guard(lock_);
    vio_.swap(vio);
}

void TNetVioTransport::CheckWanted() const {
    if (interrupted_) throw SocketException("Socket was aborted");
}

// Only the descriptor is given back. All else may wait for threads that are not in this process.
void TNetVioTransport::LeaveToParent() noexcept {
    if (TQVVioTcp* tcp = vio_->GetTcp()) tcp->LeaveToParent();
    (void)vio_.release();
}

size_t TNetVioTransport::Read(std::span<uint8_t> buffer) {
    if (!IsOpen() || interrupted_) return 0;
    size_t count = 0;
    try {
        count = vio_->ReadNoWait(buffer);
    } catch (const SocketException&) {
        if (!interrupted_) throw;
    }
    if (count > 0 || interrupted_) return count;
    int code = vio_->GetLastError();
    if (code == EAGAIN) throw SocketException("Connection timed out", ETIMEDOUT);
    RaiseReason();
    return 0;
}

size_t TNetVioTransport::Write(TByteView bytes) {
    if (!IsOpen()) return 0;
    size_t count = 0;
    try {
        count = vio_->Write(bytes);
    } catch (const SocketException&) {
        if (!interrupted_) throw;
    }
    if (count < bytes.size() && !interrupted_) RaiseReason();
    return count;
}

// What the system reports means no more than that the stream has ended.
void TNetVioTransport::RaiseReason() const {
    if (vio_->GetLastError() == 0 && !vio_->GetLastErrorMessage().empty()) vio_->RaiseLastError();
}

TNetTransportMakers& NetTransportMakers() {
    static TNetTransportMakers makers;
    return makers;
}

std::unique_ptr<TNetTransport> CreateNetTransport(std::string& protocol, const std::string& certDN,
                                                  const TNetTransportOptions& options) {
    const TNetTransportMakers& makers = NetTransportMakers();
    const std::string named = AsciiUpper(protocol);
    const bool isSecure = named == "TCPS" || named == "SSL" || (options.SSLOptions && options.SSLOptions->Enabled);
    std::string kind = named;
    if (options.SSHOptions && options.SSHOptions->Enabled) kind = "SSH";
    else if (options.HttpOptions && options.HttpOptions->Enabled) kind = "HTTP";

    protocol = isSecure ? "TCPS" : "TCP";
    if (!isSecure && (kind.empty() || kind == "TCP")) return MakeTcpTransport(options);
    // The address may name the tunnel, and the options TLS.
    if (isSecure && kind == "SSH" && options.SSHOptions) options.SSHOptions->Enabled = true;
    if (isSecure && kind.starts_with("HTTP") && options.HttpOptions) options.HttpOptions->Enabled = true;
    TNetTransportMaker maker = isSecure          ? makers.TCPS
                               : kind == "SSH"   ? makers.SSH
                               : kind == "HTTP"  ? makers.HTTP
                               : kind == "HTTPS" ? makers.HTTPS
                                                 : nullptr;
    if (!maker) throw EDBError(12538, "ORA-12538: TNS:no such protocol adapter\n");
    return maker(options, certDN);
}

}  // namespace lumaris
