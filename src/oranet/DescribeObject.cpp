// The answer to a describe call is one object. An object or list that may be missing has
// a UB2 1 in front, or 0 in its place. An object begins with a byte, its kind, its number
// as counted bytes and a UB2 whose low byte tells a member of a package; what follows
// depends on the kind and grows with the level.
#include "oranet/DescribeObject.h"

#include "oranet/SvcCtx.h"

namespace lumaris {

using namespace oci;

namespace {

constexpr int ErrorBadObject = 301;

class TDescribeReader {
public:
    explicit TDescribeReader(TNetSvcCtx& svc) : in_(svc.GetConnection()), level_(svc.Agreed().TTCLevel) {}

    std::unique_ptr<TNetDescribeParam> OptionalObject(TNetHandle* parent) {
        return Present() ? Object(parent) : nullptr;
    }

private:
    // The methods below list fields in the order in which they stand.
    // clang-format off
    uint8_t U1() { return in_.ReadUB1(); }
    uint16_t U2() { return in_.ReadUB2(); }
    uint32_t U4() { return in_.ReadUB4(); }
    std::string Text() { return in_.ReadUB4LenString(); }
    void Bytes(int count = 1) { while (count-- > 0) in_.SkipUB4LenBytes(); }
    void Raw(size_t count) { in_.Skip(count); }

    // Fields that came with a level: `last` more of them with level 25.
    void Since9(size_t count, size_t last) {
        if (level_ >= 9) Raw(count + (level_ >= 25 ? last : 0));
    }

    bool Present() {
        uint16_t value = U2();
        if (value > 1) throw EProtocolError();
        return value == 1;
    }

    std::unique_ptr<TNetDescribeParam> Object(TNetHandle* parent) {
        // Objects in lists of objects: a server has no use for more than a few.
        constexpr int DeepestTree = 64;
        if (depth_ >= DeepestTree) throw EProtocolError(ErrorBadObject);
        ++depth_;
        U1();
        auto object = std::make_unique<TNetDescribeParam>(parent);
        TNetDescribeParam& o = *object;
        o.Kind = U1();
        Bytes();
        o.SubProgram = U2() & 0xFF;
        switch (o.Kind) {
            case KindPlaceholder: Raw(18); Since9(6, 2); break;
            case KindTable: Table(o); break;
            case KindView: View(o); break;
            case KindProcedure:
            case KindFunction: Routine(o); break;
            case KindPackage: Package(o); break;
            case KindType:
                Text(); o.Name = Text(); U4(); Raw(12); U1(); U2(); U4(); Bytes(); Raw(8); Since9(6, 2);
                break;
            case KindSynonym:
                Text(); o.Name = Text(); U4(); Raw(8); U1(); U2(); U4();
                o.Schema = Text(); o.TypeName = Text(); Raw(7); Since9(6, 2);
                break;
            case KindSequence:
                Text(); o.Name = Text(); U4(); Raw(11); U1(); U2(); U4();
                Bytes(4); U1(); U2(); U4(); Raw(3); Since9(6, 2);
                break;
            case KindColumn: Column(o); break;
            case KindArgument: Argument(o); break;
            default: throw EProtocolError(ErrorBadObject);
        }
        --depth_;
        return object;
    }

    void FlaggedList(TNetDescribeParam& object) {
        if (U1() && Present()) object.SubList = List(&object);
    }

    std::unique_ptr<TNetParamList> List(TNetHandle* parent) {
        U1();
        if (U1() != KindList) throw EProtocolError(ErrorBadObject);
        Bytes();
        U2();
        auto list = std::make_unique<TNetParamList>(parent);
        Raw(8);
        list->ListType = U1();
        U2();
        if (U1()) while (auto item = OptionalObject(list.get())) list->Items.push_back(std::move(item));
        return list;
    }

    void Table(TNetDescribeParam& o) {
        Text(); o.Name = Text(); U4(); Raw(3); U1(); U2(); U4(); Bytes(); U2();
        FlaggedList(o);
        Raw(11); Since9(6, 2); U2(); U2(); U4(); Raw(4); U2();
        o.Schema = Text(); o.TypeName = Text(); U1(); Text(); Bytes(3); U1(); U2(); Raw(5);
        if (level_ >= 8) Raw(4);
        if (level_ >= 9) Raw(9);
        if (level_ >= 11) U1();
        if (level_ >= 25) Raw(4);
    }

    void View(TNetDescribeParam& o) {
        Text(); o.Name = Text(); U4(); Raw(4); U1(); U2(); U4(); U1(); U2();
        FlaggedList(o);
        Raw(11); Since9(6, 2); U2(); Raw(13);
        if (level_ >= 8) Raw(4);
        if (level_ >= 9) Raw(6);
        if (level_ >= 11) U1();
        if (level_ >= 25) Raw(4);
    }

    void Routine(TNetDescribeParam& o) {
        bool function = o.Kind == KindFunction, member = o.SubProgram != 0;
        if (member) {
            Raw(function ? 12 : 11);
        } else {
            Text();
        }
        o.Name = Text(); U4();
        if (!member) { Raw(function ? 6 : 5); U2(); U1(); U2(); U4(); }
        U2();
        FlaggedList(o);
        Raw(function ? 19 : 20); Since9(12, 4);
    }

