// Character sets of the direct protocol: their names and numbers, and the encodings that
// a session's text travels in.
#pragma once

#include <optional>

#include "base/Encoding.h"

namespace lumaris {

class TNetSvcCtx;

// The number of a character set by its name (upper case), -1 for "DEFAULT".
std::optional<int> FindCharset(std::string_view name);

// The code page of a character set; 0 for one that has none.
int CharsetIdToCodePage(int charsetId);

// Each UTF-16 unit as 1 and a byte or 2 and two bytes: the fixed-width Unicode CLOBs of
// servers before 10.1. Another tag raises EError.
class TOracleIntArrayEncoding final : public TEncoding {
public:
    static const TEncoding& Instance();

    void Decode(TByteView bytes, std::string& text) const override;
    void Encode(std::string_view text, TBytes& bytes) const override;
    void DecodeWide(TByteView bytes, std::u16string& text) const override;
    void EncodeWide(std::u16string_view text, TBytes& bytes) const override;
    size_t GetMaxByteCount(size_t charCount) const override { return charCount ? 3 * charCount : 3; }
    size_t GetMaxCharCount(size_t byteCount) const override { return byteCount / 2 + byteCount % 2; }

private:
    TOracleIntArrayEncoding() : TEncoding(-1, false) {}
};

// The character set UTF8 (871): a character beyond U+FFFF is two surrogates of three bytes
// each. Reading takes real UTF-8 too.
class TSurrogatesEncoding final : public TEncoding {
public:
    static const TEncoding& Instance();
    // Whether a text may differ from UTF-8, or a UTF-8 text from this; most don't.
    static bool MayHavePairs(TByteView text);
    static bool HasLongCharacters(TByteView utf8);

    void Decode(TByteView bytes, std::string& text) const override;
    void Encode(std::string_view text, TBytes& bytes) const override;
    size_t GetMaxByteCount(size_t charCount) const override { return 3 * charCount; }

private:
    TSurrogatesEncoding() : TEncoding(-1, false) {}
};

// The encodings of a session. What isn't national travels in the client's own character
// set, which passes through unchanged, as UTF-8 does.
const TEncoding& GetEncodingByCharsetId(const TNetSvcCtx& svc, int charsetId);
// ... except where that is UTF8, whose form of UTF-8 is its own.
const TEncoding& GetCharEncoding(const TNetSvcCtx& svc);
const TEncoding& GetNCharEncoding(const TNetSvcCtx& svc);

}  // namespace lumaris
