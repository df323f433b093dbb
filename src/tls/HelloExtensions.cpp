/*
 * Turns the extensions of a hello into bytes and back by way of one table, which gives each kind
 * its wire code, a name for errors and two functions for the body. Write walks the table by index
 * and puts code and length around each body. Read finds the row by code, refuses kinds that are
 * repeated or not allowed, and hands the row a reader that covers just that body. The rows share
 * no state but the TTLSHelloExtensions they work on. Several bodies differ between client and
 * server, so the sender is passed down to every row.
 */
#include "tls/HelloExtensions.h"

#include <algorithm>

#include "crypto/Random.h"
#include "tls/KeyExchange.h"
#include "tls/Signatures.h"

namespace lumaris {

namespace {

using TExt = TTLSHelloExtensions;
constexpr uint16_t Draft28 = 0x7F1C;  // what TLS 1.3 was called before it was finished

[[noreturn]] void FailData() { Fail(adIllegalParameter, heWrongExtensionData); }
// Both bytes must be equal and end in 0xA: 0x3A3A passes, while 0x3A4A gets through the mask and
// fails the second test.
bool IsGrease(uint16_t code) { return (code & 0x0F0F) == 0x0A0A && code >> 8 == (code & 0xFF); }

template <class T>
void WriteCodes(TMessageWriter& message, const std::vector<T>& codes, uint16_t grease = 0) {
    message.List<2>([&] {
        if (grease) message.U16(grease);
        for (T code : codes) message.U16(uint16_t(code));
    });
}
// Leaves out what isn't known.
template <class T>
void ReadCodes(TByteReader& body, std::vector<T>& codes, bool (*isKnown)(uint16_t)) {
    TByteReader list(ReadList<2>(body));
    while (!list.AtEnd()) {
        uint16_t code = list.U16BE();
        // The first of equal codes stays, so the sender's order of preference survives: 29, 23, 29
        // gives 29, 23. An unknown code is no error, since the other end may offer more than is
        // known here.
        if (isKnown(code) && std::ranges::find(codes, T(code)) == codes.end()) codes.push_back(T(code));
    }
}

void WriteNothing(const TExt&, TMessageWriter&, THxSSLConnectionEnd) {}
// For extensions that say all they have to say by being there.
void ReadNothing(TExt&, TByteReader& body, THxSSLConnectionEnd) {
    if (!body.AtEnd()) FailData();
}
// Uses up the body without keeping it, because Read checks after each row that nothing is left.
void Skip(TExt&, TByteReader& body, THxSSLConnectionEnd) { ReadRest(body); }

void ReadKeyShares(TExt& extensions, TByteReader& body, THxSSLConnectionEnd sender) {
    // A client sends a list with a length of its own, a server one bare entry. Taking the rest of
    // the body as the list lets one loop serve both.
    TByteReader list(sender == ceClient ? ReadList<2>(body) : ReadRest(body));
    while (!list.AtEnd()) {
        uint16_t code = list.U16BE();
        TByteView key;
        // A server that asks for another hello names just the group, so the key stays empty. A
        // client's entry has a key field in any case.
        if (sender == ceClient || !list.AtEnd()) key = ReadList<2>(list);
        // The loop runs at most once for a server: whatever follows its entry is refused. A group
        // that isn't known is an error from a server, which has to choose among those offered, but
        // is skipped below when a client offers it.
        if (sender == ceServer && (!IsKnownGroup(code) || !list.AtEnd())) FailData();
        auto group = THxKExNamedGroupType(code);
        // Looks only at the groups kept so far, so an unknown one that comes twice goes unnoticed.
        if (std::ranges::find(extensions.KeyShares, group, &TExt::TKeyShareEntry::Group) != extensions.KeyShares.end())
            Fail(adIllegalParameter, heDuplicateKExNamedGroup);
        if (!IsKnownGroup(code)) continue;
        // Judges the finite field groups only; points on curves are left to the decoding in
        // TKeyShare::SharedSecret.
        if (!key.empty() && !HasRightLength(group, key)) FailData();
        extensions.KeyShares.push_back({group, {key.begin(), key.end()}});
    }
}

// One kind of extension. Write and Read deal with the body alone: code and length are the business
// of the caller, which also expects Read to use up the whole body.
struct TRow {
    uint16_t Code;
    const char* Name;
    void (*Write)(const TExt&, TMessageWriter&, THxSSLConnectionEnd sender);
    void (*Read)(TExt&, TByteReader& body, THxSSLConnectionEnd sender);
};

// In the order of TTLSExtensionType.
const TRow Rows[] = {
    {0x7A7A, "TTLSGreaseExtension", WriteNothing,
     [](TExt&, TByteReader& body, THxSSLConnectionEnd) {
         if (body.Left() > 1) FailData();
         ReadRest(body);
     }},
    {65281, "TTLSRenegotiationIndicationExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         // In a first handshake the member is empty, and the body is a single length byte of 0.
         message.List<1>(extensions.RenegotiatedConnection);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         TByteView data = ReadList<1>(body);
         extensions.RenegotiatedConnection.assign(data.begin(), data.end());
     }},
    {13, "TTLSSignatureAlgorithmsExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         WriteCodes(message, extensions.SignatureSchemes);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         ReadCodes(body, extensions.SignatureSchemes, IsKnownScheme);
     }},
    {0, "TTLSServerNameExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd sender) {
         // A server confirms the name with an empty body, which is why the reader below takes an
         // empty one as no names at all.
         if (sender == ceServer) return;
         message.List<2>([&] {
             for (const std::string& name : extensions.ServerNames) {
                 message.U8(0);  // a host name
                 message.List<2>(AsBytes(name));
             }
         });
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         if (body.AtEnd()) return;
         TByteReader list(ReadList<2>(body));
         while (!list.AtEnd()) {
             if (list.U8() != 0) FailData();
             extensions.ServerNames.emplace_back(AsText(ReadList<2>(list)));
         }
     }},
    {11, "TTLSEllipticCurvePointFormatsExtension",
     [](const TExt&, TMessageWriter& message, THxSSLConnectionEnd) {
         message.List<1>([&] { message.U8(0); });  // uncompressed
     },
     Skip},
    {10, "TTLSSupportedGroupsExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         WriteCodes(message, extensions.SupportedGroups, extensions.GroupGrease);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         ReadCodes(body, extensions.SupportedGroups, IsKnownGroup);
     }},
    {23, "TTLSExtendedMasterSecretExtension", WriteNothing, ReadNothing},
    {35, "TTLSSessionTicketExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         // There is no inner length, since that of the extension already bounds the ticket. An
         // empty body is valid and asks the server for a ticket.
         message.Put(extensions.SessionTicket);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         TByteView ticket = ReadRest(body);
         extensions.SessionTicket.assign(ticket.begin(), ticket.end());
     }},
    {51, "TTLSKeyShareExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd sender) {
         if (sender == ceServer) {
             // A server must have put its share in before: at() throws when there is none. An
             // entry without a key makes the short form that asks for another hello.
             const TExt::TKeyShareEntry& entry = extensions.KeyShares.at(0);
             message.U16(uint16_t(entry.Group));
             if (!entry.Key.empty()) message.List<2>(entry.Key);
             return;
         }
         message.List<2>([&] {
             if (extensions.KeyShareGrease) {
                 message.U16(extensions.KeyShareGrease);
                 // The key is one zero byte, as a client's share may not have an empty one.
                 message.List<2>([&] { message.U8(0); });
             }
             for (const TExt::TKeyShareEntry& entry : extensions.KeyShares) {
                 message.U16(uint16_t(entry.Group));
                 message.List<2>(entry.Key);
             }
         });
     },
     ReadKeyShares},
    {43, "TTLSSupportedVersionsExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd sender) {
         if (sender == ceServer) return message.U16(0x0304);
         message.List<1>([&] {
             // The versions go from newest to oldest, which is the order of preference.
             if (extensions.SupportedVersions.Has(spTls13)) message.U16(0x0304);
             if (extensions.SupportedVersions.Has(spTls13)) message.U16(Draft28);
             for (THxSSLProtocol protocol : {spTls12, spTls11, spTls1})
                 if (extensions.SupportedVersions.Has(protocol)) message.U16(ProtocolToWire(protocol));
         });
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd sender) {
         if (sender == ceServer) {
             uint16_t version = body.U16BE();
             if (version != 0x0304 && version != Draft28) FailData();
             // Replaces the set instead of adding to it: a server's answer is one choice, and both
             // codes accepted above mean TLS 1.3 here.
             extensions.SupportedVersions = {spTls13};
             return;
         }
         TByteReader list(ReadList<1>(body));
         // The low byte becomes the value of the enum, so 0x0303 gives THxSSLProtocol(3). Codes
         // outside 0x0301 to 0x0304, such as grease, are passed over without an error.
         while (!list.AtEnd())
             if (uint16_t version = list.U16BE(); version > 0x0300 && version <= 0x0304)
                 extensions.SupportedVersions.Add(THxSSLProtocol(version - 0x0300));
     }},
    {44, "TTLSCookieExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) { message.List<2>(extensions.Cookie); },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         TByteView cookie = ReadList<2>(body);
         extensions.Cookie.assign(cookie.begin(), cookie.end());
     }},
    {45, "TTLSPskKeyExchangeModesExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         message.List<1>([&] {
             if (extensions.PskWithoutExchange) message.U8(0);
             if (extensions.PskWithExchange) message.U8(1);
         });
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         // Modes other than 0 and 1 are ignored, so that a client may offer newer ones.
         for (uint8_t mode : ReadList<1>(body)) {
             if (mode == 0) extensions.PskWithoutExchange = true;
             if (mode == 1) extensions.PskWithExchange = true;
         }
     }},
    {16, "TTLSApplicationLayerProtocolNegotiationExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         message.List<2>([&] {
             for (const std::string& name : extensions.ApplicationProtocols) message.List<1>(AsBytes(name));
         });
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         TByteReader list(ReadList<2>(body));
         while (!list.AtEnd()) extensions.ApplicationProtocols.emplace_back(AsText(ReadList<1>(list)));
     }},
    {1, "TTLSMaxFragmentLengthExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         message.U8(extensions.MaxFragmentLength);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         extensions.MaxFragmentLength = body.U8();
         if (extensions.MaxFragmentLength < 1 || extensions.MaxFragmentLength > 4) FailData();
     }},
    {28, "TTLSRecordSizeLimitExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         message.U16(extensions.RecordSizeLimit);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         extensions.RecordSizeLimit = body.U16BE();
         if (extensions.RecordSizeLimit < 64 || extensions.RecordSizeLimit > 16385) FailData();
     }},
    {5, "TTLSCertificateStatusRequestExtension",
     [](const TExt&, TMessageWriter& message, THxSSLConnectionEnd) {
         message.U8(1);  // OCSP, from any responder, without extensions
         // The four zero bytes are two lengths of 2 bytes, one for the empty list of responders
         // and one for the empty extensions.
         message.U32(0);
     },
     Skip},
    {18, "TTLSSignedCertificateTimestampExtension", WriteNothing, Skip},
    {50, "TTLSSignatureAlgorithmsCertExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         WriteCodes(message, extensions.CertificateSignatureSchemes);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         ReadCodes(body, extensions.CertificateSignatureSchemes, IsKnownScheme);
     }},
    {49, "TTLSPostHandshakeAuthExtension", WriteNothing, ReadNothing},
    {30032, "TTLSChannelIdExtension", WriteNothing, Skip},
    {47, "TTLSCertificateAuthoritiesExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         message.List<2>([&] {
             for (const THxDistinguishedName& name : extensions.CertificateAuthorities) message.List<2>(name.Encoded());
         });
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         TByteReader list(ReadList<2>(body));
         while (!list.AtEnd())
             extensions.CertificateAuthorities.push_back(THxDistinguishedName::Decode(ReadList<2>(list)));
     }},
    {42, "TTLSEarlyDataExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         // In a hello the body is empty; a size is written only where one is set, as in a session
         // ticket. The reader turns an empty body back into 0.
         if (extensions.MaxEarlyDataSize) message.U32(extensions.MaxEarlyDataSize);
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         extensions.MaxEarlyDataSize = body.AtEnd() ? 0 : body.U32BE();
     }},
    {21, "TTLSClientHelloPaddingExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd) {
         message.Put(TBytes(extensions.PaddingLength));
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd) {
         // Only the length is kept; the bytes themselves aren't looked at.
         extensions.PaddingLength = ReadRest(body).size();
     }},
    {41, "TTLSPreSharedKeyExtension",
     [](const TExt& extensions, TMessageWriter& message, THxSSLConnectionEnd sender) {
         if (sender == ceServer) return message.U16(extensions.SelectedIdentity);
         // Identities and binders are two parallel lists, matched by position. All binders stand
         // at the very end because each is computed over the hello up to the list of binders.
         message.List<2>([&] {
             for (const TExt::TPskIdentity& identity : extensions.PskIdentities) {
                 message.List<2>(identity.Ticket);
                 message.U32(identity.ObfuscatedAge);
             }
         });
         message.List<2>([&] {
             for (const TExt::TPskIdentity& identity : extensions.PskIdentities) message.List<1>(identity.Binder);
         });
     },
     [](TExt& extensions, TByteReader& body, THxSSLConnectionEnd sender) {
         if (sender == ceServer) {
             extensions.SelectedIdentity = body.U16BE();
             return;
         }
         // The declarators are initialised from left to right, so the identities are taken off the
         // body before the binders.
         TByteReader identities(ReadList<2>(body)), binders(ReadList<2>(body));
         while (!identities.AtEnd()) {
             TByteView ticket = ReadList<2>(identities);
             uint32_t age = identities.U32BE();
             TByteView binder = ReadList<1>(binders);
             extensions.PskIdentities.push_back({{ticket.begin(), ticket.end()}, age, {binder.begin(), binder.end()}});
         }
         // Each identity has used up one binder, so three binders for two identities end here.
         if (!binders.AtEnd()) FailData();
     }},
};
// Catches a row that is missing or too many, but not two that are swapped: those would be written
// and read as each other's kind.
static_assert(std::size(Rows) == size_t(TTLSExtensionType::Count));

