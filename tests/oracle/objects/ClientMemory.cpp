// Objects in the memory of a client library: C structures, whose layout the code above has to know.
// The library is a scripted table over the structures below.
#include <gtest/gtest.h>

#include <cstring>
#include <list>
#include <set>

#include "base/Text.h"
#include "oracle/objects/AnyData.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Xml.h"

namespace lumaris {
namespace {

// create type tag as object (no number, word varchar2(10))
// create type tags as table of tag
// create type note as object (text varchar2(10)) not final
// create type item as object (id number, name varchar2(20), since date, made timestamp, body clob, price
// binary_double, home tag, old tags, extra note)
struct TNumber {
    // An Oracle number takes 22 bytes: a length, an exponent and up to 20 digits to base 100.
    uint8_t Bytes[22];
};
struct TDay {
    int16_t Year;
    uint8_t Month, Day, Hour, Minute, Second;
};
// The number takes 22 bytes, so on a 64 bit platform the pointer starts at 24; DataSize has to
// count this padding too.
struct TTag {
    TNumber No;
    std::string* Word;
};
struct TNote {
    std::string* Text;
};
struct TMoment {
    int16_t Year;
    uint8_t Month, Day, Hour, Minute, Second;
    uint32_t Nanoseconds;
};
// The members follow the parts of Item in order, since offsets have to come out the same from the
// described attributes. Home lies inline because TAG is final. NOTE is not final, so Extra is a
// pointer: a subtype might need more room.
struct TItem {
    TNumber Id;
    std::string* Name;
    TDay Since;
    TMoment* Made;
    std::string* Body;  // a locator
    double Price;
    TTag Home;
    struct TTags* Old;
    TNote* Extra;
};
// Own tells whether the object as a whole is null, the others do so for its attributes: 0 for a
// value, -1 for null.
struct TTagNulls {
    int16_t Own, No, Word;
};
// An inline object brings its whole null structure along, so Home takes three entries, while Old
// and Extra take one each. That makes 7 + 3 + 2 = 12 indicators, or 24 bytes, the count given to
// Item below.
struct TItemNulls {
    int16_t Own, Id, Name, Since, Made, Body, Price;
    TTagNulls Home;
    int16_t Old, Extra;
};
struct TTags {
    int16_t Null = -1;
    // A list keeps its elements in place when it grows, so addresses given out by GetElement stay
    // good after an append.
    std::list<std::pair<TTag, TTagNulls>> Elements;
};

struct TType;
// An attribute of an object or the element of a collection. Size is set for texts, Type for parts
// that are themselves objects or collections.
struct TPart {
    const char* Name;
    uint16_t Code;
    uint16_t Size = 0;
    const TType* Type = nullptr;
};
struct TType {
    const char* Name;
    uint16_t Code;
    std::vector<TPart> Parts;
    bool IsFinal = true;
    // Size is the memory New sets aside for an object, Indicators the number of two-byte entries
    // in its null structure.
    size_t Size = 0, Indicators = 1;
};
const TType Tag{"TAG", 108, {{"NO", 2}, {"WORD", 9, 10}}, true, sizeof(TTag), 3};
// The nameless part is the element. No Size is needed, as New makes a TTags for code 122.
const TType Tags{"TAGS", 122, {{"", 108, 0, &Tag}}};
const TType Note{"NOTE", 108, {{"TEXT", 9, 10}}, false, sizeof(TNote), 2};
// An ANYDATA: the memory of an object with its null structure.
struct TAny {
    const TType* Type = nullptr;
    // A byte copy of the object, so the strings it points to are shared with the source.
    TBytes Value;
    std::vector<int16_t> Nulls;
};
const TType Any{"ANYDATA", 58, {}, true, sizeof(void*)};
const TType Item{"ITEM",
                 108,
                 {{"ID", 2},
                  {"NAME", 9, 20},
                  {"SINCE", 12},
                  {"MADE", 187},
                  {"BODY", 112},
                  {"PRICE", 101},
                  {"HOME", 108, 0, &Tag},
                  {"OLD", 122, 0, &Tags},
                  {"EXTRA", 108, 0, &Note}},
                 true,
                 sizeof(TItem),
                 sizeof(TItemNulls) / 2};

// Plays the client library for a test. The constructor fills a table of functions and registers it
// as an Oracle home, whose service context the tests use; types are then described through AttrGet
// and instances made by New. Tests declare it before their objects, so that those are gone before
// it goes.
struct TLibrary {
    // The functions in the table can't capture anything, so they find the library here. This
    // allows for one library at a time.
    static inline TLibrary* library;
    std::map<void*, std::vector<int16_t>> Instances;  // with their null structures
    std::set<uint32_t> Asked;                         // attributes of descriptions
    // Keeps what Make creates until the library goes; shared_ptr<void> remembers how to destroy
    // the real type. An instance's memory thus outlives OCIObjectFree.
    std::list<std::shared_ptr<void>> Memory;
    TSvcCtxRef SvcCtx;
    // False below 8100, where names come with size 0 and their end has to be found by the closing
    // zero.
    const bool TellsSizes;  // of texts

