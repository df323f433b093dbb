// What a hello says besides its fixed part: a list of extensions, each with a code, the length
// of its body and the body.
#pragma once

#include <bitset>
#include <string>
#include <vector>

#include "pki/Name.h"
#include "tls/Messages.h"

namespace lumaris {

// In the order in which a client writes them. A padding and the pre-shared keys come last.
enum class TTLSExtensionType : uint8_t {
    etGrease,  // a code that means nothing: keeps servers used to new ones
    etRenegotiationIndication,
    etSignatureAlgorithms,
    etServerName,
    etEllipticCurvePointFormats,
    etSupportedGroups,
    etExtendedMasterSecret,
    etSessionTicket,
    etKeyShare,
    etSupportedVersions,
    etCookie,
    etPskKeyExchangeModes,
    etApplicationLayerProtocolNegotiation,
    etMaxFragmentLength,
    etRecordSizeLimit,
    etCertificateStatusRequest,
    etSignedCertificateTimestamp,
    etSignatureAlgorithmsCert,
    etPostHandshakeAuth,
    etTLSChannelId,
    etCertificateAuthorities,
    etEarlyData,
    etClientHelloPadding,
    etPreSharedKey,
    Count
};
using enum TTLSExtensionType;

class TTLSExtensionTypes {
public:
    TTLSExtensionTypes(std::initializer_list<TTLSExtensionType> types = {}) {
        for (TTLSExtensionType type : types) Add(type);
    }
    void Add(TTLSExtensionType type) { bits_.set(size_t(type)); }
    void Remove(TTLSExtensionType type) { bits_.reset(size_t(type)); }
    bool Has(TTLSExtensionType type) const { return bits_.test(size_t(type)); }

private:
    std::bitset<size_t(TTLSExtensionType::Count)> bits_;
};

struct TTLSHelloExtensions {
    struct TKeyShareEntry {
        THxKExNamedGroupType Group;
        TBytes Key;  // empty in a request for another hello
    };
    struct TPskIdentity {
        TBytes Ticket;
        uint32_t ObfuscatedAge;
        TBytes Binder;
    };

    TTLSExtensionTypes Types;  // those that are there; only their members count

    uint16_t Grease = 0;
    uint16_t GroupGrease = 0, KeyShareGrease = 0;  // stand first in their lists, unless they are 0
    TBytes RenegotiatedConnection;
    std::vector<THxSSLSignatureScheme> SignatureSchemes, CertificateSignatureSchemes;
    std::vector<std::string> ServerNames;
    std::vector<THxKExNamedGroupType> SupportedGroups;
    TBytes SessionTicket;
    std::vector<TKeyShareEntry> KeyShares;
    THxSSLProtocols SupportedVersions{};
    TBytes Cookie;
    bool PskWithoutExchange = false, PskWithExchange = false;
    std::vector<std::string> ApplicationProtocols;
    uint8_t MaxFragmentLength = 1;  // 1 to 4: 512 to 4096 bytes
    uint16_t RecordSizeLimit = 16384;
    std::vector<THxDistinguishedName> CertificateAuthorities;
    uint32_t MaxEarlyDataSize = 0;
    size_t PaddingLength = 0;
    std::vector<TPskIdentity> PskIdentities;
    uint16_t SelectedIdentity = 0;

    bool Has(TTLSExtensionType type) const { return Types.Has(type); }

    // Appends the list, or nothing when it is empty, to a message that begins with its header.
    // A client's hello is padded to 512 bytes unless it has pre-shared keys: some servers
    // choke on the lengths below.
    void Write(TMessageWriter& message, THxSSLConnectionEnd sender) const;

    // Adds what the message has left. A kind that is there already is refused, and so is each
    // one that isn't `allowed`; without that argument unknown ones are skipped.
    void Read(TByteReader& message, THxSSLConnectionEnd sender, const TTLSExtensionTypes* allowed = nullptr);
};

// A random one of the 16 values that RFC 8701 keeps free.
uint16_t MakeGrease();

}  // namespace lumaris