    void Package(TNetDescribeParam& o) {
        Text(); o.Name = Text(); U4(); Raw(7); U2(); U1();
        if (U2()) { FlaggedList(o); Raw(17); if (level_ >= 25) Raw(2); }
        if (U2()) {
            if (U1() && Present()) List(&o);
            Raw(18);
            if (level_ >= 25) Raw(2);
        }
        Since9(12, 2);
    }

    void Column(TNetDescribeParam& o) {
        Raw(12); U1(); U2(); o.DataSize = U4(); U1(); o.DataType = U1(); o.Name = Text();
        o.Precision = U1(); o.Scale = U2(); U1(); o.Schema = Text(); Text(); Bytes();
        o.CharsetId = U2(); o.CharsetForm = U1(); o.TypeName = Text(); Bytes(3); U2();
        if (level_ >= 8) Raw(4);
        if (level_ >= 9) { U2(); Raw(6); }
        if (level_ >= 11) U1();
        if (level_ >= 25) Raw(12);
    }

    void Argument(TNetDescribeParam& o) {
        Raw(13); U1(); U2(); U2(); o.DataSize = U4(); U1(); o.DataType = U1(); o.Name = Text();
        o.Precision = U1(); o.Scale = U2(); U2(); U1(); o.IoMode = U1(); U1();
        o.HasDefault = U1(); o.CharsetId = U2(); o.CharsetForm = U1();
        o.Schema = Text(); o.TypeName = Text(); Text(); U1(); Bytes(); U2();
        if (U1()) {
            if (Present()) o.SubList = List(&o);
            Raw(12); Since9(6, 2);
        }
        Raw(3); Since9(6, 5);
    }

    // clang-format on

    TTNSConnection& in_;
    int level_;
    int depth_ = 0;
};

}  // namespace

int32_t DescribeObject(TNetSvcCtx& svc, TNetDescribeHandle& describe, std::string_view name, uint8_t kind,
                       TNetErrorHandle* error) {
    return svc.Guard(error, nullptr, [&] {
        TTNSConnection& connection = svc.GetConnection();
        connection.CheckConnected();
        svc.WriteFunctionHeader(FnDescribeObject);
        connection.WriteBool(!name.empty());
        connection.WriteUB4(uint32_t(name.size()));
        connection.WriteUB1(kind);
        connection.WriteUB4(0);
        connection.WriteUB4(0);
        connection.WriteUB4(2);
        connection.WriteBytes(AsBytes(name));

        describe.Described.reset();
        describe.ObjectType = nullptr;
        for (;;) {
            int32_t code;
            switch (connection.ReadUB1()) {
                case MsgReturnParameters:
                    if (connection.ReadUB2() == 0) break;
                    describe.Described = TDescribeReader(svc).OptionalObject(&describe);
                    break;
                case MsgError: return svc.ReadErrorBlock(error, code);
                default: throw EProtocolError();
            }
        }
    });
}

// ---------------------------------------------------------------- attributes

int32_t TNetParamList::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case AttrNumCols:
        case AttrNumParams: {
            bool placeholder = !Items.empty() && Items[0]->Kind == KindPlaceholder;
            Store<uint16_t>(value, uint16_t(Items.size() - placeholder));
            return Success;
        }
        case AttrListType: Store<uint8_t>(value, ListType); return Success;
        default: return TNetHandle::GetAttribute(value, size, attribute, error);
    }
}

int32_t TNetParamList::ParamGet(TNetErrorHandle*, void** param, uint32_t position) {
    *param = position < Items.size() ? Items[position]->GetHandle() : nullptr;
    return *param ? Success : Error;
}

int32_t TNetDescribeParam::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case AttrName: return ReturnText(Environment(), value, size, Kind == KindSynonym ? TypeName : Name);
        case AttrTypeName: return ReturnText(Environment(), value, size, TypeName);
        case AttrSchemaName: return ReturnText(Environment(), value, size, Schema);
        case AttrDataSize: Store<uint32_t>(value, DataSize); break;
        case AttrDataType: Store<uint16_t>(value, DataType); break;
        case AttrPrecision: Store<uint16_t>(value, Precision); break;
        case AttrScale: Store<uint8_t>(value, uint8_t(Scale)); break;
        case AttrCharsetId: Store<uint16_t>(value, CharsetId); break;
        case AttrCharsetForm: Store<uint8_t>(value, CharsetForm); break;
        case AttrParamType: Store<uint8_t>(value, Kind); break;
        case AttrHasDefault: Store<uint16_t>(value, HasDefault); break;
        case AttrIoMode: Store<uint8_t>(value, IoMode); break;
        case AttrNumCols:
        case AttrNumParams:
            if (SubList) return SubList->GetAttribute(value, size, attribute, error);
            Store<uint16_t>(value, 0);
            break;
        case AttrListColumns:
        case AttrListSubprograms:
        case AttrListTypeMethods:
            if (!SubList) SubList = std::make_unique<TNetParamList>(this);
            Store<void*>(value, SubList->GetHandle());
            break;
        case AttrListArguments: Store<void*>(value, SubList ? SubList->GetHandle() : nullptr); break;
        default: return TNetHandle::GetAttribute(value, size, attribute, error);
    }
    return Success;
}

}  // namespace lumaris