    template <class T, class... Args>
    static T* Make(Args&&... args) {
        auto made = std::make_shared<T>(std::forward<Args>(args)...);
        library->Memory.push_back(made);
        return made.get();
    }

    // What a describe or parameter handle stands for.
    struct TNode {
        const TType* Type;
        // Null while the node stands for the type itself.
        const TPart* Part;
    };
    // A list, since the addresses of its nodes are handed out as handles and must not move.
    std::list<TNode> Nodes;

    // Notes which attribute was asked for and answers it from the node. The width written has to
    // suit the caller's variable: two bytes for codes and counts, one for AttrIsFinalType, a
    // pointer for names and handles. Attributes without a case of their own get a two-byte 0.
    static int32_t AttrGet(void* target, uint32_t, void* value, uint32_t* size, uint32_t attribute, void*) {
        library->Asked.insert(attribute);
        const auto& node = *static_cast<TNode*>(target);
        auto text = [&](const char* name) {
            Store<const void*>(value, name);
            if (size) *size = library->TellsSizes ? uint32_t(std::strlen(name)) : 0;
        };
        auto handle = [&](const TPart* part) { Store<void*>(value, &library->Nodes.emplace_back(node.Type, part)); };
        const TType& type = *node.Type;
        const TPart* part = node.Part;
        switch (attribute) {
            case oci::AttrParam:
            case oci::AttrListTypeAttrs: handle(nullptr); break;
            case oci::AttrCollectionElement: handle(&type.Parts[0]); break;
            case oci::AttrTypeCode: Store<uint16_t>(value, part ? part->Code : type.Code); break;
            case oci::AttrName: text(part ? part->Name : type.Name); break;
            // Needs a part with a Type, that is an object or a collection.
            case oci::AttrTypeName: text(part->Type->Name); break;
            case oci::AttrSchemaName: text(type.Code == 58 ? "SYS" : "SCOTT"); break;
            case oci::AttrSupertypeName: text(""); break;
            case oci::AttrIsFinalType: Store<uint8_t>(value, type.IsFinal); break;
            case oci::AttrNumTypeAttrs: Store<uint16_t>(value, uint16_t(type.Parts.size())); break;
            case oci::AttrCollectionTypeCode: Store<uint16_t>(value, 248); break;
            case oci::AttrDataSize: Store<uint16_t>(value, part->Size); break;
            default: Store<uint16_t>(value, 0);
        }
        return oci::Success;
    }

    static int32_t New(void*, void*, const void*, uint16_t, void* type, void*, uint16_t, int32_t, void** instance) {
        const auto& made = *static_cast<TType*>(type);
        *instance = made.Code == 122 ? static_cast<void*>(Make<TTags>()) : Make<TBytes>(made.Size)->data();
        // Every indicator starts at -1, so a new instance is null until something is set.
        library->Instances[*instance].assign(made.Indicators, -1);
        return oci::Success;
    }

    static int32_t GetElement(void*, void*, const void* collection, int32_t index, int32_t* exists, void** element,
                              void** indicator) {
        auto& elements = static_cast<TTags*>(const_cast<void*>(collection))->Elements;
        *exists = size_t(index) < elements.size();
        // A missing element is no error: the call succeeds, and exists alone tells. The cast to
        // size_t above makes a negative index huge, so it counts as missing too.
        if (!*exists) return oci::Success;
        auto found = std::next(elements.begin(), index);
        *element = &found->first;
        *indicator = &found->second;
        return oci::Success;
    }

