/*
 * Keeps the client's side of a statement: where its binds and defines point, what its attributes
 * tell, and when its cursor on the server is given up. The binds belong to one list, while two
 * others point into it by name and by position, so resetting a bind must not move it. A reset has
 * two depths: one drops everything learned from the text, the other only what belongs to a run. A
 * handle can also take over a cursor that the server opened, whose columns are described when
 * their count is first asked for.
 */
#include "oranet/Statement.h"

#include <algorithm>

#include "base/Text.h"
#include "oranet/Descriptors.h"

namespace lumaris {

using namespace oci;

namespace {

// The function code of OCI for the command code in an error block.
uint16_t SqlFunction(uint16_t command) {
    // Indexed by the command, from 0 to 69; the ranges further down go on from 70.
    constexpr uint8_t First[] = {0,  1,  3,  4,  18, 15, 5,  9,  22, 20, 21, 41, 8,  13, 14, 26, 16, 28,
                                 29, 30, 31, 10, 7,  23, 24, 25, 35, 0,  37, 38, 39, 40, 41, 42, 43, 44,
                                 45, 46, 47, 48, 49, 50, 51, 52, 53, 54, 55, 34, 33, 32, 27, 19, 12, 11,
                                 6,  2,  17, 57, 59, 59, 60, 61, 62, 63, 64, 65, 66, 67, 68, 0};
    if (command < std::size(First)) return First[command];
    if (command == 166) return 165;
    if (command == 188) return 189;
    // Further commands keep their number.
    constexpr struct {
        uint8_t From, To;
    } Same[] = {{70, 86},   {91, 99},   {157, 164}, {167, 183}, {192, 192}, {200, 202},
                {212, 212}, {214, 220}, {226, 228}, {239, 241}, {243, 251}, {253, 255}};
    // 75 lies between 70 and 86 and stays 75; 90 is in none of the ranges and gives 0.
    for (auto range : Same)
        if (command >= range.From && command <= range.To) return command;
    return 0;
}

}  // namespace

TNetStmt::TNetStmt(TNetEnvHandle* env) : TNetHandle(env) {}

// The implicit results go first, while this object is still whole. The cursor is closed last, and
// as nobody is left to hear of a failure, its status is dropped.
TNetStmt::~TNetStmt() {
    DropImplicitResults();
    if (owner_) {  // freed by the caller, ahead of its owner
        auto& siblings = owner_->implicitResults_;
        auto self = std::find_if(siblings.begin(), siblings.end(), [&](auto& item) { return item.get() == this; });
        // The owner's list holds this object in a unique_ptr. It has to let go before the entry is
        // erased, or the object would be deleted a second time.
        if (self != siblings.end()) self->release(), siblings.erase(self);
    }
    CloseCursor(nullptr);
}

void TNetStmt::DropImplicitResults() {
    // Cuts the link first: a child that still knew its owner would erase itself from the list
    // while the list is being cleared.
    for (auto& child : implicitResults_) child->owner_ = nullptr;
    implicitResults_.clear();
}

int32_t TNetStmt::WithoutSession(TNetErrorHandle* error) const {
    if (!error) return Error;
    // Not ORA-03114: another session may be going on.
    if (SvcCtx.HasEnded()) return error->Store(1001, "ORA-01001: invalid cursor\n");
    return error->Store(24337, "ORA-24337: statement handle not prepared\n");
}

// ---------------------------------------------------------------- binds and defines

int32_t TNetStmt::BadBind(TNetErrorHandle* error) {
    if (error) error->Store(1036, "ORA-01036: illegal variable name/number\n");
    return Error;
}

void TNetStmt::SetBuffers(TNetParam& param, const TNetBuffers& buffers, TNetParam** result) {
    // Only the pointers and sizes are taken over, so the caller's memory must last until the run
    // or fetch that uses it. Defines come through here too and also reset bindsUnchanged_.
    param.Buffers = buffers;
    bindsUnchanged_ = false;
    if (result) *result = &param;
}

int32_t TNetStmt::BindByName(TNetErrorHandle* error, std::string_view name, const TNetBuffers& buffers,
                             TNetParam** bind) {
    // The list has one entry for each name, its first occurrence; a later one in SQL text can be
    // reached by position only.
    auto found =
        std::find_if(bindNames_.begin(), bindNames_.end(), [&](TNetParam* item) { return SameText(item->Name, name); });
    if (found == bindNames_.end()) return BadBind(error);
    SetBuffers(**found, buffers, bind);
    (*found)->CharsetId = 0;
    (*found)->CharsetForm = 0;
    return Success;
}

int32_t TNetStmt::BindByPos(TNetErrorHandle* error, uint32_t position, const TNetBuffers& buffers, TNetParam** bind) {
    // Position 0 needs its own test, since 0 - 1 would wrap around to a huge index.
    if (position == 0 || position > bindsByPosition_.size()) return BadBind(error);
    TNetParam& param = *bindsByPosition_[position - 1];
    SetBuffers(param, buffers, bind);
    param.CharsetId = 0;
    param.CharsetForm = 0;
    return Success;
}

int32_t TNetStmt::DefineByPos(TNetErrorHandle* error, uint32_t position, const TNetBuffers& buffers,
                              TNetParam** define) {
    constexpr uint32_t MostColumns = 65535;
    if (position == 0 || position > MostColumns) return BadBind(error);
    // Defines may come in any order: position 3 as the first makes three entries, of which two
    // stay null until they are defined. The limit above keeps a wild position from claiming
    // memory.
    if (defines_.size() < position) defines_.resize(position);
    auto& param = defines_[position - 1];
    // A second define for the position fills the same object, so a pointer handed out earlier
    // remains valid.
    if (!param) param = std::make_unique<TNetParam>(this, "", true);
    SetBuffers(*param, buffers, define);
    return Success;
}

// ---------------------------------------------------------------- attributes

int32_t TNetStmt::GetAttribute(void* value, uint32_t* size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        // For a query the rows that arrived here count; for other statements it is the number the
        // server reported.
        case AttrRowCount: Store<uint32_t>(value, BringsRows() ? fetchedRows_ : result_.RowCount); break;
        case AttrSqlFunction: Store<uint16_t>(value, SqlFunction(result_.SqlCommand)); break;
        case AttrParamCount:
            // Stored ahead of the description, so that the caller finds 0 if that fails.
            Store<uint32_t>(value, 0);
            if (needsDescribe_)
                if (int32_t status = Describe(error)) return status;
            Store<uint32_t>(value, uint32_t(columns_.Size()));
            break;
        case AttrDescriptionNumber: Store<uint32_t>(value, columns_.Number()); break;
        case AttrRowId: {
            auto* rowid = NetHandle<TNetRowIdDescriptor>(value);
            if (!rowid) return InvalidHandle;
            rowid->Rowid = result_.LastRowid;
            break;
        }
        case AttrStmtType: Store<uint16_t>(value, type_); break;
        case AttrParseErrorOffset: Store<int16_t>(value, result_.ParseErrorOffset); break;
        case AttrStmtState: Store<uint32_t>(value, state_); break;
        case AttrImplicitResultCount: Store<uint32_t>(value, uint32_t(implicitResults_.size())); break;
        default: return TNetHandle::GetAttribute(value, size, attribute, error);
    }
    return Success;
}

