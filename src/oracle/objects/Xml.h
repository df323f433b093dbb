// XMLTYPE values.
#pragma once

#include <iosfwd>

#include "oracle/objects/Object.h"

namespace lumaris {

// A document as text. It is read from the server when somebody asks for it, and a new one is
// built there when the value is sent: it can be set before the value has a type or a session. An
// empty text is NULL.
class TOraXML final : public TOraObject {
public:
    using TOraObject::TOraObject;

    std::string GetAsString();
    std::u16string GetAsWideString() { return Utf8ToUtf16(GetAsString()); }
    void SetAsString(std::string_view text);
    void SetAsWideString(std::u16string_view text) { SetAsString(Utf16ToUtf8(text)); }
    TVariant GetAsVariant() override;
    void SetAsVariant(const TVariant& value) override { SetAsString(value.AsText()); }

    void ReadXML();                             // again, from the instance
    void LoadFromLob(TOraLob& clob);            // of a text on the server
    void LoadFromStream(std::istream& stream);  // to its end
    void SaveToStream(std::ostream& stream);

    void AllocObject() override;
    void FreeObject() override;
    bool GetIsNull() const override;
    void SetIsNull(bool) override;  // null either way
    void TakeInstance(void* instance) override;

    // What the server's own document can do, by way of a client library; direct sessions raise
    // "OCI function is not linked". Namespaces are a map such as xmlns:a="urn:a".
    void Extract(TOraXML& target, std::string_view xpath, std::string_view namespaces = {});
    void Transform(TOraXML& stylesheet, TOraXML& target);
    // EError "Function not supported" with the releases that can't do it.
    bool Exists(std::string_view xpath, std::string_view namespaces = {});
    bool Validate(std::string_view schemaUrl);
    bool IsSchemaBased();
    void GetSchema(TOraXML& schema, std::string& url, std::string& rootElement);

protected:
    std::string_view TypeName() const override { return "SYS.XMLTYPE"; }
    void CheckKind(const TOraType& type) const override;
    bool HasContents() const override { return state_ == Set && !text_.empty(); }
    void ClearContents() override { SetAsString({}); }
    void Replace(TOraObject& source) override;
    void CopyContents(const TOraObject& source) override;
    void LoadContents() override { GetAsString(); }
    void SendContents() override;
    void ReadBack() override { state_ = Unread; }

private:
    struct TParam;
    bool NeedsBlocks() const;
    void RunBlock(std::string_view block, TParam input, TParam output) const;
    void* BuildInstance();
    void* BuildFromClob(TOraLob& clob);
    void TakeResult(TOraXML& target, void* instance);

    enum TState : uint8_t {
        Unread,  // the instance knows
        Read,    // both are the same
        Set,     // the text is newer
    };
    TState state_ = Unread;
    std::string text_;
};

}  // namespace lumaris
