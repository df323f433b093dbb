#include "oracle/objects/Xml.h"

#include <istream>
#include <iterator>
#include <ostream>

#include "oravalues/CharsetIds.h"

namespace lumaris {

using namespace oci;

namespace {

enum : uint8_t { FromText = 1, FromClob = 2 };
constexpr size_t LongestText = 4000;  // bytes; longer documents travel as CLOBs

}  // namespace

void TOraXML::CheckKind(const TOraType& type) const {
    if (type.DataType != fdtXML) throw EError("Type of object must be XML");
}

// ---------------------------------------------------------------- blocks

// A parameter of a small block that has the server convert a document.
struct TOraXML::TParam {
    uint16_t Type;
    void* Value;  // the text, or the cell of a handle
    uint32_t Size = sizeof(void*);
};

// Client libraries can't make documents of UTF-16. Reading takes a block with any of them: the
// stream of documents is an entry of the direct protocol alone.
bool TOraXML::NeedsBlocks() const { return !IsDirect(*SvcCtx()) && SvcCtx()->Environment->Unicode; }

void TOraXML::RunBlock(std::string_view block, TParam input, TParam output) const {
    TOCIHandle statement = SvcCtx()->Environment->AllocHandle(HandleStmt);
    const bool unicode = SvcCtx()->Environment->Unicode;
    TOCIText text(block, unicode);
    constexpr uint32_t native = 1;
    Check(API().OCIStmtPrepare(statement.Get(), Err(), text.Data(), text.Size(), native, 0));
    int16_t notNull = 0;
    void* indicators[2] = {};
    void** indicator = indicators;
    for (const auto& [name, param] : {std::pair("1", input), std::pair("2", output)}) {
        const bool isDocument = param.Type == TypeObject;
        TOCIText placeholder(name, unicode);
        void* bind = nullptr;
        Check(API().OCIBindByName(statement.Get(), &bind, Err(), placeholder.Data(), int32_t(placeholder.Size()),
                                  isDocument ? nullptr : param.Value, isDocument ? 0 : int32_t(param.Size), param.Type,
                                  isDocument ? nullptr : &notNull, nullptr, nullptr, 0, nullptr, 0));
        if (isDocument) {
            auto** instance = static_cast<void**>(param.Value);
            if (*instance) Check(API().OCIObjectGetInd(Env(), Err(), *instance, indicator));
            Check(API().OCIBindObject(bind, Err(), OraType()->Descriptor, instance, nullptr, indicator++, nullptr));
        } else if (unicode) {
            SvcCtx()->SetAttr(bind, HandleBind, AttrCharsetId, uint16_t(CharsetUtf16));
        }
    }
    Check(API().OCIStmtExecute(SvcCtx()->Handle(), statement.Get(), Err(), 1, 0, nullptr, nullptr, 0));
}

// ---------------------------------------------------------------- text

std::string TOraXML::GetAsString() {
    if (state_ == Unread) ReadXML();
    return text_;
}

void TOraXML::SetAsString(std::string_view text) {
    if (!IsPart()) FreeObject();
    text_ = text;
    state_ = Set;
}

TVariant TOraXML::GetAsVariant() {
    if (GetIsNull()) return TNull{};
    return GetAsString();
}

bool TOraXML::GetIsNull() const { return state_ == Unread ? TOraObject::GetIsNull() : text_.empty(); }

void TOraXML::SetIsNull(bool) {
    SetAsString({});
    if (IsPart()) OwnPlace(ToRead).SetNull(true);
}

void TOraXML::Replace(TOraObject& source) {
    auto* document = dynamic_cast<TOraXML*>(&source);
    if (!document) throw EError("Type of object must be XML");
    SetAsString(document->GetAsString());
}

void TOraXML::CopyContents(const TOraObject& source) {
    const auto& document = static_cast<const TOraXML&>(source);
    const bool isForeign = document.SvcCtx() != SvcCtx();
    if (document.state_ == Set || (isForeign && document.state_ == Read)) SetAsString(document.text_);
}

void TOraXML::LoadFromStream(std::istream& stream) {
    SetAsString(std::string(std::istreambuf_iterator<char>(stream), {}));
    if (stream.bad()) throw EError("Cannot read the document");
}

void TOraXML::SaveToStream(std::ostream& stream) {
    if (!(stream << GetAsString())) throw EError("Cannot write the document");
}

void TOraXML::TakeInstance(void* instance) {
    TOraObject::TakeInstance(instance);
    state_ = Unread;
}

void TOraXML::FreeObject() {
    TOraObject::FreeObject();
    text_.clear();
    state_ = Unread;
}

void TOraXML::ReadXML() {
    text_.clear();
    void* instance = GetInstance();
    if (instance && !TOraObject::GetIsNull() && !IsDirect(*SvcCtx())) {
        auto lock = SvcCtx()->Lock();
        auto clob = MakeRef<TOraLob>(SvcCtx(), ltClob, SvcCtx()->Environment->Unicode);
        RunBlock("DECLARE XML SYS.XMLTYPE := :1; BEGIN :2 := XML.GetClobVal; END;", {TypeObject, &instance},
                 {TypeClob, clob->GetOCILobLocatorPtr()});
        clob->ReadLob();
        text_ = clob->GetAsString();
    } else if (instance && !TOraObject::GetIsNull()) {
        constexpr int64_t pieceSize = 65502;
        auto lock = SvcCtx()->Lock();
        void* stream = nullptr;
        Check(API().OCIDescriptorAlloc(Env(), &stream, DescriptorXmlStream, 0, nullptr));
        struct TClose {
            const TOraXML& Owner;
            void operator()(void* s) const {
                Owner.API().OCIPStreamClose(Owner.Err(), s);
                Owner.API().OCIDescriptorFree(s, DescriptorXmlStream);
            }
        };
        std::unique_ptr<void, TClose> owner(stream, TClose{*this});
        Check(API().OCIPStreamFromXMLType(Err(), stream, instance, 0));
        std::string bytes;
        for (int64_t size = pieceSize; size > 0;) {
            const size_t used = bytes.size();
            bytes.resize(used + pieceSize);
            size = pieceSize;
            Check(API().OCIPStreamRead(Err(), stream, bytes.data() + used, &size, 0));
            bytes.resize(used + size_t(size));
        }
        text_ = TextFromOCI(bytes.data(), bytes.size(), SvcCtx()->Environment->Unicode);
    }
    state_ = Read;
}

// ---------------------------------------------------------------- instances

// A document on the server, made of the text.
void* TOraXML::BuildInstance() {
    CheckType();
    auto lock = SvcCtx()->Lock();
    const bool unicode = SvcCtx()->Environment->Unicode;
    void* instance = nullptr;
    if (text_.empty()) {
        Check(API().OCIXMLTypeNew(SvcCtx()->Handle(), Err(), DurationSession, nullptr, 0, nullptr, 0, &instance));
        return instance;
    }
    TOCIText text(text_, unicode);
    const bool isShort = text.Size() <= LongestText && text_.size() <= LongestText;
    if (isShort && NeedsBlocks()) {
        RunBlock("DECLARE VAL VARCHAR2(4000) := :1; BEGIN :2 := XMLTYPE(TO_CLOB(VAL)); END;",
                 {TypeChar, text.Data(), text.Size()}, {TypeObject, &instance});
    } else if (isShort) {
        TInstance string;
        void* handle = nullptr;
        Check(API().OCIObjectNew(Env(), Err(), SvcCtx()->Handle(), tcString, nullptr, nullptr, DurationSession, true,
                                 &handle));
        string.Own(SvcCtx(), handle);
        Check(API().OCIStringAssignText(Env(), Err(), text.Data(), text.Size(), string.Cell()));
        Check(API().OCIXMLTypeCreateFromSrc(SvcCtx()->Handle(), Err(), DurationSession, FromText, string.Get(), 0,
                                            &instance));
    } else {
        auto clob = MakeRef<TOraLob>(SvcCtx(), ltClob, unicode);
        clob->CreateTemporary();
        clob->SetAsString(text_);
        clob->WriteLob();
        instance = BuildFromClob(*clob);
    }
    return instance;
}

void* TOraXML::BuildFromClob(TOraLob& clob) {
    void* instance = nullptr;
    if (NeedsBlocks()) {
        RunBlock("DECLARE VAL CLOB := :1; BEGIN :2 := XMLTYPE(VAL); END;", {TypeClob, clob.GetOCILobLocatorPtr()},
                 {TypeObject, &instance});
    } else {
        Check(API().OCIXMLTypeCreateFromSrc(SvcCtx()->Handle(), Err(), DurationSession, FromClob,
                                            clob.GetOCILobLocator(), 0, &instance));
    }
    return instance;
}

void TOraXML::AllocObject() {
    CheckType();
    if (IsPart()) {
        OwnPlace(ToCreate);
    } else if (!instance_) {
        instance_.Own(SvcCtx(), BuildInstance());
        state_ = Read;
    }
}

// As a part of another value it has an instance there, which takes the new document.
void TOraXML::SendContents() {
    if (!IsPart() || state_ != Set) return;
    if (text_.empty()) return OwnPlace(ToRead).SetNull(true);
    TInstance document(SvcCtx(), BuildInstance());
    const TOraPlace place = OwnPlace(ToSet);
    state_ = Read;
    if (!place.Handle()) return Store<void*>(place.Slot, document.Release());
    Check(API().OCIObjectCopy(Env(), Err(), SvcCtx()->Handle(), document.Get(), nullptr, place.Handle(), nullptr,
                              OraType()->Descriptor, DurationSession, 0));
}

void TOraXML::LoadFromLob(TOraLob& clob) {
    FreeObject();
    CheckType();
    auto lock = SvcCtx()->Lock();
    TakeInstance(BuildFromClob(clob));
    ReadXML();
}

// ---------------------------------------------------------------- operations

void TOraXML::TakeResult(TOraXML& target, void* instance) {
    target.SetSvcCtx(SvcCtx());
    target.TakeInstance(instance);
}

void TOraXML::Extract(TOraXML& target, std::string_view xpath, std::string_view namespaces) {
    AllocObject();
    if (GetIsNull()) return target.SetIsNull(true);
    const bool unicode = SvcCtx()->Environment->Unicode;
    TOCIText path(xpath, unicode), map(namespaces, unicode);
    void* result = nullptr;
    Check(API().OCIXMLTypeExtract(Err(), GetInstance(), DurationSession, path.Data(), path.Size(), map.Data(),
                                  map.Size(), &result));
    TakeResult(target, result);
}

void TOraXML::Transform(TOraXML& stylesheet, TOraXML& target) {
    AllocObject();
    if (GetIsNull()) return target.SetIsNull(true);
    stylesheet.AllocObject();
    void* result = nullptr;
    Check(API().OCIXMLTypeTransform(Err(), DurationSession, GetInstance(), stylesheet.GetInstance(), &result));
    TakeResult(target, result);
}

bool TOraXML::Exists(std::string_view xpath, std::string_view namespaces) {
    const uint16_t version = SvcCtx() ? SvcCtx()->Home.Version() : 0;
    if (version == 9201 || version >= 10102) throw EError("Function not supported");
    AllocObject();
    const bool unicode = SvcCtx()->Environment->Unicode;
    TOCIText path(xpath, unicode), map(namespaces, unicode);
    uint32_t exists = 0;
    Check(API().OCIXMLTypeExists(Err(), GetInstance(), path.Data(), path.Size(), map.Data(), map.Size(), &exists));
    return exists;
}

bool TOraXML::Validate(std::string_view schemaUrl) {
    AllocObject();
    TOCIText url(schemaUrl, SvcCtx()->Environment->Unicode);
    uint32_t valid = 0;
    Check(API().OCIXMLTypeValidate(Err(), GetInstance(), url.Data(), url.Size(), &valid));
    return valid;
}

bool TOraXML::IsSchemaBased() {
    AllocObject();
    uint32_t result = 0;
    Check(API().OCIXMLTypeIsSchemaBased(Err(), GetInstance(), &result));
    return result;
}

void TOraXML::GetSchema(TOraXML& schema, std::string& url, std::string& rootElement) {
    AllocObject();
    if (GetIsNull()) return schema.SetIsNull(true);
    void *result = nullptr, *urlText = nullptr, *rootText = nullptr;
    uint32_t urlSize = 0, rootSize = 0;
    Check(API().OCIXMLTypeGetSchema(Err(), GetInstance(), &result, &urlText, &urlSize, &rootText, &rootSize));
    const bool unicode = SvcCtx()->Environment->Unicode;
    url = TextFromOCI(urlText, urlSize, unicode);
    rootElement = TextFromOCI(rootText, rootSize, unicode);
    TakeResult(schema, result);
}

}  // namespace lumaris
