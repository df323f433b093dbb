// What the server tells of its objects: the columns of tables, the arguments of stored
// procedures, and the block that calls one.

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/DatabaseTypes.h"
#include "oracle/ObjectValue.h"
#include "oracle/OraSQLInfo.h"

namespace lumaris {

namespace {

constexpr int MaxSynonyms = 32;            // behind each other
constexpr uint16_t CannotDescribe = 8050;  // a server that has only a package for it

[[noreturn]] void RaiseNotFound(const std::string& name) {
    throw EOraError(oci::ErrorObjectNotFound, Format("Object %s does not exist", name));
}

// Types that arguments have beside those of oci::TExternalType.
enum TArgumentType : uint32_t { ArgumentNestedTable = 122, ArgumentArray = 123, ArgumentRecord = 250 };

// name[0].name[1].name[2]@link, the way the server is asked for them.
struct TProcName {
    std::vector<std::string> Parts;
    std::string Link;  // with its "@"

    explicit TProcName(std::string_view name) {
        bool quoted = false;
        Parts.emplace_back();
        for (size_t i = 0; i < name.size(); ++i) {
            if (name[i] == '"') quoted = !quoted;
            if (name[i] == '@' && !quoted) {
                Link = AsciiUpper(name.substr(i));
                break;
            }
            if (name[i] == '.' && !quoted) Parts.emplace_back();
            else Parts.back() += name[i];
        }
    }
    // The first `count` parts and the link.
    std::string First(size_t count) const {
        std::string result = Parts[0];
        for (size_t i = 1; i < count; ++i) result += "." + Parts[i];
        return result + Link;
    }
};

// One description on the server, walked by its attributes.
class TDescriber {
public:
    TDescriber(TOCIConnection& connection, TOCISvcCtx& svcCtx)
        : svcCtx_(svcCtx), connection_(connection), handle_(svcCtx.Environment->AllocHandle(oci::HandleDescribe)) {
        svcCtx.SetAttr(handle_.Get(), oci::HandleDescribe, oci::AttrDescribePublic, int32_t(1));
    }

    int32_t Ask(const std::string& name) {
        constexpr uint8_t byName = 1;
        TOCIText text(name, svcCtx_.Environment->Unicode);
        return svcCtx_.API.OCIDescribeAny(svcCtx_.Handle(), svcCtx_.ErrorHandle(), text.Data(), text.Size(), byName, 0,
                                          0, handle_.Get());
    }
    void* Result() const { return svcCtx_.GetHandleAttr(handle_.Get(), oci::HandleDescribe, oci::AttrParam); }

