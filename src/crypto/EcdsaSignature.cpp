#include "crypto/EcdsaSignature.h"

#include "base/HxErrors.h"

namespace lumaris {

namespace {

constexpr uint8_t TagInteger = 0x02, TagSequence = 0x30;

// As a signed number: with a zero in front when the top bit is set.
TBytes SignedBytes(const TBigInteger& value) {
    TBytes bytes = value.GetBytes();
    if (bytes[0] & 0x80) bytes.insert(bytes.begin(), 0);
    return bytes;
}

void AppendDer(TBytes& out, uint8_t tag, TByteView content) {
    out.push_back(tag);
    if (content.size() >= 0x80) out.push_back(0x81);
    out.push_back(uint8_t(content.size()));  // signatures stay below 256 bytes
    out.insert(out.end(), content.begin(), content.end());
}

// Takes the next element with this tag off the front.
TByteView TakeDer(TByteView& bytes, uint8_t tag) {
    size_t header = 2;
    if (bytes.size() < 3 || bytes[0] != tag) throw EHxError(heWrongDataFormat);
    size_t size = bytes[1];
    if (size == 0x81 && bytes[2] >= 0x80) {
        size = bytes[2];
        header = 3;
    } else if (size >= 0x80) {
        throw EHxError(heWrongDataFormat);
    }
    if (size > bytes.size() - header) throw EHxError(heWrongDataFormat);
    TByteView content = bytes.subspan(header, size);
    bytes = bytes.subspan(header + size);
    return content;
}

TBigInteger TakeInteger(TByteView& bytes) {
    TByteView content = TakeDer(bytes, TagInteger);
    bool negative = !content.empty() && (content[0] & 0x80);
    bool tooLong = content.size() > 1 && content[0] == 0 && !(content[1] & 0x80);
    if (content.empty() || negative || tooLong) throw EHxError(heWrongDataFormat);
    return TBigInteger::CreateFromBytes(content);
}

}  // namespace

TBytes TEcdsaSignature::ToDer() const {
    TBytes content, result;
    AppendDer(content, TagInteger, SignedBytes(R));
    AppendDer(content, TagInteger, SignedBytes(S));
    AppendDer(result, TagSequence, content);
    return result;
}

TEcdsaSignature TEcdsaSignature::FromDer(TByteView bytes) {
    TByteView content = TakeDer(bytes, TagSequence);
    TEcdsaSignature result{TakeInteger(content), TakeInteger(content)};
    if (!content.empty() || !bytes.empty()) throw EHxError(heWrongDataFormat);
    return result;
}

TBytes TEcdsaSignature::ToSsh() const {
    TBytes result;
    for (const TBigInteger* number : {&R, &S}) {
        TBytes bytes = number->IsZero() ? TBytes() : SignedBytes(*number);
        result.resize(result.size() + 4);
        StoreBE<uint32_t>(result.data() + result.size() - 4, uint32_t(bytes.size()));
        result.insert(result.end(), bytes.begin(), bytes.end());
    }
    return result;
}

TEcdsaSignature TEcdsaSignature::FromSsh(TByteView bytes) {
    auto take = [&] {
        size_t size = bytes.size() < 4 ? SIZE_MAX : LoadBE<uint32_t>(bytes.data());
        if (size == SIZE_MAX || size > bytes.size() - 4) throw EHxError(heUnexpectedEOP);
        TBigInteger number = TBigInteger::CreateFromBytes(bytes.subspan(4, size));
        bytes = bytes.subspan(4 + size);
        return number;
    };
    TBigInteger r = take();
    return {std::move(r), take()};
}

}  // namespace lumaris
