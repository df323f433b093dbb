// Records: the envelopes in which everything travels over TLS.
//
//   type | version (2, big-endian) | length (2) | fragment
//
// A fragment holds at most 16384 bytes of text. Once keys are agreed on, it is encrypted and
// authenticated in one of the ways that Records.cpp lists.
#pragma once

#include <memory>
#include <optional>

#include "base/Waiting.h"
#include "crypto/CryptoUtil.h"
#include "tls/CipherSuites.h"
#include "transport/Vio.h"

namespace lumaris {

// What one direction of a connection is protected with.
class TProtection {
public:
    struct THeader {
        THxContentType Type;
        uint16_t Version;
    };

    virtual ~TProtection() = default;

    // Bytes that Seal may put in front of the text and behind it.
    virtual size_t Before() const = 0;
    virtual size_t Behind() const = 0;
    // Protects the text that stands `Before` bytes into the fragment, which has room for all,
    // and returns the fragment's length. The header's type becomes the one to send.
    virtual size_t Seal(THeader& header, uint64_t number, uint8_t* fragment, size_t textSize) = 0;
    // The text within the fragment. The header's type becomes the one that was sealed.
    // Raises EHxAlertError, always the same for whatever was tampered with.
    virtual std::span<uint8_t> Open(THeader& header, uint64_t number, std::span<uint8_t> fragment) = 0;
};

// The keys of one direction. `MacKey` is empty for ciphers that authenticate.
struct TRecordKeys {
    TSecretBytes MacKey, Key, IV;
};
std::unique_ptr<TProtection> MakeProtection(THxSSLProtocol protocol, const TCipherDefinition& suite,
                                            const TRecordKeys& keys);

// Reading and writing have nothing in common: two threads may do one each.
class TRecordLayer {
public:
    explicit TRecordLayer(TQVVio& transport) : transport_(transport) {}

    struct TRecord {
        THxContentType Type;
        std::span<uint8_t> Data;
    };
    // The next record, decrypted in place: valid until the next call. Nothing when the
    // transport ended, failed or took too long: it knows which. What has come of a record
    // is kept then, and the next call goes on.
    std::optional<TRecord> Read();
    bool HasBufferedData() const { return readEnd_ > readStart_; }

    // Write sends; Append only does when there is much to send. Both raise the transport's failure.
    void Append(THxContentType type, TByteView data);
    void Flush();
    void Write(THxContentType type, TByteView data) {
        Append(type, data);
        Flush();
    }

    // They count from 0 again.
    void SetReadProtection(std::unique_ptr<TProtection> protection);
    void SetWriteProtection(std::unique_ptr<TProtection> protection);
    uint64_t ReadCount() const { return readNumber_; }
    uint64_t WriteCount() const { return writeNumber_; }

    // The version that is written. TLS 1.3 begins with the first answer that says so.
    void SetProtocol(THxSSLProtocol protocol) { protocol_ = protocol; }

    // After it Read gives up, whatever the transport's own limit is.
    TDeadline Deadline;
    // Of the text in what is written: what the other end takes.
    size_t MaxFragmentLength = 16384;
    // ChangeCipherSpec means nothing in TLS 1.3, but may come unprotected in the handshake.
    bool AllowPlainChangeCipherSpec = false;

private:
    bool ReadMore(size_t wanted);

    TQVVio& transport_;
    THxSSLProtocol protocol_ = spTls1;

    std::unique_ptr<uint8_t[]> readBuffer_, writeBuffer_;
    size_t readStart_ = 0, readEnd_ = 0, writeEnd_ = 0;
    std::unique_ptr<TProtection> readProtection_, writeProtection_;
    uint64_t readNumber_ = 0, writeNumber_ = 0;
};

}  // namespace lumaris