// Returns null for an unknown code. All 16 grease values lead to the first row, whatever code
// stands in it.
const TRow* FindRow(uint16_t code) {
    if (IsGrease(code)) return &Rows[size_t(etGrease)];
    auto found = std::ranges::find(Rows, code, &TRow::Code);
    return found == std::end(Rows) ? nullptr : found;
}

}  // namespace

// The upper half of a random byte is doubled into both bytes: 0x37 gives 0x30, then 0x3030, then
// 0x3A3A.
uint16_t MakeGrease() { return uint16_t((RandomBytes(1)[0] & 0xF0) * 0x101 + 0x0A0A); }

void TTLSHelloExtensions::Write(TMessageWriter& message, THxSSLConnectionEnd sender) const {
    // The list is built apart from the message, so that its size is known for the padding and an
    // empty list can be left out with its length.
    TMessageWriter list;
    auto write = [&](TTLSExtensionType type, const TTLSHelloExtensions& extensions) {
        const TRow& row = Rows[size_t(type)];
        // Grease goes out under the code chosen for this hello, not the one in its row.
        list.U16(type == etGrease ? Grease : row.Code);
        list.List<2>([&] { row.Write(extensions, list, sender); });
    };
    // Stops before the padding and the pre-shared keys, the last two kinds, which are handled
    // below. A new kind has to come before them in the enum.
    for (size_t i = 0; i < size_t(etClientHelloPadding); ++i)
        if (Has(TTLSExtensionType(i))) write(TTLSExtensionType(i), *this);

    if (Has(etPreSharedKey)) {
        write(etPreSharedKey, *this);
    } else if (Has(etClientHelloPadding)) {
        constexpr size_t wanted = 512, lengthAndHeader = 2 + 4;
        // Counts the length of the list (2) and the header of the padding (4), which aren't
        // written yet. With 200 bytes of message and 94 of list the size is 300, so 212 bytes of
        // padding make exactly 512.
        size_t size = message.Bytes.size() + list.Bytes.size() + lengthAndHeader;
        // A local object carries the computed length, since this method is const and the caller's
        // PaddingLength isn't used.
        TTLSHelloExtensions padding;
        if (size < wanted) padding.PaddingLength = wanted - size;
        if (padding.PaddingLength > 0) write(etClientHelloPadding, padding);
    }
    if (!list.Bytes.empty()) message.List<2>(list.Bytes);
}