    uint32_t Get(void* param, oci::TAttribute attribute) const {
        return svcCtx_.GetAttr(param, oci::DescriptorParam, attribute);
    }
    std::string GetText(void* param, oci::TAttribute attribute) const {
        return svcCtx_.GetTextAttr(param, oci::DescriptorParam, attribute);
    }
    // Where a synonym leads over a database link. Direct sessions don't tell.
    std::string GetLink(void* synonym) const {
        void* text = nullptr;
        uint32_t size = 0;
        int32_t status = svcCtx_.API.OCIAttrGet1(synonym, oci::DescriptorParam, &text, &size, oci::AttrLinkName,
                                                 svcCtx_.ErrorHandle());
        return status == oci::Success ? TextFromOCI(text, size, svcCtx_.Environment->Unicode) : std::string();
    }
    void* GetList(void* param, oci::TAttribute attribute) const {
        return svcCtx_.GetHandleAttr(param, oci::DescriptorParam, attribute);
    }
    // An item of a list; it lives as long as the description.
    void* Item(void* list, uint32_t index) const {
        void* param = nullptr;
        Check(svcCtx_.API.OCIParamGet(list, oci::DescriptorParam, svcCtx_.ErrorHandle(), &param, index));
        return param;
    }
    void Check(int32_t status) const {
        if (status != oci::Success) connection_.ProcessError(svcCtx_, status);
    }

private:
    TOCISvcCtx& svcCtx_;
    TOCIConnection& connection_;
    TOCIHandle handle_;
};

// Follows the name to a procedure or function, through synonyms and packages.
void* FindProcedure(TDescriber& describer, std::string name, int overload) {
    const TSQLInfo& info = TOCISQLInfo::Instance();
    for (int step = 0; step < MaxSynonyms; ++step) {
        TProcName parts(name);
        size_t count = std::min<size_t>(parts.Parts.size(), 2);
        int32_t status = describer.Ask(parts.First(count));
        if (status != oci::Success && parts.Parts.size() == 2) {
            // The first part may be a package of one's own. If not, the first error counts.
            try {
                describer.Check(status);
            } catch (const EOraError&) {
                if (describer.Ask(parts.First(count = 1)) != oci::Success) throw;
                status = oci::Success;
            }
        }
        describer.Check(status);

        void* object = describer.Result();
        uint32_t kind = describer.Get(object, oci::AttrParamType);
        if (kind == oci::KindProcedure || kind == oci::KindFunction) {
            if (overload <= 1) return object;
            // Only packages and types have more than one of a name.
            if (parts.Parts.size() < 2 || describer.Ask(parts.First(1)) != oci::Success) return nullptr;
            object = describer.Result();
            kind = describer.Get(object, oci::AttrParamType);
        }
        if (kind == oci::KindSynonym) {
            std::string target = info.QuoteIfNeed(describer.GetText(object, oci::AttrSchemaName)) + "." +
                                 info.QuoteIfNeed(describer.GetText(object, oci::AttrName));
            for (size_t i = count; i < parts.Parts.size(); ++i) target += "." + parts.Parts[i];
            name = target + parts.Link;
            continue;
        }
        if ((kind != oci::KindPackage && kind != oci::KindType) || parts.Parts.size() < 2) RaiseNotFound(name);

        bool isPackage = kind == oci::KindPackage;
        void* list = describer.GetList(object, isPackage ? oci::AttrListSubprograms : oci::AttrListTypeMethods);
        uint32_t first = isPackage ? 0 : 1, members = describer.Get(list, oci::AttrNumParams);
        std::string wanted = info.NormalizeName(parts.Parts.back(), false, true);
        int found = 0;
        for (uint32_t i = first; i < first + members; ++i) {
            void* member = describer.Item(list, i);
            if (describer.GetText(member, oci::AttrName) == wanted && ++found >= overload) return member;
        }
        RaiseNotFound(name);
    }
    RaiseNotFound(name);
}

}  // namespace

std::vector<std::string> TOCIConnection::GetTableFields(const std::string& objectName) {
    CheckConnected();
    if (svcCtx_->Environment->OldStyle || GetServerVersionNumber() == CannotDescribe) return {};
    const TSQLInfo& info = TOCISQLInfo::Instance();
    auto lock = svcCtx_->Lock();
    TDescriber describer(*this, *svcCtx_);
    std::string name = objectName, link;
    for (int step = 0; step < MaxSynonyms; ++step) {
        if (describer.Ask(name) != oci::Success) return {};
        void* object = describer.Result();
        uint32_t kind = describer.Get(object, oci::AttrParamType);
        if (kind == oci::KindTable || kind == oci::KindView) {
            std::vector<std::string> fields(describer.Get(object, oci::AttrNumCols));
            void* columns = describer.GetList(object, oci::AttrListColumns);
            for (uint32_t i = 0; i < fields.size(); ++i)
                fields[i] = describer.GetText(describer.Item(columns, i + 1), oci::AttrName);
            return fields;
        }
        if (kind != oci::KindSynonym) RaiseNotFound(name);
        std::string schema = describer.GetText(object, oci::AttrSchemaName);
        name = info.QuoteIfNeed(describer.GetText(object, oci::AttrName));
        if (!schema.empty()) name = info.QuoteIfNeed(schema) + "." + name;
        if (std::string next = describer.GetLink(object); !next.empty()) {
            if (!link.empty()) return {};  // no way leads over two links
            link = "@" + next;
        }
        name += link;
    }
    return {};
}

void TOCICommand::DescribeProc(const std::string& name, int overload) {
    CheckSession();
    const TSvcCtxRef& svcCtx = CurrentSvcCtx();
    auto lock = svcCtx->Lock();
    if (svcCtx->Environment->OldStyle || oraConnection_->GetServerVersionNumber() == CannotDescribe)
        return DescribeProc7(name, overload);
    TDescriber describer(*oraConnection_, *svcCtx);
    void* proc = FindProcedure(describer, name, std::max(overload, 1));
    Params().Clear();
    if (!proc) return;
    void* list = describer.GetList(proc, oci::AttrListArguments);
    uint32_t count = describer.Get(list, oci::AttrNumParams);
    constexpr uint32_t functionArguments = 3;
    uint32_t first = describer.Get(list, oci::AttrListType) == functionArguments ? 0 : 1;

    for (uint32_t i = first; i < first + count; ++i) {
        void* argument = describer.Item(list, i);
        uint32_t type = describer.Get(argument, oci::AttrDataType);
        if (type == 0) continue;
        TOraParamDesc& param = AddArgument(i ? describer.GetText(argument, oci::AttrName) : "");
        if (i) {
            constexpr TParamDirection directions[] = {pdInput, pdOutput, pdInputOutput};
            uint32_t mode = describer.Get(argument, oci::AttrIoMode);
            if (mode < std::size(directions)) param.SetParamType(directions[mode]);
            param.HasDefault = describer.Get(argument, oci::AttrHasDefault);
        }
        constexpr uint32_t indexByTable = 251;
        if (type == indexByTable) {
            param.IsTable = true;
            argument = describer.Item(describer.GetList(argument, oci::AttrListArguments), 1);
            type = describer.Get(argument, oci::AttrDataType);
        }
        bool hasSize = describer.Get(argument, oci::AttrParamType) == oci::KindArgument;
        if ((type == oci::TypeObject || type == oci::TypeRef) && ObjectRoom()) {
            const TSQLInfo& info = TOCISQLInfo::Instance();
            std::string typeName = info.QuoteIfNeed(describer.GetText(argument, oci::AttrTypeName));
            std::string schema = describer.GetText(argument, oci::AttrSchemaName);
            if (!schema.empty() && schema != "PUBLIC") typeName = info.QuoteIfNeed(schema) + "." + typeName;
            param.ObjectType = ObjectRoom()->GetType(svcCtx, typeName);
        }
        SetArgumentType(param, type,
                        {hasSize ? int32_t(describer.Get(argument, oci::AttrDataSize)) : 0,
                         hasSize ? int32_t(int16_t(describer.Get(argument, oci::AttrPrecision))) : 0,
                         hasSize ? int32_t(int8_t(describer.Get(argument, oci::AttrScale))) : 0});
        if (type == oci::TypeChar || type == oci::TypeFixedChar || type == oci::TypeClob)
            param.SetNational(describer.Get(argument, oci::AttrCharsetForm) == oci::FormNational);
    }
}

// The next argument of a procedure. One without a name is its result.
TOraParamDesc& TOCICommand::AddArgument(std::string name) {
    auto& param = static_cast<TOraParamDesc&>(*AddParam());
    const std::string argument = TOCISQLInfo::Instance().QuoteIfNeed(name);
    // A quoted name may hold what a placeholder can't.
    for (char& c : name)
        if (!IsIdentifier(std::string{'A', c})) c = '_';
    if (!name.empty() && !IsIdentifier(name)) name.insert(0, "P");  // it has to begin with a letter
    std::string unique = name.empty() ? "RESULT" : name;
    for (int n = 1; Params().FindParam(unique); ++n) unique = Format("%s_%d", name, n);
    param.SetName(unique);
    param.ArgumentName = argument;
    if (name.empty()) param.SetParamType(pdResult);
    return param;
}

void TOCICommand::SetArgumentType(TOraParamDesc& param, uint32_t type, const TArgumentSize& size) {
    const bool wide = oraConnection_->UseUnicode;
    auto set = [&](uint16_t dataType, uint16_t subType = 0) {
        param.SetDataType(dataType);
        param.SetSubDataType(subType);
    };
    switch (type) {
        case oci::TypeChar: set(wide ? fdtWideString : fdtString); break;
        case oci::TypeNumber: {
            const TNumberSize number = NumberSize(size.Precision, size.Scale);
            set(GetDefaultFieldType(dbtNumber, number.Digits, number.Scale, true), number.SubDataType);
            break;
        }
        case oci::TypeInteger: set(fdtInt32, fdtInt32); break;
        case oci::TypeLong: set(wide ? fdtWideMemo : fdtMemo); break;
        case oci::TypeOldRowId:
        case oci::TypeRowId:
            set(wide ? fdtWideString : fdtString);
            param.SetSize(19);
            break;
        case oci::TypeDate: set(fdtDateTime); break;
        case oci::TypeRaw: set(fdtVarBytes); break;
        case oci::TypeLongRaw: set(fdtBlob); break;
        case oci::TypeFixedChar: set(wide ? fdtFixedWideChar : fdtFixedChar); break;
        case oci::TypeFloatColumn: set(fdtFloat, fdtBinaryFloat); break;
        case oci::TypeDoubleColumn: set(fdtFloat, fdtBinaryDouble); break;
        case oci::TypeCursorColumn:
        case oci::TypeCursor: set(fdtCursor); break;
        case oci::TypeObject: set(param.ObjectType ? param.ObjectType->DataType : uint16_t(fdtObject)); break;
        case oci::TypeRef: set(fdtReference); break;
        case oci::TypeClob: set(fdtOraClob); break;
        case oci::TypeBlob: set(fdtOraBlob); break;
        case oci::TypeBFile: set(fdtBFile); break;
        case oci::TypeCFile: set(fdtCFile); break;
        case ArgumentNestedTable: set(fdtTable); break;
        case ArgumentArray: set(fdtArray); break;
        case oci::TypeTimeStamp:
            set(oraConnection_->TimeStampsAsText ? uint16_t(fdtDateTime) : uint16_t(fdtTimeStamp));
            break;
        case oci::TypeTimeStampTZ:
            set(oraConnection_->TimeStampsAsText ? uint16_t(fdtDateTime) : uint16_t(fdtTimeStampTZ));
            break;
        case oci::TypeTimeStampLTZ:
            set(oraConnection_->TimeStampsAsText ? uint16_t(fdtDateTime) : uint16_t(fdtTimeStampLTZ));
            break;
        case oci::TypeIntervalYM: set(fdtIntervalYM); break;
        case oci::TypeIntervalDS: set(fdtIntervalDS); break;
        case ArgumentRecord: break;  // the caller knows
        case oci::TypeBoolean: set(fdtBoolean); break;
        default: throw EError(Format("Unsupported data type [%d]", type));
    }
    if ((type == oci::TypeChar || type == oci::TypeRaw || type == oci::TypeFixedChar) && size.Data > 0)
        param.SetSize(size.Data);
}

// begin
//   :RESULT := PKG.F(:A, :B);
// end;
//
// The lines end with carriage returns until the text goes to the server.
void TOCICommand::CreateProcCall(const std::string& name, bool describe) {
    std::string proc;
    int overload;
    if (!SplitProcOverload(name, proc, overload) || !IsObjectName(proc)) throw EError("Invalid procedure name");
    if (describe) DescribeProc(proc, overload);

    std::string declarations, after;
    auto placeholder = [&](const TParamDesc& param) {
        const std::string& id = param.GetName();
        if (param.GetDataType() != fdtBoolean) return ":" + id;
        // PL/SQL has Booleans that no bind can carry.
        declarations +=
            "  v_" + id + " boolean" + (param.IsInput() ? " := sys.DIUTIL.INT_TO_BOOL(:" + id + ")" : "") + ";\r";
        if (param.GetParamType() != pdInput) after += "  :" + id + " := sys.DIUTIL.BOOL_TO_INT(v_" + id + ");\r";
        return "v_" + id;
    };
    std::string result, arguments;
    for (const auto& param : Params()) {
        std::string text = placeholder(*param);
        if (param->GetParamType() == pdResult) {
            result = text + " := ";
            continue;
        }
        if (NamedNotation)
            text = (param->ArgumentName.empty() ? param->GetName() : param->ArgumentName) + " => " + text;
        arguments += (arguments.empty() ? "(" : ", ") + text;
    }
    if (!arguments.empty()) arguments += ")";
    if (!declarations.empty()) declarations = "declare\r" + declarations;
    userSQL_ = sql_ = declarations + "begin\r  " + result + proc + arguments + ";\r" + after + "end;";
    paramsInfo_.clear();
    ParsedSQLType = qtUnknown;
}

}  // namespace lumaris
