// The exchange, all integers fixed big-endian:
//   packet   DEADBEEF | length (2) | version (4) | services (2) | 0
//   service  id (2) | items (2) | error code (4)
//   item     length (2) | type (2) | data; an array of 16-bit values is a raw item of
//            DEADBEEF | 3 (2) | count (4) | values
#include "oranet/Ano.h"

#include <algorithm>

#include "base/Text.h"
#include "crypto/Aes.h"
#include "crypto/BigInteger.h"
#include "crypto/CryptoUtil.h"
#include "crypto/Random.h"
#include "oranet/Marshal.h"

namespace lumaris {

namespace {

// Opens a packet and an array item alike: Negotiate and ReadArray both refuse input that begins
// otherwise.
constexpr uint32_t Magic = 0xDEADBEEF;
constexpr uint32_t ClientVersion = 0x0A200000;
// The sums are 4 + 2 + 4 + 2 + 1, 2 + 2 + 4 and 2 + 2. Packet lengths are computed from them
// before the parts are written, so they must change together with the functions that write the
// headers.
constexpr size_t PacketHeaderSize = 13, ServiceHeaderSize = 8, ItemHeaderSize = 4;

enum TService : uint16_t { Authentication = 1, Encryption = 2, Integrity = 3, Supervisor = 4 };
// The values travel as they stand, and ReadItem uses them as an index into its table of lengths,
// so the order must not change.
enum TItemType : uint16_t { ItemText, ItemRaw, ItemByte, ItemUB2, ItemUB4, ItemVersion, ItemStatus };

// What we offer, 0 for none first. The server picks one by its own preferences.
constexpr uint8_t EncryptionOffer[] = {0, 17, 16, 15};  // AES-256, AES-192, AES-128
constexpr uint8_t IntegrityOffer[] = {0, 4, 6, 5};      // SHA-512, SHA-384, SHA-256

constexpr uint16_t AuthNoAdapter = 0xFBFF, AuthAdapter = 0xFAFF;
constexpr uint16_t SupervisorStatus = 31;

// The ten bytes in front of the payload are left as they are by EncryptPacket and DecryptPacket;
// sealing covers only what follows.
constexpr size_t AesBlock = 16, PayloadStart = 10;
constexpr size_t LongestKeyBits = 8192;  // beyond, the agreement takes the client's time only

// In bytes. The 0 for an unknown id is what makes Activate refuse the server's choice.
size_t CipherKeySize(int id) { return id == 17 ? 32 : id == 16 ? 24 : id == 15 ? 16 : 0; }

// Null stands for an id that we don't know; Activate turns it into an error unless the id is 0,
// for none.
std::unique_ptr<THashAlgorithm> MakeChecksum(int id) {
    switch (id) {
        case 4: return MakeHash<THash_SHA2_512>();
        case 5: return MakeHash<THash_SHA2_256>();
        case 6: return MakeHash<THash_SHA2_384>();
        default: return nullptr;
    }
}

struct TServerError {
    uint32_t Code;
    const char* Text;
};
// Codes in this table surface as a database error with its text. Negotiate raises any other code
// but 0 as a plain network error.
constexpr TServerError ServerErrors[] = {
    {12269, "ORA-12269: Client uses weak encryption/crypto-checksumming version\n"},
    {12648, "ORA-12648: Encryption or data integrity algorithm list empty\n"},
    {12649, "ORA-12649: Unknown encryption or data integrity algorithm\n"},
    {12650, "ORA-12650: No common encryption or data integrity algorithm\n"},
    {12651, "ORA-12651: Encryption or data integrity algorithm unacceptable\n"},
    {12657, "ORA-12657: No algorithms installed\n"},
    {12660, "ORA-12660: Encryption or crypto-checksumming parameters incompatible\n"},
};

// ---------------------------------------------------------------- items

void WriteItemHeader(TTtcStream& out, TItemType type, size_t length) {
    // The length counts the data alone, without the four bytes of this header.
    out.WriteUB2(uint16_t(length));
    out.WriteUB2(type);
}
void WriteItem(TTtcStream& out, TItemType type, uint32_t value) {
    // The width follows from the type: one byte for ItemByte, two for ItemUB2 and ItemStatus, four
    // for the rest. Text and raw items have no fixed width and don't belong here.
    size_t length = type == ItemByte ? 1 : type == ItemUB2 || type == ItemStatus ? 2 : 4;
    WriteItemHeader(out, type, length);
    if (length == 1) out.WriteUB1(uint8_t(value));
    else if (length == 2) out.WriteUB2(uint16_t(value));
    else out.WriteUB4(value);
}
void WriteRaw(TTtcStream& out, TByteView bytes) {
    WriteItemHeader(out, ItemRaw, bytes.size());
    out.WriteBuf(bytes);
}
void WriteServiceHeader(TTtcStream& out, TService service, uint16_t items) {
    out.WriteUB2(service);
    out.WriteUB2(items);
    out.WriteUB4(0);
}
// The length is that of the whole packet, this header included, so a caller has to know the size
// of all its items beforehand.
void WritePacketHeader(TTtcStream& out, size_t length, uint16_t services) {
    out.WriteUB4(Magic);
    out.WriteUB2(uint16_t(length));
    out.WriteUB4(ClientVersion);
    out.WriteUB2(services);
    out.WriteUB1(0);
}

// Reads one item and insists on its type. The type is checked against the last known one first,
// because it then serves as an index into the table.
TBytes ReadItem(TTtcStream& in, TItemType expected) {
    constexpr size_t longest[] = {0xFFFF, 0xFFFF, 1, 2, 4, 4, 2};
    size_t length = in.ReadUB2();
    uint16_t type = in.ReadUB2();
    if (type > ItemStatus) throw ENetError(-6313);
    // Only too long is an error. A number may come in fewer bytes than its type allows, and
    // ReadNumber copes with that.
    if (length > longest[type]) throw ENetError(-6312);
    if (type != expected) throw ENetError(-6314);
    return in.ReadBytes(length);
}
// Folds the bytes from the highest down, whatever their count: 00 1F gives 31, and an item without
// data gives 0.
uint32_t ReadNumber(TTtcStream& in, TItemType expected) {
    uint32_t value = 0;
    for (uint8_t byte : ReadItem(in, expected)) value = value << 8 | byte;
    return value;
}
std::vector<uint16_t> ReadArray(TTtcStream& in) {
    TBytes bytes = ReadItem(in, ItemRaw);
    TByteReader reader(bytes);
    // Ten bytes are the magic number, the 3 and the count. The size is tested first so that the
    // reader has these bytes to read.
    if (bytes.size() < 10 || reader.U32BE() != Magic || reader.U16BE() != 3) throw ENetError(-6310);
    size_t count = reader.U32BE();
    // The count must fit what is left, which also bounds the loop below: an item of 18 bytes
    // leaves 8, so the count has to be 4.
    if (count != reader.Left() / 2) throw ENetError(-6310);
    std::vector<uint16_t> values;
    while (values.size() < count) values.push_back(reader.U16BE());
    return values;
}

}  // namespace

// ---------------------------------------------------------------- exchange

void TAnoNegotiator::SetAcceptValues(uint16_t version, uint8_t flags0, uint8_t flags1) {
    acceptVersion_ = version;
    flags0_ = flags0;
    flags1_ = flags1;
}

void TAnoNegotiator::WriteOffer(TTtcStream& out) {
    constexpr uint8_t clientId[] = {0, 0, 0x10, 0x1C, 0x66, 0xEC, 0x28, 0xEA};
    constexpr TService services[] = {Supervisor, Authentication, Encryption, Integrity};
    // The length is added up by hand: 13 for the packet header, 4 * 8 for the services, then the
    // items with their headers, 42 + 20 + 21 + 16, which makes 144. Whoever adds or changes an
    // item below must correct the sum, and the item count of its service too.
    WritePacketHeader(
        out,
        PacketHeaderSize + 4 * ServiceHeaderSize + 42 + 20 + 17 + sizeof EncryptionOffer + 12 + sizeof IntegrityOffer,
        4);
    WriteServiceHeader(out, Supervisor, 3);
    WriteItem(out, ItemVersion, ClientVersion);
    WriteRaw(out, clientId);
    // An array item written piece by piece: 4 + 2 + 4 bytes in front and two for each of the four
    // services, 18 in all.
    WriteItemHeader(out, ItemRaw, 10 + 2 * std::size(services));
    out.WriteUB4(Magic);
    out.WriteUB2(3);
    out.WriteUB4(std::size(services));
    for (TService service : services) out.WriteUB2(service);

    WriteServiceHeader(out, Authentication, 3);
    WriteItem(out, ItemVersion, ClientVersion);
    WriteItem(out, ItemUB2, 0xE0E1);
    WriteItem(out, ItemStatus, 0xFCFF);

    WriteServiceHeader(out, Encryption, 3);
    WriteItem(out, ItemVersion, ClientVersion);
    WriteRaw(out, EncryptionOffer);
    WriteItem(out, ItemByte, 1);

    WriteServiceHeader(out, Integrity, 2);
    WriteItem(out, ItemVersion, ClientVersion);
    WriteRaw(out, IntegrityOffer);
}

// Sends the offer, reads the server's choices service by service, sets up the ciphers and answers
// if the server waits for something. An error code in any service ends the exchange with an
// exception.
void TAnoNegotiator::Negotiate(TTtcStream& stream) {
    WriteOffer(stream);
    if (stream.ReadUB4() != Magic) throw ENetError(2514);
    // The length and the version are read only to get past them; the count of services and of
    // items steers the reading.
    stream.ReadUB2();
    stream.ReadUB4();
    int services = stream.ReadUB2();
    stream.ReadUB1();
    for (; services > 0; services--) {
        uint16_t service = stream.ReadUB2();
        int items = stream.ReadUB2();
        uint32_t code = stream.ReadUB4();
        for (const TServerError& error : ServerErrors)
            if (error.Code == code) throw EDBError(int(code), error.Text);
        if (code != 0) throw ENetError(int(code));
        ReadService(stream, service, items);
    }
    // Has to wait until all services are read: the choice of a cipher comes with one service, the
    // key material with another.
    Activate();
    const bool hasKey = !publicKey_.empty();
    // With neither a key agreement nor an adapter to answer, no second packet goes out.
    if (hasKey || kerberos_) {
        const size_t keySize = hasKey ? ServiceHeaderSize + ItemHeaderSize + publicKey_.size() : 0;
        // One service header, four item headers and the data of a version, two 32-bit numbers and
        // a byte: 8 + 16 + 13 = 37.
        constexpr size_t kerberosSize = ServiceHeaderSize + 4 * ItemHeaderSize + 4 + 4 + 4 + 1;
        // Both flags count as 0 or 1, so their sum is the number of services that follow.
        WritePacketHeader(stream, PacketHeaderSize + keySize + (kerberos_ ? kerberosSize : 0),
                          uint16_t(hasKey + kerberos_));
        if (hasKey) {
            WriteServiceHeader(stream, Integrity, 1);
            WriteRaw(stream, publicKey_);
        }
        if (kerberos_) {
            WriteServiceHeader(stream, Authentication, 4);
            WriteItem(stream, ItemVersion, ClientVersion);
            WriteItem(stream, ItemUB4, 9);
            WriteItem(stream, ItemUB4, 2);
            WriteItem(stream, ItemByte, 1);
        }
        stream.FlushData();
    }
    // Set last, after the answer was flushed: until then Active() is false, and the public key
    // travels in an unsealed packet.
    active_ = cipher_ || checksum_;
    // Sealing makes a packet longer, so the stream is told the size of the digest and whether
    // there is padding.
    if (active_) stream.SetSendLimit(checksum_ ? checksum_->HashSize() : 0, cipher_ != nullptr);
}

// Each service starts with a version, which is read and dropped. What is read after it must match
// the item count exactly, or the next service would be read from the wrong place.
void TAnoNegotiator::ReadService(TTtcStream& in, uint16_t service, int items) {
    if (service < Authentication || service > Supervisor) throw ENetError(-6320);
    ReadNumber(in, ItemVersion);
    if (service == Supervisor) {
        if (ReadNumber(in, ItemStatus) != SupervisorStatus) throw ENetError(-6306);
        std::vector<uint16_t> known;
        // Counts distinct ids that we know; repeated and unknown ones are passed over. A list of
        // 2, 3, 3, 9 yields two and is accepted.
        for (uint16_t id : ReadArray(in))
            if (id >= Authentication && id <= Supervisor && std::find(known.begin(), known.end(), id) == known.end())
                known.push_back(id);
        if (known.size() != 2) throw ENetError(-6321);
    } else if (service == Authentication) {
        // We offer no adapter. Of those that a server names all the same, one wants an answer.
        uint32_t status = ReadNumber(in, ItemStatus);
        if (status != AuthAdapter && status != AuthNoAdapter) throw ENetError(-6307);
        // The version and the status are the first two items; the adapter's byte and name make
        // four, and the three read below make seven.
        if (status == AuthAdapter && items > 2) {
            ReadItem(in, ItemByte);
            kerberos_ = AsText(ReadItem(in, ItemText)) == "KERBEROS5";
        }
        if (status == AuthAdapter && items > 4) {
            ReadItem(in, ItemVersion);
            ReadItem(in, ItemUB4);
            ReadItem(in, ItemUB4);
        }
    } else if (service == Encryption) {
        encryption_ = int(ReadNumber(in, ItemByte));
    } else {
        integrity_ = int(ReadNumber(in, ItemByte));
        // Eight items are the version, the choice and the six that ReadKeys takes. With fewer
        // there is no key agreement, and the session key stays empty.
        if (items == 8) ReadKeys(in);
    }
}

// The client's half of a Diffie-Hellman agreement: from the server's parameters and public key it
// makes our public key, which Negotiate sends, and the session key, which both sides now share.
void TAnoNegotiator::ReadKeys(TTtcStream& in) {
    // The order of the declarators here and in the next line is the order of the items on the
    // wire.
    size_t privateBits = ReadNumber(in, ItemUB2), primeBits = ReadNumber(in, ItemUB2);
    TBytes generator = ReadItem(in, ItemRaw), prime = ReadItem(in, ItemRaw), serverKey = ReadItem(in, ItemRaw);
    initMaterial_ = ReadItem(in, ItemRaw);
    // TChecksumCipher takes 16 bytes of the initial material as an IV, and a private length of 0
    // would leave no first byte to mask below.
    if (privateBits == 0 || primeBits == 0 || generator.empty() || initMaterial_.size() < AesBlock)
        throw EError("Bad parameters from server");
    // Rounded up to whole bytes: 2048 bits make 256, 2049 make 257.
    size_t size = (primeBits + 7) / 8;
    if (serverKey.size() != size || prime.size() != size) throw EError("DiffieHellman negotiation out of synch");
    TBigInteger modulus = TBigInteger::CreateFromBytes(prime);
    if (std::max(privateBits, primeBits) > LongestKeyBits || !modulus.IsOdd())
        throw EError("Bad parameters from server");

    TBytes secret = RandomBytes((privateBits + 7) / 8);
    // Clears the bits above the agreed length. With 255 bits the secret has 32 bytes, 256 - 255 =
    // 1, and the mask is 0x7F.
    secret[0] &= uint8_t(0xFF >> (8 * secret.size() - privateBits));
    TBigInteger exponent = TBigInteger::CreateFromBytes(secret);
    publicKey_ = TBigInteger::CreateFromBytes(generator).ModPow(exponent, modulus).GetBytes();
    // Leading zeros fill a public key that is shorter than the secret; a longer one is sent as it
    // is.
    if (publicKey_.size() < secret.size()) publicKey_.insert(publicKey_.begin(), secret.size() - publicKey_.size(), 0);
    // Padded to the size of the prime because keys are cut from the front: without a leading zero
    // byte, all later bytes would move and the two sides would hold different keys.
    sessionKey_ = TBigInteger::CreateFromBytes(serverKey).ModPow(exponent, modulus).GetBytesPadded(size);
    SecureZero(secret);
}

void TAnoNegotiator::Activate() {
    // encryption_ starts at -1, so a server that never answered for encryption ends up here as
    // well. integrity_ starts at 0 and may be left out.
    if (encryption_ != 0 && !CipherKeySize(encryption_)) throw ENetError(12649);
    if (integrity_ != 0 && !(checksum_ = MakeChecksum(integrity_))) throw ENetError(12649);
    if (encryption_ != 0) cipher_ = std::make_unique<TCipher_Rijndael>();
    // The longest cipher key takes 32 bytes. A server that chose a cipher or a checksum without
    // sending keys is refused here too, as the session key is then empty.
    if ((cipher_ || checksum_) && sessionKey_.size() < 32) throw EError("Bad parameters from server");
    SetKeys();
}

// Runs once after the exchange and again from Rekey. The new TChecksumCipher starts its key
// streams from the beginning, now under the changed session key.
void TAnoNegotiator::SetKeys() {
    if (cipher_) cipher_->SetKey(TByteView(sessionKey_).first(CipherKeySize(encryption_)));
    if (checksum_) checksumCipher_ = std::make_unique<TChecksumCipher>(sessionKey_, initMaterial_);
}

// ---------------------------------------------------------------- sealing

size_t TAnoNegotiator::EncryptPacket(uint8_t* packet, size_t length) {
    // An example with SHA-256 and AES: a packet of 40 bytes has a payload of 30, the digest makes
    // it 62, padding 64, the pad count 65 and the trailer 66, so 76 is returned. At most 64 + 15 +
    // 1 + 1 = 81 bytes are added, which SealRoom covers.
    uint8_t* payload = packet + PayloadStart;
    size_t size = length - PayloadStart;
    // The digest is taken of the plain data and put behind it before encryption, so it is
    // encrypted along with the data.
    if (checksum_) {
        size_t digest = checksum_->HashSize();
        checksum_->Update({payload, size});
        checksum_->Update(checksumCipher_->SendKeyStream(digest));
        checksum_->Final({payload + size, digest});
        size += digest;
    }
    if (cipher_) {
        // The outer remainder turns 16 into 0: a payload that already ends on a block gets no
        // padding.
        size_t padding = (AesBlock - size % AesBlock) % AesBlock;
        std::memset(payload + size, 0, padding);
        size += padding;
        cipher_->Reset();  // every packet begins with an IV of zeros
        cipher_->Encrypt({payload, size});
        // Stands behind the encrypted blocks and is not encrypted itself, so that DecryptPacket
        // can read it first.
        payload[size++] = uint8_t(padding + 1);
    }
    payload[size++] = rekeyed_;
    return PayloadStart + size;
}

// Takes off the layers in reverse order: trailer, pad count, cipher, digest.
size_t TAnoNegotiator::DecryptPacket(uint8_t* packet, size_t length) {
    uint8_t* payload = packet + PayloadStart;
    size_t size = length - PayloadStart;
    // The trailer has to agree with our own state: a packet sealed before the logon's key was
    // mixed in is not accepted afterwards, nor the other way round.
    if (size == 0 || payload[--size] != uint8_t(rekeyed_)) RaiseEndOfFile();
    if (cipher_) {
        if (size == 0) RaiseEndOfFile();
        size_t padding = payload[--size];
        // The count is one more than the padding, hence 1 to 16, and what is left must be whole
        // blocks. A 3 takes off two bytes.
        if (padding == 0 || padding > AesBlock || padding - 1 > size || size % AesBlock != 0) RaiseEndOfFile();
        cipher_->Reset();
        cipher_->Decrypt({payload, size});
        size -= padding - 1;
    }
    if (checksum_) {
        size_t digest = checksum_->HashSize();
        // A payload too short for a digest ends in the same error as a wrong digest.
        bool good = size >= digest;
        if (good) {
            size -= digest;
            checksum_->Update({payload, size});
            // Moves the receiving stream on by one block for each packet, in step with the server;
            // a packet skipped or read twice would make all later digests fail.
            checksum_->Update(checksumCipher_->ReceiveKeyStream(digest));
            good = SafeEqual(checksum_->Final(), {payload + size, digest});
        }
        if (!good) throw EDBError(12656, "ORA-12656: Cryptographic checksum mismatch\n");
    }
    return PayloadStart + size;
}

void TAnoNegotiator::Reset() {
    if (checksumCipher_) checksumCipher_->DeriveKeys();
}

void TAnoNegotiator::Rekey(TByteView key) {
    // Without a session key there is nothing to mix into, and rekeyed_ stays false, so the trailer
    // remains 0.
    if (key.empty() || sessionKey_.empty()) return;
    // Only the common length changes: a key of 32 bytes alters the first 32 of a session key of
    // 256 and leaves the rest.
    XorInto(sessionKey_.data(), key.data(), std::min(key.size(), sessionKey_.size()));
    SetKeys();
    rekeyed_ = true;
}

// ---------------------------------------------------------------- key streams of the digest

TChecksumCipher::TChecksumCipher(TByteView key, TByteView initMaterial) {
    // The first key is five bytes of the session key, 0xFF and ten zeros. It serves only until
    // DeriveKeys, called below, replaces it.
    uint8_t start[16] = {};
    std::copy_n(key.begin(), 5, start);
    start[5] = 0xFF;
    generator_.SetKey(start);
    generator_.SetIV(initMaterial.first(16));
    DeriveKeys();
}

void TChecksumCipher::DeriveKeys() {
    // Encrypts the state in place, so each call goes on from the last one and yields other keys.
    // The first 16 bytes become the key, the last 16 the IV.
    generator_.Encrypt(state_);
    uint8_t key[16];
    std::copy_n(state_, sizeof key, key);
    TByteView iv = TByteView(state_).subspan(16);
    generator_.SetKey(key);
    generator_.SetIV(iv);
    // The two directions differ in this one byte alone. Swapping the values would mix up sending
    // and receiving.
    key[5] = 0xB4;
    receive_.SetKey(key);
    receive_.SetIV(iv);
    key[5] = 0x5A;
    send_.SetKey(key);
    send_.SetIV(iv);
}

// Encrypts the previous output once more in place, so the stream depends on every block before.
// The view points into that block and holds only until the next call for the same direction.
TByteView TChecksumCipher::Next(TSymmetricAlgorithm& cipher, TBytes& block, size_t count) {
    block.resize(count);
    cipher.Encrypt(block);
    return block;
}

}  // namespace lumaris
