// Procedures described in the way of release 7: all arguments of all overloads in tables.

#include "base/Text.h"
#include "oracle/Connection.h"
#include "oracle/Oci7Table.h"

namespace lumaris {

namespace {

constexpr uint32_t MaxArguments = 150;

template <class T>
using TTable = std::array<T, MaxArguments + 1>;

struct TArgumentTables {
    TTable<uint16_t> Overload, Position, Level, NameSize, DataType;
    TTable<uint8_t> HasDefault, Mode, Radix;
    TTable<uint32_t> Size, Spare;
    TTable<int16_t> Precision, Scale;
    TTable<char[30]> Name;
    uint32_t Count;
};

// The codes that later descriptions use for the same types.
uint32_t TodaysType(uint16_t type) {
    switch (type) {
        case 121: return 108;
        case 178:
        case 179: return 12;
        case 180: return 187;
        case 181: return 188;
        case 231: return 232;
        default: return type;
    }
}

}  // namespace

void TOCICommand::DescribeProc7(const std::string& name, int overload) {
    auto t = std::make_unique<TArgumentTables>();
    t->Count = MaxArguments;
    std::string text = name;
    int32_t status = svcCtx_->Home.API7()->odessp(
        oraConnection_->GetLDA(), text.data(), text.size(), nullptr, 0, nullptr, 0, t->Overload.data(),
        t->Position.data(), t->Level.data(), t->Name.data(), t->NameSize.data(), t->DataType.data(),
        t->HasDefault.data(), t->Mode.data(), t->Size.data(), t->Precision.data(), t->Scale.data(), t->Radix.data(),
        t->Spare.data(), &t->Count);
    if (status != oci::Success) {
        char message[513] = {};
        svcCtx_->Home.API7()->oerhms(oraConnection_->GetLDA(), int16_t(std::abs(status)), message, sizeof message - 1);
        throw EOraError(std::abs(status), std::string(TrimRight(message)));
    }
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
