// Procedures described in the way of release 7: all arguments of all overloads in tables.

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/Oci7Table.h"

namespace lumaris {

static constexpr uint32_t MaxArguments = 150;

struct TOCICommand::TArgumentTables {
    template <class T>
    using TTable = std::array<T, MaxArguments + 1>;
    TTable<uint16_t> Overload, Position, Level, NameSize, DataType;
    TTable<uint8_t> HasDefault, Mode, Radix;
    TTable<uint32_t> Size, Spare;
    TTable<int16_t> Precision, Scale;
    TTable<char[30]> Name;
    uint32_t Count;
};

namespace {

// The codes that later descriptions use for the same types.
uint32_t TodaysType(uint16_t type) {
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
    for (size_t i = 1; i < params.Count(); ++i) {
        auto& param = static_cast<TOraParamDesc&>(params[i]);
        param.SetDataType(i == argument ? fdtString : fdtInt32);
        param.SetSize(i == argument ? sizeof t.Name[0] : 0);
        param.SetParamType(pdOutput);
        param.IsTable = true;
        param.SetArraySize(MaxArguments);
    }
    command->Execute();
    t.Count = uint32_t(static_cast<TOraParamDesc&>(params[1]).GetTableLength());
    for (uint32_t i = 0; i < t.Count; ++i) {
        auto read = [&]<class T>(size_t param, T& value) {
            const TVariant item = params[param].GetItemValue(int32_t(i));
            value = item.HasValue() ? T(item.AsInt32()) : T();
        };
        read(1, t.Overload[i]);
        read(2, t.Position[i]);
        read(3, t.Level[i]);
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
    t.Count = MaxArguments;
    std::string text = name;
    const TOci7Table& api = *svcCtx_->Home.API7();
    void* area = oraConnection_->GetLDA();
    int32_t status = api.odessp(area, text.data(), text.size(), nullptr, 0, nullptr, 0, t.Overload.data(),
                                t.Position.data(), t.Level.data(), t.Name.data(), t.NameSize.data(), t.DataType.data(),
                                t.HasDefault.data(), t.Mode.data(), t.Size.data(), t.Precision.data(), t.Scale.data(),
                                t.Radix.data(), t.Spare.data(), &t.Count);
    if (status == oci::Success) return;
    char message[513] = {};
    api.oerhms(area, int16_t(std::abs(status)), message, sizeof message - 1);
    throw EOraError(std::abs(status), std::string(TrimRight(message)));
}

void TOCICommand::DescribeProc7(const std::string& name, int overload) {
    auto t = std::make_unique<TArgumentTables>();
    if (svcCtx_->Environment->OldStyle) AskOldLibrary(name, *t);
    else AskDescribePackage(name, *t);
    if (t->Count > MaxArguments) throw EAssertionFailed("Too many arguments");

    Params().Clear();
    TOraParamDesc* table = nullptr;  // its element comes next
    for (uint32_t i = 0; i < t->Count; ++i) {
        if (!t->DataType[i] || std::max<int>(t->Overload[i], 1) != std::max(overload, 1)) continue;
        const uint32_t type = TodaysType(t->DataType[i]);
        TOraParamDesc* param = std::exchange(table, nullptr);
        if (t->Level[i] == 0) {
            constexpr TParamDirection directions[] = {pdInput, pdOutput, pdInputOutput};
            std::string argument(t->Name[i], std::min<size_t>(t->NameSize[i], sizeof t->Name[i]));
            param = &AddArgument(t->Position[i] ? argument : "");
            if (t->Position[i] && t->Mode[i] < std::size(directions)) param->SetParamType(directions[t->Mode[i]]);
            param->HasDefault = t->HasDefault[i];
        }
        constexpr uint32_t indexByTable = 251;
        if (!param) continue;  // a field of a record
        if (type == indexByTable) {
            param->IsTable = true;
            table = param;
        } else {
            SetArgumentType(*param, type, {int32_t(t->Size[i]), t->Precision[i], t->Scale[i]});
        }
    }
}

}  // namespace lumaris