void TTLSHelloExtensions::Read(TByteReader& message, THxSSLConnectionEnd sender, const TTLSExtensionTypes* allowed) {
    // A hello may end after its fixed part, without even the length of a list.
    if (message.AtEnd()) return;
    TByteReader list(ReadList<2>(message));
    while (!list.AtEnd()) {
        uint16_t code = list.U16BE();
        TByteReader body(ReadList<2>(list));
        const TRow* row = FindRow(code);
        // With `allowed` given, the sender may only answer what was offered, so an unknown code
        // can't be legitimate. Otherwise it is skipped, and its body has already been taken off
        // the list.
        if (!row && allowed) Fail(adUnsupportedExtension, heUnknownExtensionClass, code);
        if (!row) continue;
        // The position in the table is the type, which holds only while rows and enum have the
        // same order.
        auto type = TTLSExtensionType(row - Rows);
        if (allowed && !allowed->Has(type)) Fail(adUnsupportedExtension, heUnsupportedExtension, row->Name);
        // Grease is exempt because a hello may hold several of them under different codes, which
        // all map to this one type.
        if (Has(type) && type != etGrease) Fail(adIllegalParameter, heExtensionClassDuplicated, row->Name);
        // Pre-shared keys prove the rest of the hello, so nothing may follow them.
        if (Has(etPreSharedKey) && sender == ceClient) Fail(adIllegalParameter, heInvalidMessage);
        Types.Add(type);
        row->Read(*this, body, sender);
        CheckEnd(body);
    }
}

}  // namespace lumaris