int32_t TNetStmt::SetAttribute(const void* value, uint32_t size, uint32_t attribute, TNetErrorHandle* error) {
    switch (attribute) {
        case AttrPrefetchRows: prefetchRows_ = Load<uint32_t>(value); break;
        case AttrPrefetchMemory: break;
        default: return TNetHandle::SetAttribute(value, size, attribute, error);
    }
    return Success;
}

int32_t TNetStmt::ParamGet(TNetErrorHandle*, void** param, uint32_t position) {
    // Knows only the columns described so far and doesn't ask the server, so for a cursor that the
    // server opened AttrParamCount has to be read first. NoData past the last column lets a caller
    // loop without knowing the count.
    bool exists = position > 0 && position <= columns_.Size();
    *param = exists ? columns_[position - 1].GetHandle() : nullptr;
    return exists ? Success : NoData;
}

TNetStmt* TNetStmt::ImplicitResult(uint32_t index) {
    return index < implicitResults_.size() ? implicitResults_[index].get() : nullptr;
}

// ---------------------------------------------------------------- the cursor

void TNetStmt::AttachCursor(TNetSvcCtx* svc, int32_t cursorId) {
    CloseCursor(nullptr);
    // Not covered by the line above: CloseCursor returns early when there was no cursor, and then
    // forgets nothing.
    Forget();
    SvcCtx = svc;
    connection_ = svc->ConnectionRef();
    needsDescribe_ = cursorId != 0;
    mode_ = TCallMode::Separate;
    result_ = {};
    // With number 0 the handle stays without a cursor, in the state of a new one.
    if (cursorId) result_.Cursor = svc->ServerCursor(cursorId);
    state_ = cursorId ? StateExecuted : StateInitialized;
}

// The binds are gone by the time ForgetRun is called, so it has none to rebuild.
void TNetStmt::Forget() {
    givenSql_.clear();
    columns_.Forget();
    bindsByPosition_.clear();
    bindNames_.clear();
    binds_.clear();
    ForgetRun();
}

// All but what the text and the last description told.
void TNetStmt::ForgetRun() {
    defines_.clear();
    // Each bind is built anew in the same place, because bindNames_ and bindsByPosition_ point to
    // it. Its name comes from the text and is carried over; buffers and character set go.
    for (auto& bind : binds_) {
        std::string name = std::move(bind->Name);
        std::destroy_at(bind.get());
        std::construct_at(bind.get(), this, std::move(name));
    }
    bindDirections_.clear();
    rows_.Forget();
    fetchedRows_ = 0;
    deferredStatus_ = Success;
    // Makes the next run send the text to be parsed again, with all binds.
    result_.Cursor.Parsed = bindsUnchanged_ = false;
    columns_.Expire();
}

int32_t TNetStmt::CloseCursor(TNetErrorHandle* error) {
    // Taken out before anything is sent, so that the number can't be closed twice, even if the
    // call fails or leads back here.
    TServerCursor cursor = std::exchange(result_.Cursor, {});
    if (!cursor.Id) return Success;
    int32_t status = Success;
    // Null once the logon of the cursor has ended; the server has dropped the cursor with it, and
    // only the local state is left to clear.
    if (TNetSvcCtx* svc = cursor.SvcCtx()) {
        // With one-call queries the next one takes the number along. In the middle of a
        // reply, as when a row brings a new cursor for this handle, nothing can be sent.
        TTNSConnection& connection = svc->GetConnection();
        if (svc->UseOneCallQuery() || !connection.IsIdle()) {
            // Only notes the number with the logon the cursor belongs to; no round trip is made
            // for it.
            cursor.Logon->CloseCursor(cursor.Id);
        } else if (connection.IsConnected()) {
            status = svc->Guard(error, nullptr, [&] {
                svc->WriteFunctionHeader(FnClose);
                connection.WriteUB4(uint32_t(cursor.Id));
                return svc->ReadCallReply(error);
            });
        }
    }
    // Done whatever the server answered: after a failed close the handle is just as empty, and
    // only the status tells of it.
    needsDescribe_ = false;
    mode_ = TCallMode::Separate;
    state_ = StateInitialized;
    Forget();
    return status;
}

}  // namespace lumaris