    explicit TLibrary(uint16_t version) : TellsSizes(version >= 8100) {
        library = this;
        TOciTable t;
        // Which call makes the environment depends on the client's release, so the table has
        // several. The library itself serves as the handle.
        t.OCIInitialize = [](uint32_t, const void*, void*, void*, void*) -> int32_t { return oci::Success; };
        t.OCIEnvInit = [](void** env, uint32_t, size_t, void**) -> int32_t {
            *env = library;
            return oci::Success;
        };
        t.OCIEnvNlsCreate = [](void** env, uint32_t, void*, void*, void*, void*, size_t, void**, uint16_t,
                               uint16_t) -> int32_t {
            *env = library;
            return oci::Success;
        };
        t.OCIEnvCreate = [](void** env, uint32_t, const void*, void*, void*, void*, size_t, void**) -> int32_t {
            *env = library;
            return oci::Success;
        };
        // A handle of whatever kind is a node, without a type until OCIDescribeAny gives it one.
        // Nodes owns them, so freeing does nothing.
        t.OCIHandleAlloc = [](const void*, void** handle, uint32_t, size_t, void**) -> int32_t {
            *handle = &library->Nodes.emplace_back();
            return oci::Success;
        };
        t.OCIHandleFree = [](void*, uint32_t) -> int32_t { return oci::Success; };
        t.OCIAttrGet1 = AttrGet;
        // The schema is ignored and the name compared exactly, so a test that asks for item relies
        // on the name arriving here as ITEM.
        t.OCITypeByName = [](void*, void*, const void*, const void*, uint32_t, const void* name, uint32_t size,
                             const void*, uint32_t, uint16_t, int32_t, void** type) -> int32_t {
            for (const TType* known : {&Tag, &Tags, &Note, &Item, &Any})
                if (std::string_view(static_cast<const char*>(name), size) == known->Name)
                    *type = const_cast<TType*>(known);
            return oci::Success;
        };
        t.OCIDescribeAny = [](void*, void*, void* type, uint32_t, uint8_t, uint8_t, uint8_t, void* handle) -> int32_t {
            static_cast<TNode*>(handle)->Type = static_cast<TType*>(type);
            return oci::Success;
        };
        // Positions count from 1, Parts from 0.
        t.OCIParamGet = [](const void* list, uint32_t, void*, void** param, uint32_t position) -> int32_t {
            const TType* type = static_cast<const TNode*>(list)->Type;
            *param = &library->Nodes.emplace_back(type, &type->Parts[position - 1]);
            return oci::Success;
        };
        t.OCIObjectNew = New;
        t.OCIObjectGetInd = [](void*, void*, void* instance, void** indicator) -> int32_t {
            *indicator = library->Instances.at(instance).data();
            return oci::Success;
        };
        // Freeing an instance twice, or one that is unknown, is an error.
        t.OCIObjectFree = [](void*, void*, void* instance, uint16_t) -> int32_t {
            return library->Instances.erase(instance) ? oci::Success : oci::Error;
        };
        // Strings stay shared: nothing here changes them in place. Nested tables are left out.
        t.OCIObjectCopy = [](void*, void*, const void*, void* source, void*, void* target, void*, void*, uint16_t,
                             uint8_t) -> int32_t {
            // The struct assignment alone would leave both items pointing to one TTags, and a
            // change to either would show in the other. The target therefore keeps its own table,
            // whose elements have to come through the collection functions.
            TTags* old = static_cast<TItem*>(target)->Old;
            *static_cast<TItem*>(target) = *static_cast<TItem*>(source);
            static_cast<TItem*>(target)->Old = old;
            library->Instances[target] = library->Instances[source];
            return oci::Success;
        };
        // Makes a new string each time, since the old one may be shared with a copied item.
        t.OCIStringAssignText = [](void*, void*, const void* text, uint32_t size, void** string) -> int32_t {
            *string = Make<std::string>(static_cast<const char*>(text), size);
            return oci::Success;
        };
        t.OCIStringPtr = [](void*, const void* string) -> void* {
            return const_cast<char*>(static_cast<const std::string*>(string)->data());
        };
        t.OCIStringSize = [](void*, const void* string) {
            return uint32_t(static_cast<const std::string*>(string)->size());
        };
        t.OCICollSize = t.OCITableSize = [](void*, void*, const void* collection, int32_t* size) -> int32_t {
            *size = int32_t(static_cast<const TTags*>(collection)->Elements.size());
            return oci::Success;
        };
        t.OCICollGetElem = GetElement;
        t.OCICollAppend = [](void*, void*, const void* element, const void* indicators, void* collection) -> int32_t {
            static_cast<TTags*>(collection)->Elements.emplace_back(Load<TTag>(element), Load<TTagNulls>(indicators));
            return oci::Success;
        };
        t.OCICollAssign = [](void*, void*, const void* source, void* target) -> int32_t {
            static_cast<TTags*>(target)->Elements = static_cast<const TTags*>(source)->Elements;
            return oci::Success;
        };
        // Copies the value together with its whole null structure, two bytes for each of
        // shape.Indicators, so six for TAG. The caller has to pass all of them and not just the
        // object's own.
        t.OCIAnyDataConvert = [](void*, void*, uint16_t, void* type, uint16_t, const void* indicators,
                                 const void* value, uint32_t, void** any) -> int32_t {
            const auto& shape = *static_cast<TType*>(type);
            auto *bytes = static_cast<const uint8_t*>(value), *nulls = static_cast<const uint8_t*>(indicators);
            TAny made{&shape, TBytes(bytes, bytes + shape.Size), std::vector<int16_t>(shape.Indicators)};
            std::memcpy(made.Nulls.data(), nulls, 2 * shape.Indicators);
            *any = Make<TAny>(std::move(made));
            library->Instances[*any] = {0};
            return oci::Success;
        };
        t.OCIAnyDataGetType = [](void*, void*, void* any, uint16_t* code, void** type) -> int32_t {
            *code = 108;
            *type = const_cast<TType*>(static_cast<TAny*>(any)->Type);
            return oci::Success;
        };
        // Gives out the held memory itself, not a copy.
        t.OCIAnyDataAccess = [](void*, void*, void* any, uint16_t, void*, void* indicators, void* value,
                                uint32_t* size) -> int32_t {
            auto& held = *static_cast<TAny*>(any);
            Store<void*>(indicators, held.Nulls.data());
            Store<void*>(value, held.Value.data());
            *size = uint32_t(held.Value.size());
            return oci::Success;
        };
        t.OCIDescriptorAlloc = [](const void*, void** descriptor, uint32_t type, size_t, void**) -> int32_t {
            // Any descriptor but a timestamp is treated as a lob locator, played by a string with
            // the contents.
            if (type == oci::DescriptorTimeStamp) *descriptor = Make<TMoment>();
            else *descriptor = Make<std::string>();
            return oci::Success;
        };
        t.OCIDescriptorFree = [](void*, uint32_t) -> int32_t { return oci::Success; };
        t.OCIDateTimeConstruct = [](void*, void*, void* moment, int16_t year, uint8_t month, uint8_t day, uint8_t hour,
                                    uint8_t minute, uint8_t second, uint32_t nanoseconds, const void*,
                                    size_t) -> int32_t {
            if (!moment) return oci::InvalidHandle;
            *static_cast<TMoment*>(moment) = {year, month, day, hour, minute, second, nanoseconds};
            return oci::Success;
        };
        // Copies the contents, so source and target are independent afterwards. The target needs a
        // descriptor of its own before the call.
        t.OCILobAssign = [](void*, void*, const void* source, void** target) -> int32_t {
            *static_cast<std::string*>(*target) = *static_cast<const std::string*>(source);
            return oci::Success;
        };
        t.OCILobLocatorIsInit = [](void*, void*, const void*, int32_t* isInit) -> int32_t {
            *isInit = 1;
            return oci::Success;
        };
        t.OCILobCreateTemporary = [](void*, void*, void*, uint16_t, uint8_t, uint8_t, int32_t, uint16_t) -> int32_t {
            return oci::Success;
        };
        t.OCILobFreeTemporary = [](void*, void*, void*) -> int32_t { return oci::Success; };
        // Offset and piece are ignored and the contents replaced, so a text has to arrive in one
        // write.
        t.OCILobWrite = [](void*, void*, void* lob, uint32_t*, uint32_t, void* buffer, uint32_t size, uint8_t, void*,
                           void*, uint16_t, uint8_t) -> int32_t {
            static_cast<std::string*>(lob)->assign(static_cast<char*>(buffer), size);
            return oci::Success;
        };
        auto home = TOracleHomes::Instance().AddHome(std::make_shared<TOracleHome>("memory", t, version));
        SvcCtx = std::make_shared<TOCISvcCtx>(home->GetEnvironment(false), false, false);
        SvcCtx->AllocHandle();
    }
    ~TLibrary() {
        // Types go first, while the context they were read with still lives, then the homes, so
        // that the next library can start with another version.
        TOraType::ClearTypes(*SvcCtx, false);
        TOracleHomes::Instance().ReleaseAll();
    }
};

TEST(ObjectsOfClients, AreStructures) {
    TLibrary library(19300);
    auto type = TOraType::Get(library.SvcCtx, "item");
    // Both sizes have to include what the compiler adds for alignment; if they are off, the values
    // below land in the wrong members.
    EXPECT_EQ(type->DataSize, int32_t(sizeof(TItem)));
    EXPECT_EQ(type->IndicatorSize, int32_t(sizeof(TItemNulls)));

    auto value = MakeRef<TOraObject>(library.SvcCtx, type);
    EXPECT_TRUE(value->GetIsNull());
    value->SetAttrAsInteger("id", 7);
    value->SetAttrAsString("name", "lamp");
    value->SetAttrAsDateTime("since", ToDateTime({2024, 2, 29, 1, 2, 3, 0}));
    TOCIDateTime moment(dtTimeStamp);
    moment.Construct(2025, 12, 31, 23, 59, 58, 5000, "");
    value->SetAttrAsTimeStamp("made", moment);
    value->SetAttrAsFloat("price", 2.5);
    value->SetAttrAsString("home.word", "new");
    // Writing to index 1 of an empty table makes it two long and leaves element 0 null.
    value->SetAttrAsInteger("old[1].no", 3);
    value->SetAttrAsString("extra.text", "more");
    value->GetAttrAsLob("body").SetAsString("contents");
    value->BeforeBind(library.SvcCtx);

    const auto& item = *static_cast<TItem*>(value->GetInstance());
    auto& nulls = *reinterpret_cast<TItemNulls*>(library.Instances.at(value->GetInstance()).data());
    // In Oracle's form 7 has length 2: an exponent byte and one digit, stored as 8 because 1 is
    // added to it.
    EXPECT_EQ(item.Id.Bytes[0], 2);
    EXPECT_EQ(item.Id.Bytes[2], 8);
    EXPECT_EQ(*item.Name, "lamp");
    // Checks two fields at once: 2024 * 100 + 29.
    EXPECT_EQ(item.Since.Year * 100 + item.Since.Day, 202429);
    EXPECT_EQ(item.Made->Year * 100 + item.Made->Second, 202558);
    EXPECT_EQ(*item.Body, "contents");
    EXPECT_EQ(item.Price, 2.5);
    EXPECT_EQ(*item.Home.Word, "new");
    // Setting home.word makes Home as a whole not null, but its number was not set and stays null.
    EXPECT_EQ(nulls.Home.Own, 0);
    EXPECT_EQ(nulls.Home.No, -1);
    EXPECT_EQ(item.Old->Elements.size(), 2u);
    EXPECT_EQ(item.Old->Elements.front().second.Own, -1);
    EXPECT_EQ(*item.Extra->Text, "more");

    // And back, also from a copy.
    auto copy = MakeRef<TOraObject>(library.SvcCtx, type);
    copy->Assign(*value);
    // Made null in the source after the copy was taken. The source then reads as empty although
    // its string is still there, and the copy keeps lamp, so the null structure was copied and not
    // shared.
    nulls.Name = -1;
    for (auto& each : {value, copy}) {
        EXPECT_EQ(each->GetAttrAsInteger("id"), 7);
        EXPECT_EQ(each->GetAttrAsString("name"), each == copy ? "lamp" : "");
        EXPECT_EQ(each->GetAttrAsString("home.word"), "new");
        EXPECT_EQ(each->GetAttrAsArray("old").GetSize(), 2);
        EXPECT_EQ(each->GetAttrAsInteger("old[1].no"), 3);
        EXPECT_TRUE(each->GetAttrIsNull("old[0]"));
        EXPECT_EQ(each->GetAttrAsString("extra.text"), "more");
    }
}

TEST(ObjectsOfClients, GoIntoAnyDataWithTheirNullStructure) {
    TLibrary library(19300);
    auto tag = MakeRef<TOraObject>(library.SvcCtx, TOraType::Get(library.SvcCtx, "tag"));
    tag->SetAttrAsInteger("no", 5);
    auto any = MakeRef<TOraAnyData>(library.SvcCtx);
    any->SetAsOraObject(*tag);
    // In order the object, NO and WORD: the object and its number are there, the word was not set.
    EXPECT_EQ(static_cast<TAny*>(any->GetInstance())->Nulls, (std::vector<int16_t>{0, 0, -1}));
    TOraObject& held = any->GetAsOraObject();
    EXPECT_EQ(held.GetAttrAsInteger("no"), 5);
    EXPECT_TRUE(held.GetAttrIsNull("word"));
    // A change to the object taken out has to be in the ANYDATA after BeforeBind. The instance is
    // fetched again below, as OCIAnyDataConvert makes a new TAny.
    held.SetAttrAsString("word", "new");
    any->BeforeBind(library.SvcCtx);
    EXPECT_EQ(static_cast<TAny*>(any->GetInstance())->Nulls, (std::vector<int16_t>{0, 0, 0}));
}

// Clients before release 9 have no subtypes, character sets or timestamps to tell of.
TEST(ObjectsOfClients, OfRelease8AreAskedForWhatTheyKnow) {
    {
        // In a block of its own, so that this library is gone before the next one takes over the
        // static pointer. At 8050 sizes come as 0, and the names still have to be read right.
        TLibrary first(8050);
        auto type = TOraType::Get(first.SvcCtx, "tag");
        EXPECT_EQ(type->Name, "SCOTT.TAG");
        EXPECT_EQ(type->Attributes.at(1)->Name, "WORD");
    }
    TLibrary library(8170);
    auto note = MakeRef<TOraObject>(library.SvcCtx, TOraType::Get(library.SvcCtx, "tag"));
    note->SetAttrAsString("word", "old");
    EXPECT_EQ(*static_cast<TTag*>(note->GetInstance())->Word, "old");
    // Asked holds what AttrGet was asked while TAG was read and used; at this release these four
    // must not be among it.
    for (uint32_t attribute : {oci::AttrIsFinalType, oci::AttrCharsetForm, oci::AttrCharSize, oci::AttrSupertypeName})
        EXPECT_FALSE(library.Asked.contains(attribute)) << attribute;
    try {
        TOraType::Get(library.SvcCtx, "item");
        ADD_FAILURE();
    } catch (const EError& e) { EXPECT_STREQ(e.what(), "Data type is not supported"); }
}

TEST(ObjectsOfClients, SearchDocumentsWhereTheyCan) {
    // The version is checked before the type. At 10101 the call gets as far as the type, and since
    // TAG is no XML, the other message shows that the version was accepted. No real document is
    // needed for this.
    for (auto [version, message] : {std::pair(9201, "Function not supported"),
                                    {10102, "Function not supported"},
                                    {10101, "Type of object must be XML"}}) {
        TLibrary library{uint16_t(version)};
        auto document = MakeRef<TOraXML>(library.SvcCtx, TOraType::Get(library.SvcCtx, "tag"));
        try {
            document->Exists("/a");
            ADD_FAILURE();
        } catch (const EError& e) { EXPECT_STREQ(e.what(), message) << version; }
    }
}

}  // namespace
}  // namespace lumaris
