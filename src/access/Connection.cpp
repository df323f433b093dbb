#include "access/Connection.h"

#include "access/Command.h"
#include "access/Messages.h"
#include "access/RecordSet.h"

namespace lumaris {

TQVConnection::TQVConnection(std::unique_ptr<TQVTransaction> transaction) : transaction_(std::move(transaction)) {
    transaction_->AddConnection(this);
}

TQVConnection::~TQVConnection() = default;

void TQVConnection::ForgetUser() {
    Owner = nullptr;
    OnError = nullptr;
    OnReconnectSuccess = OnReconnectError = nullptr;
    ConvertLineBreaks = NumbersAsBCD = NumbersAsFMTBCD = false;
    SortType = 0;
    MapRules.Clear();
    transaction_->ResetOptions();
}

void TQVConnection::Shutdown() noexcept {
    ForgetUser();
    try {
        Disconnect();
    } catch (...) {}
    internalRecordSet_.reset();
    internalCommand_.reset();
}

void TQVConnection::Connect(const std::string&) {
    ConnectionTime = std::chrono::steady_clock::now();
    IsValid = true;
    connects_.Renew();
}

void TQVConnection::Assign(const TQVConnection& source) {
    Server = source.Server;
    Username = source.Username;
    Password = source.Password;
    NumbersAsBCD = source.NumbersAsBCD;
    NumbersAsFMTBCD = source.NumbersAsFMTBCD;
    Option47 = source.Option47;
    TimeKind = source.TimeKind;
    OnError = source.OnError;
    IOHandler = source.IOHandler;
    HttpOptions = source.HttpOptions;
    ProxyOptions = source.ProxyOptions;
    SSLOptions = source.SSLOptions;
    SSHOptions = source.SSHOptions;
}

TRef<TSharedObject> TQVConnection::CreateObject(uint16_t) { throw EError(kNotSupported); }

// Internal commands and record sets

TQVConnection::TInternalCommand TQVConnection::AcquireInternalCommand() {
    std::unique_ptr<TQVCommand> command;
    {
        std::lock_guard lock(internalLock_);
        command = std::move(internalCommand_);
    }
    if (!command) {
        command = CreateCommand();
        command->SetConnection(this);
        InitInternalCommand(*command);
    }
    command->Owner = Owner;
    return {command.release(), {this}};
}

void TQVConnection::TReturnCommand::operator()(TQVCommand* command) const {
    std::unique_ptr<TQVCommand> owner(command);
    std::lock_guard lock(Connection->internalLock_);
    if (!Connection->internalCommand_) Connection->internalCommand_ = std::move(owner);
}

void TQVConnection::ExecuteInternalSQL(const std::string& sql) {
    TInternalCommand command = AcquireInternalCommand();
    command->SetSQL(sql);
    command->Execute();
}

TQVConnection::TInternalRecordSet TQVConnection::AcquireInternalRecordSet() {
    std::unique_ptr<TQVRecordSet> recordSet;
    {
        std::lock_guard lock(internalLock_);
        recordSet = std::move(internalRecordSet_);
    }
    if (!recordSet) {
        recordSet = CreateRecordSet();
        recordSet->SetConnection(this);
        recordSet->SetProp(TQVRecordSet::PropInlineStrings, false);
        recordSet->SetProp(TQVRecordSet::PropLongStringsAsString, true);
        recordSet->SetProp(TQVRecordSet::PropFetchAll, true);
    }
    return {recordSet.release(), {this}};
}

void TQVConnection::TReturnRecordSet::operator()(TQVRecordSet* recordSet) const {
    std::unique_ptr<TQVRecordSet> owner(recordSet);
    try {
        recordSet->Close();
    } catch (...) {
        return;  // a record set that doesn't close is of no more use
    }
    std::lock_guard lock(Connection->internalLock_);
    if (!Connection->internalRecordSet_) Connection->internalRecordSet_ = std::move(owner);
}

TQVConnection::TInternalRecordSet TQVConnection::OpenInternalRecordSet(const std::string& sql) {
    TInternalRecordSet recordSet = AcquireInternalRecordSet();
    recordSet->SetSQL(sql);
    recordSet->Open();
    return recordSet->GetRecordCount() ? std::move(recordSet) : nullptr;
}

// Transactions that must end

void TQVConnection::RollbackOrDrop() {
    const TEpoch::TMark before = connects_.Mark();
    try {
        transaction_->Rollback();
    } catch (...) {
        if (before.IsCurrent()) Drop();  // else a hook has connected again
        throw;
    }
}

void TQVConnection::CommitOrRollback(const std::function<void()>& rest) {
    try {
        if (rest) rest();
        transaction_->Commit();
    } catch (...) {
        const std::exception_ptr error = std::current_exception();
        try {
            RollbackOrDrop();
        } catch (...) {}
        std::rethrow_exception(error);
    }
}

// Errors and reconnecting

void TQVConnection::DoError(const EError& error, bool& fail) {
    if (inProcessError_.exchange(true)) return;  // an error of the hook's own, or of reconnecting
    struct TGuard {
        std::atomic<bool>& Flag;
        ~TGuard() { Flag = false; }
    } guard{inProcessError_};

    for (int attempt = 0;; ++attempt) {
        // From the second pass on the hook has to say when to stop.
        TErrorEvent event{error, attempt, fail, attempt > 0};
        const TEpoch::TMark before = connects_.Mark();
        Call(OnError, event);
        fail = event.Fail;
        const bool hasConnected = Connected && !before.IsCurrent();
        if (!event.Reconnect) {
            if (attempt == 0 || hasConnected) return;
            try {
                Call(OnReconnectError);
            } catch (...) {
                // The error that led here tells more.
            }
            return;
        }
        if (attempt == 0 && !hasConnected) Drop();
        if (!TryReconnect()) continue;
        if (event.Reexecute && Connected) throw EFailOver(event.ConnLostCause);
        return;
    }
}

void TQVConnection::Drop() noexcept {
    try {
        LimitWaiting(TDeadline::After(0));
        Disconnect();
    } catch (...) {}
}

bool TQVConnection::TryReconnect() noexcept {
    try {
        Connect();
        Call(OnReconnectSuccess);
        return true;
    } catch (...) { return false; }
}

// Properties

// One place for the options that are plain members: calls `use` with the member that
// the code stands for, and returns false for any other code.
template <class TSelf, class TUse>
static bool VisitOption(TSelf& self, int code, TUse use) {
    using enum TQVConnection::TProp;
    switch (code) {
        case PropUsername: use(self.Username); break;
        case PropPassword: use(self.Password); break;
        case PropServer: use(self.Server); break;
        case PropAutoCommit: use(self.AutoCommit); break;
        case PropOption22: use(self.Option22); break;
        case PropOption47: use(self.Option47); break;
        case PropHttpEnabled: use(self.HttpOptions.Enabled); break;
        case PropHttpUrl: use(self.HttpOptions.Url); break;
        case PropHttpUsername: use(self.HttpOptions.Username); break;
        case PropHttpPassword: use(self.HttpOptions.Password); break;
        case PropHttpToken: use(self.HttpOptions.Token); break;
        case PropHttpAuthenticationType: use(self.HttpOptions.AuthenticationType); break;
        case PropHttpTrustServerCertificate: use(self.HttpOptions.TrustServerCertificate); break;
        case PropProxyHostname: use(self.ProxyOptions.Hostname); break;
        case PropProxyPort: use(self.ProxyOptions.Port); break;
        case PropProxyUsername: use(self.ProxyOptions.Username); break;
        case PropProxyPassword: use(self.ProxyOptions.Password); break;
        case PropProxySocksVersion: use(self.ProxyOptions.SocksVersion); break;
        case PropProxyResolveDNS: use(self.ProxyOptions.ResolveDNS); break;
        case PropProxyUseSystemSettings: use(self.ProxyOptions.UseSystemSettings); break;
        case PropSSLEnabled: use(self.SSLOptions.Enabled); break;
        case PropSSLCA: use(self.SSLOptions.CA); break;
        case PropSSLCert: use(self.SSLOptions.Cert); break;
        case PropSSLKey: use(self.SSLOptions.Key); break;
        case PropSSLCipher: use(self.SSLOptions.Cipher); break;
        case PropSSLIgnoreServerCertificateValidity: use(self.SSLOptions.IgnoreServerCertificateValidity); break;
        case PropSSLIgnoreServerCertificateConstraints: use(self.SSLOptions.IgnoreServerCertificateConstraints); break;
        case PropSSLTrustServerCertificate: use(self.SSLOptions.TrustServerCertificate); break;
        case PropSSLIgnoreServerCertificateInsecurity: use(self.SSLOptions.IgnoreServerCertificateInsecurity); break;
        case PropSSLKeyPassword: use(self.SSLOptions.KeyPassword); break;
        case PropSSHEnabled: use(self.SSHOptions.Enabled); break;
        case PropSSHHostname: use(self.SSHOptions.Hostname); break;
        case PropSSHPort: use(self.SSHOptions.Port); break;
        case PropSSHUsername: use(self.SSHOptions.Username); break;
        case PropSSHPassword: use(self.SSHOptions.Password); break;
        case PropSSHClientKey: use(self.SSHOptions.ClientKey); break;
        case PropSSHServerKey: use(self.SSHOptions.ServerKey); break;
        case PropSSHPath: use(self.SSHOptions.Path); break;
        case PropSSHClientKeyPassword: use(self.SSHOptions.ClientKeyPassword); break;
        case PropTimeKind: use(self.TimeKind); break;
        default: return false;
    }
    return true;
}

void TQVConnection::SetProp(int code, const TVariant& value) {
    bool found = VisitOption(*this, code, [&]<class T>(T& option) {
        if constexpr (std::is_same_v<T, std::string>) option = value.AsText();
        else if constexpr (std::is_same_v<T, bool>) option = value.AsBool();
        else option = T(value.AsInt32());
    });
    if (found) return;
    switch (code) {
        case PropConnectionTimeout:
        case PropOption19:
        case PropOption24:
        case PropOption25: break;
        case PropConvertLineBreaks: ConvertLineBreaks = value.AsBool(); break;
        case PropNumbersAsBCD: NumbersAsBCD = value.AsBool(); break;
        case PropNumbersAsFMTBCD: NumbersAsFMTBCD = value.AsBool(); break;
        case PropSortType: SortType = uint8_t(value.AsInt32()); break;
        default: RaiseInvalidProp("TQVConnection.SetProp", code);
    }
}

TVariant TQVConnection::GetProp(int code) {
    if (code == PropConnectionTimeout || code == PropMaxStringSize || code == PropOption35) return int32_t(0);
    TVariant value;
    bool found = VisitOption(*this, code, [&]<class T>(const T& option) {
        if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, bool>) value = option;
        else value = int32_t(option);
    });
    if (!found) RaiseInvalidProp("TQVConnection.GetProp", code);
    return value;
}

}  // namespace lumaris
