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
constexpr size_t MaxSessionId = 32, MaxSecret = 48;

TBytes ComputeMac(TByteView key, TByteView ticket) {
    return THMAC(MakeHash<THash_SHA2_256>, key).ComputeHash(ticket.first(MacStart));
}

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
TTicketKeys::TKey TTicketKeys::Current(int64_t now) {
    std::lock_guard guard(lock_);
    if (current_.Secret.empty() || now < current_.CreationTime || now > current_.CreationTime + KeyLifetime) {
        previous_ = std::move(current_);
        current_.Secret.resize(16);
        RandomBytes(current_.Secret);
        RandomBytes(current_.Name);
        current_.CreationTime = now;
    }
    return current_;
}

const THxNewSessionTicket& TTicketKeys::Seal(THxSSLSessionInfo& session, uint32_t lifetime, int64_t now) {
    TKey key = Current(now);
    THxNewSessionTicket result;
    result.CreationTime = now;
    result.Lifetime = lifetime;
    result.AgeAdd = Load<uint32_t>(RandomBytes(4).data());
    result.Nonce.resize(8);
    result.Nonce.back() = session.TicketCount++;
    TBytes& ticket = result.Ticket = RandomBytes(TicketSize);

    std::ranges::copy(key.Name, ticket.begin());
    Store<uint32_t>(&ticket[32], uint32_t(now));
    Store<uint32_t>(&ticket[36], result.AgeAdd);
    std::ranges::copy(result.Nonce, ticket.begin() + 40);
    ticket[48] = uint8_t(session.Protocol);
    StoreBE<uint16_t>(&ticket[49], CipherSuites::Get(session.CipherAlgorithm).Code);
    std::fill(ticket.begin() + 51, ticket.begin() + 134, 0);
    ticket[52] = uint8_t(std::min(session.SessionId.size(), MaxSessionId));
    std::copy_n(session.SessionId.begin(), ticket[52], ticket.begin() + 53);
    ticket[85] = uint8_t(std::min(session.MasterSecret.size(), MaxSecret));
    std::copy_n(session.MasterSecret.begin(), ticket[85], ticket.begin() + 86);
    ticket[134] = session.ExtendedMasterSecret;

    Crypt(key.Secret, TByteView(ticket).subspan(16, 16), std::span(ticket).subspan(SealedStart, MacStart - SealedStart),
          &TSymmetricAlgorithm::Encrypt);
    std::ranges::copy(ComputeMac(key.Secret, ticket), ticket.begin() + MacStart);
    session.AddTicket(std::move(result));
    return session.Tickets.back();
}

std::optional<THxSSLSessionInfo> TTicketKeys::Open(TByteView ticket, uint32_t lifetime, int64_t now) {
    if (ticket.size() != TicketSize) return std::nullopt;
    TSecretBytes secret;
    {
        std::lock_guard guard(lock_);
        for (const TKey* key : {&current_, &previous_})
            if (std::ranges::equal(key->Name, ticket.first(16))) secret = key->Secret;
    }
    if (secret.empty() || !SafeEqual(ComputeMac(secret, ticket), ticket.subspan(MacStart))) return std::nullopt;

    TSecretBytes text(ticket.begin(), ticket.begin() + MacStart);
    Crypt(secret, ticket.subspan(16, 16), std::span(text).subspan(SealedStart), &TSymmetricAlgorithm::Decrypt);
    THxSSLSessionInfo session;
    const TCipherDefinition* suite = CipherSuites::FindByCode(LoadBE<uint16_t>(&text[49]));
    int64_t created = Load<uint32_t>(&text[32]);
    if (text[48] > uint8_t(spTls13) || !suite || text[85] == 0 || text[85] > MaxSecret) return std::nullopt;
    if (now < created || now > created + lifetime) return std::nullopt;
    session.Protocol = THxSSLProtocol(text[48]);
    session.CipherAlgorithm = suite->Algorithm;
    if (text[52] <= MaxSessionId) session.SessionId.assign(&text[53], &text[53] + text[52]);
    session.MasterSecret.assign(&text[86], &text[86] + text[85]);
    session.ExtendedMasterSecret = text[134];
    session.Tickets.push_back({.CreationTime = created,
                               .Lifetime = lifetime,
                               .AgeAdd = Load<uint32_t>(&text[36]),
                               .Nonce = {&text[40], &text[48]},
                               .Ticket = {ticket.begin(), ticket.end()}});
    return session;
}

}  // namespace lumaris
