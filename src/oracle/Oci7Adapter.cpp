// The newer entry points on top of the functions of release 7. What these lack (LOBs,
// descriptors, objects) raises "OCI function is not linked".
//
// A handle is one of the objects below. Binds and defines are only noted; they reach the
// library with the next execution or fetch, when their arrays are known.

#include <algorithm>
#include <atomic>
#include <cstring>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "base/Text.h"
#include "oracle/Command.h"
#include "oracle/Oci7Table.h"
#include "oracle/Text.h"
#include "oravalues/RowId.h"

namespace lumaris {

using namespace oci;

namespace {

// What the old calls return. Errors are negative Oracle numbers, so WantsInput is ORA-03129 and
// WantsOutput ORA-03130. These two are no failures: the library wants a piece, and CallInPieces
// goes on from there.
enum TOldStatus : int32_t {
    EndOfFetch = 4,
    EndOfColumns = -303,
    WantsInput = -3129,
    WantsOutput = -3130,
};

// What the library keeps of a session, and of a statement. It needs less than there is here.
struct TLogonArea {
    alignas(16) uint8_t Logon[256] = {};
    uint8_t Host[512] = {};
};
using TLogonRef = std::shared_ptr<void>;  // the first of them, or somebody else's, who frees it
// The library reads and writes this by offset, so the fields must keep their order and sizes.
// Nothing is padded: Function stands at 2, RowsProcessed at 4, SystemError at 16 and RowId at 20,
// and the whole takes 252 bytes.
struct TCursorArea {
    int16_t Status;
    uint16_t Function;  // a TSQLFunction
    uint32_t RowsProcessed;
    uint16_t ErrorOffset;
    uint8_t Code, Reserved;
    uint16_t ErrorCode;
    uint8_t Warnings, Flags;
    int32_t SystemError;
    uint8_t RowId[16];  // object 4, file 2, -, block 4, row 4; unaligned
    uint8_t Rest[216];
};

// What callers hold as void* is the address of this base, and As goes back the same way. The
// destructor is virtual so that FreeHandle can delete a handle without knowing its type.
struct THandle {
    virtual ~THandle() = default;
    const TOci7Table* Api = nullptr;
};
// The last failure, until another one overwrites it; success doesn't clear it. Code is an Oracle
// error number, or -1 for errors raised here.
struct TError : THandle {
    int32_t Code = 0;
    std::string Text;
};
// Keyed by attribute number: a session has its user name and password there, a server its name
// under AttrServer.
struct TNames : THandle {  // a server or session: what it is called
    std::map<uint32_t, std::string> Texts;
};
// Server isn't owned and must still exist when the session begins, which reads its name. Logon is
// shared with the statements opened on it.
struct TSession : THandle {
    TNames* Server = nullptr;
    TLogonRef Logon;
};
struct TRowId : THandle {
    std::string Text;
};
struct TColumnInfo : THandle {
    std::string Name;
    int32_t Size = 0;
    int16_t Type = 0, Precision = 0, Scale = 0, Nullable = 0;
};

// A bind or a define.
struct TPlace : THandle {
    // Binds go by name and keep Position 0. Defines count from 1, and CallInPieces tells the two
    // apart by that.
    std::string Name;
    int32_t Position = 0;
    uint8_t* Value = nullptr;
    int32_t Size = 0;
    int32_t Type = 0;
    uint8_t* Indicators = nullptr;
    uint8_t* Lengths = nullptr;
    // Bytes from one element to the next. Bind takes a ValueSkip of 0 for a single value.
    uint32_t ValueSkip = 0, IndicatorSkip = 0, LengthSkip = 0;
    uint32_t MaxArray = 0;
    uint32_t* CurrentArray = nullptr;
    void* Context = nullptr;  // in pieces: who exchanges them
    void* InCallback = nullptr;
    void* OutCallback = nullptr;
    // Matters for binds; defines are handed over again with each fetch.
    bool IsKnown = false;  // to the library

