/*
 * Seals a server's session into a 192-byte ticket for the client to keep, and turns such a ticket
 * back into a session. SealTicket lays the fields out, encrypts them and puts a MAC over the
 * result; OpenTicket goes the opposite way through Unseal and then judges the ticket's age.
 * Callbacks in the options can replace the whole format or just the keys; otherwise the keys come
 * from one TTicketKeys shared by the process and guarded by its lock.
 */
#include "tls/Tickets.h"

#include <algorithm>

#include "crypto/Aes.h"
#include "crypto/Hash.h"
#include "crypto/Hmac.h"
#include "crypto/Random.h"

namespace lumaris {

namespace {

constexpr int64_t KeyLifetime = 24 * 60 * 60;
constexpr size_t TicketSize = 192, SealedStart = 32, MacStart = 160;
constexpr size_t MaxSessionId = 32, MaxSecret = 48, NameSize = 16;

TBytes ComputeMac(TByteView key, TByteView ticket) {
    return THMAC(MakeHash<THash_SHA2_256>, key).ComputeHash(ticket.first(MacStart));
}

// Works in place and adds no padding, so the data must fill whole AES blocks: 160 - 32 = 128 bytes
// are 8 blocks. The member pointer picks the direction.
void Crypt(TByteView key, TByteView iv, std::span<uint8_t> data,
           void (TSymmetricAlgorithm::*transform)(std::span<uint8_t>)) {
    TCipher_Rijndael cipher;
    cipher.SetMode(TCipherMode::cmCBC);
    cipher.SetKey(key);
    cipher.SetIV(iv);
    (cipher.*transform)(data);
}

}  // namespace

TTicketKeys& TTicketKeys::Instance() {
    static TTicketKeys keys;
    return keys;
}

// A new one each day; the one before still opens.
TTicketKey TTicketKeys::Current(int64_t now) {
    std::lock_guard guard(lock_);
    // Rotation happens only when somebody asks for a key: at the first call, when the clock has
    // gone back, or after a day. A second rotation drops the older key, and with it the tickets it
    // sealed, whatever lifetime they were given.
    if (current_.Secret.empty() || now < creationTime_ || now > creationTime_ + KeyLifetime) {
        previous_ = std::move(current_);
        current_ = {RandomBytes(NameSize), TSecretBytes(16)};
        RandomBytes(current_.Secret);
        creationTime_ = now;
    }
    return current_;
}

TSecretBytes TTicketKeys::Find(TByteView name) {
    std::lock_guard guard(lock_);
    // The comparison includes the length, so a key not yet made, whose name is empty, can't match
    // a 16-byte name.
    for (const TTicketKey* key : {&current_, &previous_})
        if (std::ranges::equal(key->Name, name)) return key->Secret;
    return {};
}

uint32_t TicketLifetime(const THxServerOptions& options) {
    constexpr int week = 7 * 24 * 60 * 60;
    // A negative setting becomes 0 and anything above 604800 becomes a week. With 0 a ticket opens
    // only within the second of its creation.
    return uint32_t(std::clamp(options.TicketLifetime, 0, week));
}

const THxNewSessionTicket& SealTicket(const THxServerOptions& options, THxSSLSessionInfo& session, int64_t now) {
    THxNewSessionTicket result;
    result.CreationTime = now;
    result.Lifetime = TicketLifetime(options);
    result.AgeAdd = Load<uint32_t>(RandomBytes(4).data());
    result.Nonce.resize(8);
    // The number goes into the last byte. The nonce feeds DerivePreSharedKey, so tickets with
    // different nonces yield different keys from the same secret.
    result.Nonce.back() = session.TicketCount++;
    if (options.OnCreateNewSessionTicket) {
        options.OnCreateNewSessionTicket(session, result);
        session.AddTicket(std::move(result));
        return session.Tickets.back();
    }
    TTicketKey key = options.OnGetTicketKeys ? options.OnGetTicketKeys() : TTicketKeys::Instance().Current(now);
    // A longer name would run into the initial value at byte 16.
    if (key.Name.size() != NameSize) throw EHxError(heInternalError);
    // Random bytes fill the whole ticket first; what nothing overwrites later serves as the
    // initial value (16 to 31) and the filler (136 to 159).
    TBytes& ticket = result.Ticket = RandomBytes(TicketSize);

    std::ranges::copy(key.Name, ticket.begin());
    Store<uint32_t>(&ticket[32], uint32_t(now));
    Store<uint32_t>(&ticket[36], result.AgeAdd);
    std::ranges::copy(result.Nonce, ticket.begin() + 40);
    ticket[48] = uint8_t(session.Protocol);
    StoreBE<uint16_t>(&ticket[49], CipherSuites::Get(session.CipherAlgorithm).Code);
    // Clears the random bytes so that a short session id or secret is followed by zeros. The two
    // copies end at 53 + 32 = 85 and 86 + 48 = 134 at the latest.
    std::fill(ticket.begin() + 51, ticket.begin() + 134, 0);
    ticket[52] = uint8_t(std::min(session.SessionId.size(), MaxSessionId));
    std::copy_n(session.SessionId.begin(), ticket[52], ticket.begin() + 53);
    ticket[85] = uint8_t(std::min(session.MasterSecret.size(), MaxSecret));
    std::copy_n(session.MasterSecret.begin(), ticket[85], ticket.begin() + 86);
    ticket[134] = session.ExtendedMasterSecret;
    ticket[135] = session.Verified;

    Crypt(key.Secret, TByteView(ticket).subspan(16, 16), std::span(ticket).subspan(SealedStart, MacStart - SealedStart),
          &TSymmetricAlgorithm::Encrypt);
    // The MAC covers the encrypted bytes, so it has to come after Crypt; Unseal can then check it
    // before it decrypts.
    std::ranges::copy(ComputeMac(key.Secret, ticket), ticket.begin() + MacStart);
    session.AddTicket(std::move(result));
    return session.Tickets.back();
}

namespace {

bool Unseal(const THxServerOptions& options, THxSSLSessionInfo& session) {
    THxNewSessionTicket& details = session.Tickets[0];
    TByteView ticket = details.Ticket;
    // The exact size is checked before anything else, because the fixed offsets below rely on it.
    if (ticket.size() != TicketSize) return false;
    TByteView name = ticket.first(NameSize);
    TSecretBytes secret = options.OnFindTicketKey ? options.OnFindTicketKey(name) : TTicketKeys::Instance().Find(name);
    if (secret.empty() || !SafeEqual(ComputeMac(secret, ticket), ticket.subspan(MacStart))) return false;

    // The copy starts at byte 0, not at the encrypted part, so that the offsets below are those of
    // the layout.
    TSecretBytes text(ticket.begin(), ticket.begin() + MacStart);
    Crypt(secret, ticket.subspan(16, 16), std::span(text).subspan(SealedStart), &TSymmetricAlgorithm::Decrypt);
    const TCipherDefinition* suite = CipherSuites::FindByCode(LoadBE<uint16_t>(&text[49]));
    if (text[48] > uint8_t(spTls13) || !suite || text[85] > MaxSecret) return false;
    session.Protocol = THxSSLProtocol(text[48]);
    session.CipherAlgorithm = suite->Algorithm;
    if (text[52] <= MaxSessionId) session.SessionId.assign(&text[53], &text[53] + text[52]);
    session.MasterSecret.assign(&text[86], &text[86] + text[85]);
    session.ExtendedMasterSecret = text[134];
    session.Verified = text[135];
    details.CreationTime = Load<uint32_t>(&text[32]);
    details.AgeAdd = Load<uint32_t>(&text[36]);
    details.Nonce.assign(&text[40], &text[48]);
    return true;
}

}  // namespace

std::optional<THxSSLSessionInfo> OpenTicket(const THxServerOptions& options, TByteView ticket, int64_t now) {
    uint32_t lifetime = TicketLifetime(options);
    THxSSLSessionInfo session;
    // The lifetime isn't in the ticket: the present setting decides, even for tickets sealed under
    // another one.
    session.Tickets = {{.Lifetime = lifetime, .Nonce = {}, .Ticket = {ticket.begin(), ticket.end()}}};
    bool isKnown = options.OnDecodeTicket ? options.OnDecodeTicket(session) : Unseal(options, session);
    // A callback may have changed the session, so this must hold before Tickets[0] is read.
    if (!isKnown || session.Tickets.size() != 1 || session.MasterSecret.empty() || session.CipherAlgorithm == caNone)
        return std::nullopt;
    int64_t created = session.Tickets[0].CreationTime;
    // Both ends count as valid: created at 1000 with a lifetime of 300, a ticket opens from 1000
    // to 1300. One from the future is refused.
    if (now < created || now > created + lifetime) return std::nullopt;
    return session;
}

}  // namespace lumaris
