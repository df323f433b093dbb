// Procedures described in the way of release 7: all arguments of all overloads in tables.

#include <algorithm>

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/ObjectValue.h"
#include "oracle/Oci7Table.h"
#include "oracle/OraSQLInfo.h"
#include "oracle/RecordSet.h"

namespace lumaris {

// Turns the server's description of a stored procedure into the parameters of a command.
// DescribeProc7 has a set of parallel tables filled, by AskOldLibrary when the environment is
// OldStyle and by AskDescribePackage otherwise, then walks the rows and keeps those of the wanted
// overload. Parameters of structured types are collected on the way, and ResolveParamObjectTypes
// looks their types up in the dictionary afterwards. The constant here is both the number of rows
// asked for and the limit above which DescribeProc7 throws.
static constexpr uint32_t MaxArguments = 150;

// Row i of each table describes the same argument, and rows from Count on mean nothing.
// make_unique zeroes the whole struct, so Radix and Spare stay zero when AskDescribePackage, which
// doesn't read them, does the filling.
struct TOCICommand::TArgumentTables {
    template <class T>
    using TTable = std::array<T, MaxArguments + 1>;
    TTable<uint16_t> Overload, Position, Level, NameSize, DataType;
    TTable<uint8_t> HasDefault, Mode, Radix;
    TTable<uint32_t> Size, Spare;
    TTable<int16_t> Precision, Scale;
    // No terminator is stored, so a name can only be read together with its NameSize.
    TTable<char[30]> Name;
    uint32_t Count;
};

namespace {

// The codes that later descriptions use for the same types.
uint32_t TodaysType(uint16_t type) {
    // 178 and 179 both end as TypeDate, so callers can't tell them apart afterwards; codes not
    // listed pass through unchanged.
    switch (type) {
        case 121: return oci::TypeObject;
        case 178:
        case 179: return oci::TypeDate;
        case oci::ServerTimeStamp: return oci::TypeTimeStamp;
        case oci::ServerTimeStampTZ: return oci::TypeTimeStampTZ;
        case oci::ServerTimeStampLTZ: return oci::TypeTimeStampLTZ;
        default: return type;
    }
}

}  // namespace

// The server's own package fills the tables for connections that don't have these functions.
void TOCICommand::AskDescribePackage(const std::string& name, TArgumentTables& t) {
    TQVConnection::TInternalCommand command = oraConnection_->AcquireInternalCommand();
    command->SetSQL(
        "begin sys.dbms_describe.describe_procedure(:object_name, null, null, :overload, :position, :level, "
        ":argument, :datatype, :default, :in_out, :length, :precision, :scale, :radix, :spare);end;");
    TParamDescs& params = command->Params();
    params[0].SetDataType(fdtString);
    params[0].SetValue(name);
    constexpr size_t argument = 4;
    // Parameters are addressed by the order of the placeholders in the text: 0 is the name, 4 is
    // :argument, and the read calls below count the same way. A change to the placeholder list
    // must change these numbers too.
    for (size_t i = 1; i < params.Count(); ++i) {
        auto& param = static_cast<TOraParamDesc&>(params[i]);
        param.SetDataType(i == argument ? fdtString : fdtInt32);
        param.SetSize(i == argument ? sizeof t.Name[0] : 0);
        param.SetParamType(pdOutput);
        param.IsTable = true;
        param.SetArraySize(MaxArguments);
    }
    command->Execute();
    // The length of the :overload table stands for all the others.
    t.Count = uint32_t(static_cast<TOraParamDesc&>(params[1]).GetTableLength());
    for (uint32_t i = 0; i < t.Count; ++i) {
        // A NULL element becomes zero, and the 32-bit value is narrowed to the type of its table,
        // such as uint8_t for Mode.
        auto read = [&]<class T>(size_t param, T& value) {
            const TVariant item = params[param].GetItemValue(int32_t(i));
            value = item.HasValue() ? T(item.AsInt32()) : T();
        };
        read(1, t.Overload[i]);
        read(2, t.Position[i]);
        read(3, t.Level[i]);
        // copy returns how many characters it wrote, at most 30, so a longer name is cut and
        // NameSize still fits the row.
        t.NameSize[i] = uint16_t(params[argument].GetItemValue(int32_t(i)).AsText().copy(t.Name[i], sizeof t.Name[i]));
        read(5, t.DataType[i]);
        read(6, t.HasDefault[i]);
        read(7, t.Mode[i]);
        read(8, t.Size[i]);
        read(9, t.Precision[i]);
        read(10, t.Scale[i]);
    }
}

void TOCICommand::AskOldLibrary(const std::string& name, TArgumentTables& t) {
    // Count goes in as the capacity of the tables and comes back as the number of rows filled.
    t.Count = MaxArguments;
    // odessp takes the name through a non-const pointer, hence the copy.
    std::string text = name;
    const TOci7Table& api = *svcCtx_->Home.API7();
    void* area = oraConnection_->GetLDA();
    int32_t status = api.odessp(area, text.data(), text.size(), nullptr, 0, nullptr, 0, t.Overload.data(),
                                t.Position.data(), t.Level.data(), t.Name.data(), t.NameSize.data(), t.DataType.data(),
                                t.HasDefault.data(), t.Mode.data(), t.Size.data(), t.Precision.data(), t.Scale.data(),
                                t.Radix.data(), t.Spare.data(), &t.Count);
    if (status == oci::Success) return;
    // The buffer starts zeroed and is passed as one byte shorter than it is, so a message of the
    // full 512 bytes still ends in a zero.
    char message[513] = {};
    api.oerhms(area, int16_t(std::abs(status)), message, sizeof message - 1);
    throw EOraError(std::abs(status), std::string(TrimRight(message)));
}

// The tables tell that an argument is an object, and not of which type. The dictionary knows.
void TOCICommand::ResolveParamObjectTypes(const std::string& name, int overload, const TObjectArguments& arguments) {
    const TSQLInfo& info = TOCISQLInfo::Instance();
    const TSQLObjectInfo parts = info.SplitObjectName(name);
    TOCIRecordSet rows;
    // Runs one query and leaves rows on its first record, where the loop further down starts. For
    // A.B the first call looks for package A in USER_ARGUMENTS; if that finds nothing, the second
    // looks for owner A in ALL_ARGUMENTS, with PACKAGE_NAME null.
    auto ask = [&](const std::string& owner, const std::string& package) {
        const std::pair<const char*, std::string> conditions[] = {
            {"OWNER", owner}, {"PACKAGE_NAME", package}, {"OBJECT_NAME", parts.Name}};
        std::string sql = "select ARGUMENT_NAME, TYPE_OWNER, TYPE_NAME from ";
        sql += owner.empty() ? "USER_ARGUMENTS where " : "ALL_ARGUMENTS where ";
        for (auto& [column, value] : conditions)
            if (!value.empty()) sql += Format("%s = :%s and ", column, column);
        if (package.empty()) sql += "PACKAGE_NAME is null and ";
        // OVERLOAD is null for a procedure that isn't overloaded, so null counts as '1', and an
        // overload of 0 is raised to 1 to match it.
        sql += Format("nvl(OVERLOAD, '1') = '%d' and DATA_LEVEL = 0 order by POSITION", std::max(overload, 1));
        rows.Close();
        rows.SetConnection(oraConnection_);
        rows.SetSQL(sql);
        for (auto& [column, value] : conditions) {
            TParamDesc* param = rows.Command().Params().FindParam(column);
            // An empty value got no placeholder in the text above, so there is nothing to bind.
            if (!param) continue;
            param->SetDataType(fdtString);
            param->SetValue(info.NormalizeName(value, false, true));
        }
        rows.Open();
        rows.GetNextRecord();
        return !rows.GetEof();
    };
    // Two parts are a package and its procedure, or an owner and his.
    if (!ask(parts.Catalog, parts.Schema) && parts.Catalog.empty() && !parts.Schema.empty()) ask(parts.Schema, "");

    for (; !rows.GetEof(); rows.GetNextRecord()) {
        auto text = [&](const char* column) {
            const TVariant value = rows.GetFieldAsVariant(rows.FieldByName(column), rows.CurrentRecord());
            return value.HasValue() ? value.AsText() : std::string();
        };
        auto found = std::ranges::find(arguments, text("ARGUMENT_NAME"), &TObjectArguments::value_type::first);
        const std::string owner = text("TYPE_OWNER"), type = text("TYPE_NAME");
        if (found == arguments.end() || type.empty()) continue;
        TOraParamDesc& param = *found->second;
        param.ObjectType = ObjectRoom()->GetType(
            svcCtx_, owner.empty() ? info.QuoteIfNeed(type) : info.QuoteIfNeed(owner) + "." + info.QuoteIfNeed(type));
        // A reference keeps its own data type and only gains the ObjectType it points to.
        if (param.GetDataType() != fdtReference) param.SetDataType(param.ObjectType->DataType);
    }
}

// The tables are filled and their count checked before Params() is cleared, so a failure up to
// there leaves the existing parameters alone.
void TOCICommand::DescribeProc7(const std::string& name, int overload) {
    auto t = std::make_unique<TArgumentTables>();
    if (svcCtx_->Environment->OldStyle) AskOldLibrary(name, *t);
    else AskDescribePackage(name, *t);
    if (t->Count > MaxArguments) throw EAssertionFailed("Too many arguments");

    Params().Clear();
    TOraParamDesc* table = nullptr;  // its element comes next
    // Holds pointers into Params(), so no parameter may be removed before ResolveParamObjectTypes
    // has run.
    TObjectArguments objects;
    for (uint32_t i = 0; i < t->Count; ++i) {
        // Overloads 0 and 1 count as the same on both sides: asking for 0 accepts rows with 0 or
        // 1, asking for 2 only rows with 2.
        if (!t->DataType[i] || std::max<int>(t->Overload[i], 1) != std::max(overload, 1)) continue;
        const uint32_t type = TodaysType(t->DataType[i]);
        // Taking the pointer also clears it, so just one row can serve as the element. A level 0
        // row of type 251 followed by a level 1 row gives one parameter: IsTable from the first,
        // data type from the second. Fields of a record element then find null and are skipped.
        TOraParamDesc* param = std::exchange(table, nullptr);
        // Position 0 is the result of a function, which has no name.
        std::string argument(t->Name[i], t->Position[i] ? std::min<size_t>(t->NameSize[i], sizeof t->Name[i]) : 0);
        if (t->Level[i] == 0) {
            constexpr TParamDirection directions[] = {pdInput, pdOutput, pdInputOutput};
            param = &AddArgument(argument);
            // Modes 0, 1 and 2 index the directions; with a larger mode, or at position 0, the
            // parameter keeps the direction it was created with.
            if (t->Position[i] && t->Mode[i] < std::size(directions)) param->SetParamType(directions[t->Mode[i]]);
            param->HasDefault = t->HasDefault[i];
        }
        constexpr uint32_t opaque = 58, indexByTable = 251;
        if (!param) continue;  // a field of a record
        if (type == indexByTable) {
            param->IsTable = true;
            table = param;
        } else if (type == opaque) {
            param->SetDataType(fdtXML);
        } else {
            SetArgumentType(*param, type, {int32_t(t->Size[i]), t->Precision[i], t->Scale[i]});
        }
        if (IsStructuredType(param->GetDataType())) objects.emplace_back(std::move(argument), param);
    }
    // The old interface itself has no types to describe.
    if (!objects.empty() && ObjectRoom() && !svcCtx_->Environment->OldStyle)
        ResolveParamObjectTypes(name, overload, objects);
}

}  // namespace lumaris