    int16_t* Indicator(uint32_t i) const { return reinterpret_cast<int16_t*>(Indicators + i * IndicatorSkip); }
    uint16_t* Length(uint32_t i) const {
        return Lengths ? reinterpret_cast<uint16_t*>(Lengths + i * LengthSkip) : nullptr;
    }
    bool IsInPieces() const { return InCallback || OutCallback; }
};

struct TStatement : THandle {
    alignas(16) TCursorArea Cursor{};
    TLogonRef Logon;  // the session's, which may end earlier
    bool IsOpen = false, IsExecuted = false;
    // Lists, because the address of a place is given out as a handle, and to the library as a
    // context. A vector would move the places when it grows.
    std::list<TPlace> Binds, Defines;
    ~TStatement() override { Close(); }
    // The exchange has oclose called once for an open cursor, however often this runs. In the
    // destructor, Logon is let go after this, so the call still finds the logon area.
    void Close() {
        if (std::exchange(IsOpen, false)) Api->oclose(&Cursor);
    }
};

// Goes through THandle, since that is the address which was handed out. The type isn't checked;
// the caller has to know it.
template <class T>
T& As(const void* handle) {
    return *static_cast<T*>(static_cast<THandle*>(const_cast<void*>(handle)));
}

// Keeps the error for OCIErrorGet.
int32_t Fail(void* err, const TOci7Table& api, const TLogonRef& logon, int32_t status) {
    TError& error = As<TError>(err);
    constexpr int32_t outdatedUnique = -9;  // reported so for ORA-00001
    // A status of -1400 is kept as 1400. The -9 becomes -1 and so 1, the number of the unique
    // constraint error. The positive 24344 from Open stays as it is.
    error.Code = std::abs(status == outdatedUnique ? -1 : status);
    char text[513] = {};
    api.oerhms(logon.get(), int16_t(error.Code), text, sizeof text - 1);
    error.Text = text;
    return Error;
}

int32_t FailWith(void* err, const char* text) {
    As<TError>(err).Code = -1;
    As<TError>(err).Text = text;
    return Error;
}

// ---------------------------------------------------------------- handles

int32_t NewHandle(const void* parent, void** handle, uint32_t type, size_t, void**) {
    // Serves handles and descriptors alike. Types that aren't listed, LOB locators among them, get
    // InvalidHandle, and nothing is allocated.
    THandle* object = nullptr;
    switch (type) {
        case HandleError: object = new TError; break;
        case HandleServer:
        case HandleSession: object = new TNames; break;
        case HandleSvcCtx: object = new TSession; break;
        case HandleStmt: object = new TStatement; break;
        case DescriptorRowId: object = new TRowId; break;
        default: return InvalidHandle;
    }
    // The parent must be a handle made here, since the new one calls the library through the same
    // table.
    object->Api = As<THandle>(parent).Api;
    *handle = object;
    return Success;
}

// Binds and defines mustn't come here: their statement owns them in its lists.
int32_t FreeHandle(void* handle, uint32_t) {
    delete static_cast<THandle*>(handle);
    return Success;
}

// Writes as many bytes as T has, so T must match the variable that the caller keeps for the
// attribute. That is why some calls name T.
template <class T>
int32_t Put(void* target, T value) {
    std::memcpy(target, &value, sizeof value);
    return Success;
}

// Reads the column's description; EndOfColumns behind the last.
int32_t Describe(TStatement& statement, uint32_t position, TColumnInfo& column) {
    char name[51] = {};
    // Goes in as the room in name and comes back as the length, which is then clamped to the 50
    // characters that fit.
    int32_t nameSize = sizeof name - 1, displaySize = 0;
    int32_t status = statement.Api->odescr(&statement.Cursor, int32_t(position), &column.Size, &column.Type, name,
                                           &nameSize, &displaySize, &column.Precision, &column.Scale, &column.Nullable);
    if (status == Success) column.Name.assign(name, size_t(std::clamp<int32_t>(nameSize, 0, sizeof name - 1)));
    return status;
}

// A row's address as it stands in the cursor area. Older servers leave numbers shifted.
std::string RowIdText(const uint8_t* area) {
    auto adjust = [](uint32_t n) { return n && !(n & 0xFF) ? n >> 8 : n; };
    uint32_t object = Load<uint32_t>(area), block = adjust(Load<uint32_t>(area + 7));
    uint32_t row = adjust(Load<uint32_t>(area + 11));
    uint16_t file = Load<uint16_t>(area + 4);
    // The type 1, then object, file, block and row in 4, 2, 4 and 2 bytes, high byte first, at the
    // offsets 1, 5, 7 and 11: 13 bytes together.
    uint8_t address[13] = {1};
    StoreBE<uint32_t>(address + 1, object);
    StoreBE<uint16_t>(address + 5, file);
    StoreBE<uint32_t>(address + 7, block);
    StoreBE<uint16_t>(address + 11, uint16_t(row));
    return RowIdToString(address);
}

int32_t StatementAttr(TStatement& statement, void* value, uint32_t attribute) {
    const TCursorArea& cursor = statement.Cursor;
    // The old function codes beside the statement types of the newer interface. What isn't listed,
    // DDL for one, is reported as 0.
    constexpr std::pair<uint16_t, uint16_t> types[] = {{SqlSelect, StmtSelect},
                                                       {SqlUpdate, StmtUpdate},
                                                       {SqlDelete, StmtDelete},
                                                       {SqlInsert, StmtInsert},
                                                       {SqlBlock, StmtBegin}};
    switch (attribute) {
        case AttrStmtType: {
            auto found = std::ranges::find(types, cursor.Function, &std::pair<uint16_t, uint16_t>::first);
            return Put<uint16_t>(value, found == std::end(types) ? 0 : found->second);
        }
        case AttrSqlFunction: return Put(value, cursor.Function);
        case AttrRowCount: return Put(value, cursor.RowsProcessed);
        case AttrParseErrorOffset: return Put(value, cursor.ErrorOffset);
        case AttrStmtState: return Put<uint32_t>(value, statement.IsExecuted ? 2 : 1);
        case AttrImplicitResultCount: return Put<uint32_t>(value, 0);
        case AttrParamCount: {
            uint32_t count = 0;
            // Describes the columns until one is refused: with three of them, position 4 fails and
            // the count is 3. The library is asked anew each time.
            for (TColumnInfo column; Describe(statement, count + 1, column) == Success;) ++count;
            return Put(value, count);
        }
        // Here value is a row id handle that the caller has allocated, not a place for a result.
        case AttrRowId: As<TRowId>(value).Text = RowIdText(cursor.RowId); return Success;
        default: return InvalidHandle;
    }
}

int32_t ColumnAttr(TColumnInfo& column, void* value, uint32_t* size, uint32_t attribute) {
    switch (attribute) {
        // The name isn't copied: the pointer is good as long as the descriptor lives. Size is
        // needed for this attribute alone.
        case AttrName: *size = uint32_t(column.Name.size()); return Put<const void*>(value, column.Name.data());
        case AttrDataType: return Put(value, column.Type);
        // The casts here and below give the width that the newer interface has for the attribute,
        // 2 bytes for the size and 1 for the scale.
        case AttrDataSize: return Put(value, uint16_t(column.Size));
        case AttrPrecision: return Put(value, column.Precision);
        case AttrScale: return Put(value, int8_t(column.Scale));
        case AttrIsNull: return Put(value, uint8_t(column.Nullable != 0));
        // Writes a single byte of 0, so a newer attribute reads as not set instead of raising an
        // error.
        default: return Put<uint8_t>(value, 0);  // of later releases
    }
}

int32_t AttrGet(void* target, uint32_t type, void* value, uint32_t* size, uint32_t attribute, void*) {
    switch (type) {
        case HandleStmt: return StatementAttr(As<TStatement>(target), value, attribute);
        case DescriptorParam: return ColumnAttr(As<TColumnInfo>(target), value, size, attribute);
        case HandleSvcCtx:
            return attribute == AttrLogonArea ? Put(value, As<TSession>(target).Logon.get()) : InvalidHandle;
        default: return InvalidHandle;
    }
}

// Server and logon area go to the session, texts are kept until OCISessionBegin reads them.
// Attributes that aren't handled are accepted without effect.
int32_t AttrSet(void* target, uint32_t type, void* value, uint32_t size, uint32_t attribute, void* err) {
    if (type == HandleSvcCtx) {
        if (attribute == AttrServer) As<TSession>(target).Server = &As<TNames>(value);
        // A shared_ptr made from an empty one holds the address without owning it, so this area
        // isn't freed here.
        if (attribute == AttrLogonArea) As<TSession>(target).Logon = TLogonRef(TLogonRef(), value);
    } else if (type == HandleServer || type == HandleSession) {
        As<TNames>(target).Texts[attribute].assign(static_cast<const char*>(value), size);
    } else if ((type == HandleBind || type == HandleDefine) && attribute == AttrCharsetId) {
        return FailWith(err, "Data type is not supported");  // texts are those of NLS_LANG
    }
    return Success;
}

void LinkHandles(TOciTable& table) {
    // The context argument of OCIEnvCreate carries the table of old functions, which handles made
    // from this one take over.
    table.OCIEnvCreate = [](void** env, uint32_t, const void* api, void*, void*, void*, size_t, void**) {
        auto handle = std::make_unique<THandle>();
        handle->Api = static_cast<const TOci7Table*>(api);
        *env = handle.release();
        static std::atomic_flag isInitialised;  // once for all threads of the process
        // The first environment alone gets past the flag. An opinit equal to that of a fresh
        // TOci7Table wasn't filled in from the library, so there is nothing to call.
        if (isInitialised.test_and_set() || As<THandle>(*env).Api->opinit == TOci7Table().opinit)
            return int32_t(Success);
        return As<THandle>(*env).Api->opinit(0);
    };
    table.OCIHandleAlloc = table.OCIDescriptorAlloc = NewHandle;
    table.OCIHandleFree = table.OCIDescriptorFree = FreeHandle;
    table.OCIAttrGet1 = AttrGet;
    table.OCIAttrSet1 = AttrSet;
    table.OCIErrorGet = [](void* handle, uint32_t, void*, int32_t* code, void* buffer, uint32_t size, uint32_t) {
        TError& error = As<TError>(handle);
        *code = error.Code;
        snprintf(static_cast<char*>(buffer), size, "%s", error.Text.c_str());
        return int32_t(Success);
    };
    table.OCIParamGet = [](const void* statement, uint32_t, void* err, void** param, uint32_t position) {
        // Freed on return when there is no such column; otherwise it goes to the caller, who frees
        // it as a descriptor.
        auto column = std::make_unique<TColumnInfo>();
        int32_t status = Describe(As<TStatement>(statement), position, *column);
        if (status != Success) return FailWith(err, "No such column");
        *param = static_cast<THandle*>(column.release());
        return int32_t(Success);
    };
    table.OCIRowidToChar = [](void* rowId, void* buffer, uint16_t* size, void*) {
        // The size goes in as the room in the buffer and comes back as the number of characters
        // copied. No closing zero is added.
        const std::string& text = As<TRowId>(rowId).Text;
        *size = uint16_t(text.copy(static_cast<char*>(buffer), *size));
        return int32_t(Success);
    };
}

// ---------------------------------------------------------------- sessions

using TLogonCall = int32_t (*TOci7Table::*)(void*);

// Makes a function of the newer shape from an old one that takes the logon area alone. Call names
// a member of the table, so the function is looked up in the session's own table when it is
// called.
template <TLogonCall Call>
int32_t OnLogon(void* svc, void* err) {
    if (!svc) return InvalidHandle;  // it has ended
    TSession& session = As<TSession>(svc);
    int32_t status = (session.Api->*Call)(session.Logon.get());
    return status == Success ? status : Fail(err, *session.Api, session.Logon, status);
}

void LinkSessions(TOciTable& table) {
    // Notes the name and no more. The connection is made together with the logon, so a wrong name
    // shows when the session begins.
    table.OCIServerAttach = [](void* server, void*, const void* name, int32_t size, uint32_t) {
        As<TNames>(server).Texts[AttrServer].assign(static_cast<const char*>(name), size_t(size));
        return int32_t(Success);
    };
    table.OCIServerDetach = [](void*, void*, uint32_t) { return int32_t(Success); };
    // Needs the server set in the service context, and the user name and password in the session
    // handle, before it is called.
    table.OCISessionBegin = [](void* svc, void* err, void* user, uint32_t, uint32_t) {
        TSession& session = As<TSession>(svc);
        auto& names = As<TNames>(user).Texts;
        auto area = std::make_shared<TLogonArea>();
        // Owns the whole TLogonArea but points at its first part, which the old calls expect. So
        // Host lives as long as a session or statement holds on to Logon.
        session.Logon = TLogonRef(area, area->Logon);
        // The lengths of -1 stand for texts that end with a zero, as those of std::string do. A
        // name that wasn't set becomes an empty text through operator[].
        int32_t status =
            session.Api->olog(area->Logon, area->Host, names[AttrUserName].data(), -1, names[AttrPassword].data(), -1,
                              session.Server->Texts[AttrServer].data(), -1, 0);
        return status == Success ? status : Fail(err, *session.Api, session.Logon, status);
    };
    // Logs off but leaves the area to its last owner, so a statement that is closed later still
    // finds the memory.
    table.OCISessionEnd = [](void* svc, void* err, void*, uint32_t) { return OnLogon<&TOci7Table::ologof>(svc, err); };
    table.OCIBreak = OnLogon<&TOci7Table::obreak>;
    table.OCITransCommit = [](void* svc, void* err, uint32_t) { return OnLogon<&TOci7Table::ocom>(svc, err); };
    table.OCITransRollback = [](void* svc, void* err, uint32_t) { return OnLogon<&TOci7Table::orol>(svc, err); };
}

// ---------------------------------------------------------------- statements

int32_t Open(TSession& session, TStatement& statement, std::string text, void* err) {
    const TOci7Table& api = *statement.Api;
    statement.Logon = session.Logon;
    int32_t status = api.oopen(&statement.Cursor, session.Logon.get(), nullptr, -1, -1, nullptr, -1);
    if (status != Success) return Fail(err, api, session.Logon, status);
    // Set before the parse, so that Close gives the cursor back when the parse fails.
    statement.IsOpen = true;
    constexpr uint32_t ownSyntax = 2;
    // The size counts the closing zero, which text has as a std::string. The parse isn't deferred,
    // so syntax errors show here, and columns can be described before the execution.
    status = api.oparse(&statement.Cursor, text.data(), int32_t(text.size() + 1), 0, ownSyntax);
    constexpr uint8_t compiledWithErrors = 0x21;
    // Both bits must be set. The parse has succeeded then, but what it created has compile errors.
    // The newer interface has ORA-24344 for that, so it is reported here as a failure, and the
    // cursor is closed.
    if (status == Success && (statement.Cursor.Warnings & compiledWithErrors) == compiledWithErrors) status = 24344;
    if (status == Success) return Success;
    int32_t result = Fail(err, api, session.Logon, status);
    statement.Close();
    return result;
}

// Chooses among the old calls: obindps for pieces and for arrays, obndra when there are lengths,
// obndrv for the rest. They take addresses, so the place and the caller's buffers must stay where
// they are until the statement has run.
int32_t Bind(TStatement& statement, TPlace& bind) {
    const TOci7Table& api = *statement.Api;
    constexpr uint8_t inPieces = 0, inArray = 1;
    void* name = bind.Name.data();
    if (bind.IsInPieces()) {
        // The place itself goes where the address of a value would stand, and ogetpi gives it back
        // as the context.
        return api.obindps(&statement.Cursor, inPieces, name, -1, &bind, bind.Size, bind.Type, 0, bind.Indicator(0),
                           nullptr, nullptr, 0, 0, 0, 0, 0, nullptr, nullptr, 0, 0);
    }
    void* value = bind.Value;
    int32_t type = bind.Type;
    if (type == TypeCursor) {
        constexpr int32_t cursorArea = 102;
        // The caller's value holds a statement handle, but the old library wants the cursor area
        // inside it. That statement doesn't go through Open and Execute, so it is marked here as
        // open and executed, and gets the logon that Close relies on.
        TStatement& cursor = As<TStatement>(Load<void*>(value));
        cursor.IsOpen = cursor.IsExecuted = true;
        cursor.Logon = statement.Logon;
        value = &cursor.Cursor;
        type = cursorArea;
    }
    // OCIBindArrayOfStruct has set a skip, so this is an array. MaxArray and CurrentArray are
    // passed on in this case alone.
    if (bind.ValueSkip) {
        return api.obindps(&statement.Cursor, inArray, name, -1, value, bind.Size, type, 0, bind.Indicator(0),
                           bind.Length(0), nullptr, int32_t(bind.ValueSkip), int32_t(bind.IndicatorSkip),
                           int32_t(bind.LengthSkip), 0, bind.MaxArray, bind.CurrentArray, nullptr, 0, 0);
    }
    if (bind.Lengths) {
        return api.obndra(&statement.Cursor, name, -1, value, bind.Size, type, -1, bind.Indicator(0), bind.Length(0),
                          nullptr, 0, nullptr, nullptr, -1, -1);
    }
    return api.obndrv(&statement.Cursor, name, -1, value, bind.Size, type, -1, bind.Indicator(0), nullptr, -1, -1);
}

// Repeated before each fetch call. When isSingle, row picks the element that the next row goes to;
// otherwise row is 0, and the library steps through the arrays by the skips.
int32_t Define(TStatement& statement, TPlace& define, uint32_t row, bool isSingle) {
    const TOci7Table& api = *statement.Api;
    constexpr uint8_t inPieces = 0, inArray = 1;
    if (define.IsInPieces()) {
        return api.odefinps(&statement.Cursor, inPieces, define.Position, &define, define.Size, define.Type, 0,
                            define.Indicator(row), nullptr, 0, 0, nullptr, nullptr, 0, 0, 0, 0);
    }
    // With a skip of 40, row 3 goes 120 bytes behind the start.
    uint8_t* value = define.Value + row * define.ValueSkip;
    if (isSingle) {
        return api.odefin(&statement.Cursor, define.Position, value, define.Size, define.Type, -1,
                          define.Indicator(row), nullptr, -1, -1, define.Length(row), nullptr);
    }
    return api.odefinps(&statement.Cursor, inArray, define.Position, value, define.Size, define.Type, 0,
                        define.Indicator(0), nullptr, 0, 0, define.Length(0), nullptr, int32_t(define.ValueSkip),
                        int32_t(define.IndicatorSkip), int32_t(define.LengthSkip), 0);
}

// Exchanges long values until the call is content. Whoever was bound or defined for them hands
// out the pieces; what nobody wants is answered with nothing, or dropped.
template <class TCall>
int32_t CallInPieces(TStatement& statement, uint32_t row, TCall call) {
    using TIn = int32_t (*)(void*, void*, uint32_t, uint32_t, void**, uint32_t*, uint8_t*, void**);
    using TOut = int32_t (*)(void*, void*, uint32_t, uint32_t, void**, uint32_t**, uint8_t*, void**, uint16_t**);
    using TDefine = int32_t (*)(void*, void*, uint32_t, void**, uint32_t**, uint8_t*, void**, uint16_t**);
    const TOci7Table& api = *statement.Api;
    int32_t status;
    uint8_t scratch[101];  // the next call still reads these two
    uint32_t own;
    // The call is repeated after each piece. A status other than these two, good or bad, ends the
    // loop and goes to the caller.
    while ((status = call()) == WantsInput || status == WantsOutput) {
        uint8_t piece = 0;
        void* context = nullptr;
        uint32_t iteration = 0, index = 0;
        if (int32_t failed = api.ogetpi(&statement.Cursor, &piece, &context, &iteration, &index)) return failed;
        // The address that Bind or Define passed as the value, a TPlace from the start, so it is
        // cast back directly.
        auto* place = static_cast<TPlace*>(context);
        void* buffer = scratch;
        void* indicator = nullptr;
        // No bytes to send, or room for 100 to receive, unless a callback says otherwise. An
        // output callback may point buffer and length to its own variables.
        own = status == WantsInput ? 0 : 100;
        uint32_t* length = &own;
        if (status == WantsInput) {
            if (place && place->InCallback) {
                reinterpret_cast<TIn>(place->InCallback)(place->Context, place, iteration, index, &buffer, length,
                                                         &piece, &indicator);
            } else {
                // An empty last piece ends a value that nobody supplies.
                piece = PieceLast;
            }
        } else if (place && place->OutCallback) {
            uint16_t* code = nullptr;
            // A copy, so what the callback writes there doesn't change the piece that osetpi is
            // told.
            uint8_t kind = piece;
            // The callback of a define has another parameter list. It gets the row that Fetch has
            // reached, where that of a bind gets iteration and index.
            if (place->Position) {
                reinterpret_cast<TDefine>(place->OutCallback)(place->Context, place, row, &buffer, &length, &kind,
                                                              &indicator, &code);
            } else {
                reinterpret_cast<TOut>(place->OutCallback)(place->Context, place, iteration, index, &buffer, &length,
                                                           &kind, &indicator, &code);
            }
        }
        // Tells the library where the piece is or goes. The bytes move when the call is repeated,
        // so buffer and length must last until then.
        if (int32_t failed = api.osetpi(&statement.Cursor, piece, buffer, length)) return failed;
    }
    return status;
}

int32_t Execute(void* svc, void* stmt, void* err, uint32_t iterations, uint32_t rowOffset, const void*, void*,
                uint32_t mode) {
    TSession& session = As<TSession>(svc);
    TStatement& statement = As<TStatement>(stmt);
    const TOci7Table& api = *statement.Api;
    // The parse at prepare is enough for the columns to be described.
    if (mode & ModeDescribeOnly) return Success;
    for (TPlace& bind : statement.Binds) {
        // An earlier execution has handed it over, and its addresses haven't changed since.
        if (bind.IsKnown) continue;
        if (int32_t status = Bind(statement, bind)) return Fail(err, api, session.Logon, status);
        bind.IsKnown = true;
    }
    int32_t status = CallInPieces(statement, 0, [&] {
        // Queries come with 0 iterations in the newer interface; here that counts as 1.
        return api.oexn(&statement.Cursor, int32_t(std::max(iterations, 1u)), int32_t(rowOffset));
    });
    const bool isBlock = statement.Cursor.Function == SqlBlock;
    // To find no rows is no failure for a query or a change. From a block it is an exception that
    // the block didn't handle, so it stays an error.
    if (status == EndOfFetch || (status == ErrorNoDataFound && !isBlock)) status = Success;
    if (status != Success) return Fail(err, api, session.Logon, status);
    statement.IsExecuted = true;
    // The commit is a second call. When it fails, its error is the result, though the statement
    // itself has run.
    return mode & ModeCommitOnSuccess ? OnLogon<&TOci7Table::ocom>(svc, err) : int32_t(Success);
}

int32_t Fetch(void* stmt, void* err, uint32_t rows, uint16_t, uint32_t) {
    TStatement& statement = As<TStatement>(stmt);
    const TOci7Table& api = *statement.Api;
    // Long values come piece by piece, and therefore row by row.
    const bool isSingle = std::ranges::any_of(statement.Defines, &TPlace::IsInPieces);
    // For 50 rows this makes 50 rounds of one row when a column comes in pieces, and otherwise one
    // round of 50.
    const uint32_t steps = isSingle ? rows : 1;
    int32_t status = Success;
    for (uint32_t row = 0; row < steps && status == Success; ++row) {
        // Done in each round, because the addresses move on with row. One column in pieces has the
        // others defined row by row too.
        for (TPlace& define : statement.Defines)
            if (int32_t failed = Define(statement, define, row, isSingle))
                return Fail(err, api, statement.Logon, failed);
        status =
            CallInPieces(statement, row, [&] { return api.ofen(&statement.Cursor, isSingle ? 1 : int32_t(rows)); });
    }
    // Rows may have arrived before the end was met; AttrRowCount tells how many. ocan ends the
    // query but leaves the cursor open, so the statement can run again.
    if (status == EndOfFetch || std::abs(status) == ErrorNoDataFound) {
        api.ocan(&statement.Cursor);
        return NoData;
    }
    return status == Success ? status : Fail(err, api, statement.Logon, status);
}

// Notes the caller's addresses without reading what stands there, since that may change until the
// execution or fetch.
TPlace& NewPlace(std::list<TPlace>& places, const TOci7Table* api, void* value, int32_t size, uint16_t type,
                 void* indicators, uint16_t* lengths) {
    TPlace& place = places.emplace_back();
    place.Api = api;
    place.Value = static_cast<uint8_t*>(value);
    place.Size = size;
    place.Type = type;
    place.Indicators = static_cast<uint8_t*>(indicators);
    place.Lengths = reinterpret_cast<uint8_t*>(lengths);
    return place;
}

void LinkStatements(TOciTable& table) {
    table.OCIStmtPrepare3 = [](void* svc, void* stmt, void* err, const void* text, uint32_t size, uint32_t, uint32_t) {
        TStatement& statement = As<TStatement>(stmt);
        // Comes before the area is cleared, because oclose needs what is in it.
        statement.Close();
        statement.Cursor = {};
        statement.IsExecuted = false;
        // Handles given out for earlier binds and defines are no longer valid after this.
        statement.Binds.clear();
        statement.Defines.clear();
        // The copy supplies the closing zero that Open counts on and the caller's text may lack.
        return Open(As<TSession>(svc), statement, std::string(static_cast<const char*>(text), size), err);
    };
    table.OCIStmtExecute = Execute;
    table.OCIStmtFetch = Fetch;
    table.OCIBindByName = [](void* stmt, void** bind, void*, const void* name, int32_t nameSize, void* value,
                             int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t*,
                             uint32_t maxArray, uint32_t* currentArray, uint32_t) {
        TStatement& statement = As<TStatement>(stmt);
        std::string text(static_cast<const char*>(name), size_t(nameSize));
        // A second bind of the same name replaces the first, whose handle is gone with it. The new
        // place starts as not known, so the next execution hands it over.
        statement.Binds.remove_if([&](const TPlace& known) { return known.Name == text; });
        TPlace& place = NewPlace(statement.Binds, statement.Api, value, size, type, indicators, lengths);
        place.Name = text;
        place.MaxArray = maxArray;
        place.CurrentArray = currentArray;
        *bind = static_cast<THandle*>(&place);
        return int32_t(Success);
    };
    table.OCIDefineByPos = [](void* stmt, void** define, void*, uint32_t position, void* value, int32_t size,
                              uint16_t type, void* indicators, uint16_t* lengths, uint16_t*, uint32_t) {
        TStatement& statement = As<TStatement>(stmt);
        // Otherwise a column that is defined again would be handed over twice in each fetch.
        statement.Defines.remove_if([&](const TPlace& known) { return known.Position == int32_t(position); });
        TPlace& place = NewPlace(statement.Defines, statement.Api, value, size, type, indicators, lengths);
        place.Position = int32_t(position);
        *define = static_cast<THandle*>(&place);
        return int32_t(Success);
    };
    // Serves both, as a bind and a define are each a TPlace. For a bind it must come before the
    // execution, since a known one isn't handed over again.
    table.OCIBindArrayOfStruct = table.OCIDefineArrayOfStruct =
        [](void* place, void*, uint32_t valueSkip, uint32_t indicatorSkip, uint32_t lengthSkip, uint32_t) {
            As<TPlace>(place).ValueSkip = valueSkip;
            As<TPlace>(place).IndicatorSkip = indicatorSkip;
            As<TPlace>(place).LengthSkip = lengthSkip;
            return int32_t(Success);
        };
    // The context meant for the output callback isn't taken: both callbacks get the one that came
    // with the input. They are kept as void* and get their types back in CallInPieces.
    table.OCIBindDynamic = [](void* bind, void*, void* context, void* in, void*, void* out) {
        As<TPlace>(bind).Context = context;
        As<TPlace>(bind).InCallback = in;
        As<TPlace>(bind).OutCallback = out;
        return int32_t(Success);
    };
    table.OCIDefineDynamic = [](void* define, void*, void* context, void* callback) {
        As<TPlace>(define).Context = context;
        As<TPlace>(define).OutCallback = callback;
        return int32_t(Success);
    };
}

}  // namespace

// Built once, on first use, and the same for all sessions, since the handles know which library to
// call. Entries that none of the three functions sets keep what TOciTable starts them with.
const TOciTable& Oci7Adapter() {
    static const TOciTable table = [] {
        TOciTable result;
        LinkHandles(result);
        LinkSessions(result);
        LinkStatements(result);
        return result;
    }();
    return table;
}

}  // namespace lumaris
