// Text in other character sets than UTF-8: UTF-16 and code pages, by their numbers.
//
// An encoding is shared by all threads and lives as long as the process. There is one
// object for each code page: `&encoding == &TEncoding::UTF8()` tells a caller, once for a
// column, that bytes are the text already.
//
// Nothing here fails for bad data: what has no character, or none in the code page,
// becomes "?".
#pragma once

#include <string>
#include <string_view>

#include "base/Bytes.h"

namespace lumaris {

class TEncoding {
public:
    static const TEncoding& UTF8();
    static const TEncoding& Default() { return UTF8(); }
    static const TEncoding& Unicode();                  // UTF-16, low byte first
    static const TEncoding& BigEndianUnicode();         // UTF-16, high byte first
    static const TEncoding& ANSI();                     // the Windows code page of LANG's language
    static const TEncoding& ASCII() { return ANSI(); }  // other characters still pass

    // 1200, 1201, 20127 and 65001 are the ones above. Raises EConvertError for a code page
    // that neither this system nor iconv knows.
    static const TEncoding& Get(int codePage);
    // By a name such as "latin1" in any letter case. UTF-8 for one that isn't known.
    static const TEncoding& GetByName(std::string_view name);

    virtual ~TEncoding() = default;
    int CodePage() const { return codePage_; }
    bool IsSingleByte() const { return isSingleByte_; }

    // Append to `text` and to `bytes`.
    virtual void Decode(TByteView bytes, std::string& text) const = 0;
    virtual void Encode(std::string_view text, TBytes& bytes) const = 0;
    virtual void DecodeWide(TByteView bytes, std::u16string& text) const;
    virtual void EncodeWide(std::u16string_view text, TBytes& bytes) const;

    // What that many UTF-16 units, or bytes, can become at the most.
    virtual size_t GetMaxByteCount(size_t charCount) const { return charCount; }
    virtual size_t GetMaxCharCount(size_t byteCount) const { return byteCount; }

    std::string GetString(TByteView bytes) const;
    std::u16string GetWideString(TByteView bytes) const;
    TBytes GetBytes(std::string_view text) const;
    TBytes GetBytesWide(std::u16string_view text) const;

    // A plain copy when both are the same object.
    static TBytes Convert(const TEncoding& from, const TEncoding& to, TByteView bytes);

protected:
    TEncoding(int codePage, bool isSingleByte) : codePage_(codePage), isSingleByte_(isSingleByte) {}

private:
    int codePage_;
    bool isSingleByte_;
};

// The Windows code page of a locale's name, such as "ru_RU.UTF-8": 1252 when its language
// has none of its own.
int AnsiCodePage(std::string_view locale);

}  // namespace lumaris
