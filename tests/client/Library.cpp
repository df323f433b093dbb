// An Oracle client library for tests: the call interface as an installed client offers it, served
// by a second copy of the direct protocol. Loaded in place of libclntsh.so, it puts the stand-in
// database behind connections that ask for a client.
#include <cstdlib>
#include <map>
#include <mutex>

#include "base/Bytes.h"
#include "oranet/DirectApi.h"

using namespace lumaris;

namespace {

const TOciTable& Direct() { return DirectTable(); }

// No exception may reach the other copy, whose types have the same names.
template <auto Entry>
struct TGuard;
// Takes the result and argument types from the table's field, so Call has exactly the signature of
// the entry it wraps. The primary template has no body, so a field that isn't a function pointer
// doesn't compile.
template <class R, class... Args, R (*TOciTable::*Entry)(Args...)>
struct TGuard<Entry> {
    // The pointer is read from the table at each call, and any exception ends here as a result the
    // caller can test.
    static R Call(Args... args) {
        try {
            return (Direct().*Entry)(args...);
        } catch (...) {
            // An error number turned into a pointer would look like a valid result, so functions
            // that return pointers report failure with null.
            if constexpr (std::is_pointer_v<R>) return nullptr;
            else return R(oci::Error);
        }
    }
};

// What clients are told and the direct protocol does without.
bool IsClientOnly(uint32_t handleType, uint32_t attribute) {
    // OCIAttrSet asks this before it goes to the protocol. The handle type is part of the
    // question, as an attribute is meant for the client alone only on the handle named beside it.
    switch (handleType) {
        case oci::HandleServer: return attribute == oci::AttrInternalName || attribute == oci::AttrFailoverCallback;
        case oci::HandleSvcCtx: return attribute == oci::AttrStmtCacheSize;
        case oci::HandleBind: return attribute == oci::AttrMaxDataSize || attribute == oci::AttrMaxCharSize;
        case oci::HandleEnv: return attribute == oci::AttrNotificationPort;
        default: return false;
    }
}

// How many implicit results of each statement have been handed out.
std::mutex resultsMutex;
// The key is the address of the statement handle and the value is the index of the next result. An
// entry appears at the first request and goes when the statement is executed again or released.
std::map<void*, uint32_t> results;

// Takes the mutex itself, so it must not be called with the mutex held. A statement that has no
// entry is fine.
void ForgetResults(void* stmt) {
    std::lock_guard lock(resultsMutex);
    results.erase(stmt);
}

}  // namespace

// A function that jumps to its guarded entry: so the arguments needn't be named again.
#define EXPORT(name)                                                  \
    extern "C" TOciTable::F##name entry##name;                        \
    TOciTable::F##name entry##name = &TGuard<&TOciTable::name>::Call; \
    asm(".text\n.globl " #name "\n.type " #name ", @function\n" #name \
        ":\n"                                                         \
        "\tjmp *entry" #name "(%rip)\n.size " #name ", .-" #name "\n");

// clang-format off
EXPORT(OCIBindArrayOfStruct) EXPORT(OCIBindByName) EXPORT(OCIBindByPos) EXPORT(OCIBindDynamic)
EXPORT(OCIBreak) EXPORT(OCIDefineArrayOfStruct) EXPORT(OCIDefineByPos) EXPORT(OCIDefineDynamic)
EXPORT(OCIDescribeAny) EXPORT(OCIDescriptorAlloc) EXPORT(OCIDescriptorFree) EXPORT(OCIErrorGet)
EXPORT(OCIHandleAlloc) EXPORT(OCIHandleFree) EXPORT(OCIParamGet) EXPORT(OCIPasswordChange)
EXPORT(OCIServerAttach) EXPORT(OCIServerDetach) EXPORT(OCIServerVersion) EXPORT(OCISessionBegin)
EXPORT(OCISessionEnd) EXPORT(OCITransCommit) EXPORT(OCITransRollback) EXPORT(OCIStmtFetch)
EXPORT(OCIStmtPrepare) EXPORT(OCIRowidToChar) EXPORT(OCIEnvCreate)
EXPORT(OCILobCharSetForm) EXPORT(OCILobCreateTemporary) EXPORT(OCILobFreeTemporary)
EXPORT(OCILobIsTemporary) EXPORT(OCILobFileClose) EXPORT(OCILobFileExists) EXPORT(OCILobFileGetName)
EXPORT(OCILobFileIsOpen) EXPORT(OCILobFileOpen) EXPORT(OCILobFileSetName) EXPORT(OCILobGetLength)
EXPORT(OCILobLocatorIsInit) EXPORT(OCILobRead) EXPORT(OCILobTrim) EXPORT(OCILobWrite)
EXPORT(OCIDateTimeConstruct) EXPORT(OCIDateTimeGetDate) EXPORT(OCIDateTimeGetTime)
EXPORT(OCIDateTimeGetTimeZoneOffset) EXPORT(OCIIntervalGetDaySecond) EXPORT(OCIIntervalGetYearMonth)
EXPORT(OCIIntervalSetDaySecond) EXPORT(OCIIntervalSetYearMonth)
EXPORT(OCIDateTimeAssign) EXPORT(OCIDateTimeCheck) EXPORT(OCIDateTimeCompare) EXPORT(OCIDateTimeFromText)
EXPORT(OCIDateTimeGetTimeZoneName) EXPORT(OCIDateTimeToText) EXPORT(OCIIntervalAssign)
EXPORT(OCIIntervalCheck) EXPORT(OCIIntervalCompare) EXPORT(OCIIntervalFromNumber) EXPORT(OCIIntervalFromText)
EXPORT(OCIIntervalToText) EXPORT(OCINumberAssign) EXPORT(OCINumberCmp) EXPORT(OCINumberFromInt)
EXPORT(OCINumberFromReal) EXPORT(OCINumberFromText) EXPORT(OCINumberToInt) EXPORT(OCINumberToReal)
EXPORT(OCINumberToText)
// Objects as a whole: a real client lays their attributes out in another way.
EXPORT(OCITypeByName) EXPORT(OCIBindObject) EXPORT(OCIDefineObject) EXPORT(OCIObjectNew) EXPORT(OCIObjectFree)
EXPORT(OCIObjectGetInd) EXPORT(OCIObjectCopy) EXPORT(OCIStringAssignText) EXPORT(OCILobAssign)
EXPORT(OCIXMLTypeNew) EXPORT(OCIXMLTypeCreateFromSrc) EXPORT(OCIPStreamFromXMLType) EXPORT(OCIPStreamRead)
EXPORT(OCIPStreamClose) EXPORT(OCIAnyDataAccess) EXPORT(OCIAnyDataConvert) EXPORT(OCIAnyDataGetType)
// clang-format on

#pragma GCC visibility push(default)
                    extern "C" {

    // A test can pose as another client: with CLIENT_MAJOR_VERSION set to 12 the answer is
    // 12.3.0.0.0, and without it 19.3.0.0.0. All five pointers are written without a check.
    void OCIClientVersion(int32_t * major, int32_t * minor, int32_t * update, int32_t * patch, int32_t * portUpdate) {
        const char* version = std::getenv("CLIENT_MAJOR_VERSION");
        *major = version ? std::atoi(version) : 19;
        *minor = 3;
        *update = *patch = *portUpdate = 0;
    }

    // Only the mode is passed on. The context, the memory callbacks and both character sets are
    // dropped, whatever the caller gives.
    int32_t OCIEnvNlsCreate(void** env, uint32_t mode, void*, void*, void*, void*, size_t, void**, uint16_t, uint16_t) {
        return Direct().OCIEnvCreate(env, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    }

    // EXPORT takes the exported name from the table's field, and the field here is OCIAttrGet1. So
    // this function and OCIAttrSet are written by hand.
    int32_t OCIAttrGet(void* target, uint32_t type, void* value, uint32_t* size, uint32_t attribute, void* err) {
        return Direct().OCIAttrGet1(target, type, value, size, attribute, err);
    }

    int32_t OCIAttrSet(void* target, uint32_t type, void* value, uint32_t size, uint32_t attribute, void* err) {
        // The value is dropped but the caller hears of success, as it would from a client that
        // knows the attribute.
        if (IsClientOnly(type, attribute)) return oci::Success;
        return Direct().OCIAttrSet1(target, type, value, size, attribute, err);
    }

    // The caller gives a service context and expects a new statement. A handle is allocated from
    // an environment, so that is read from the context first, then the handle is made, then the
    // text is prepared on it. Each step runs only if the one before succeeded. The cache key is
    // ignored.
    int32_t OCIStmtPrepare2(void* svc, void** stmt, void* err, const void* text, uint32_t size, const void*, uint32_t,
                            uint32_t language, uint32_t mode) {
        void* env = nullptr;
        int32_t status = Direct().OCIAttrGet1(svc, oci::HandleSvcCtx, &env, nullptr, oci::AttrEnv, err);
        if (status == oci::Success) status = Direct().OCIHandleAlloc(env, stmt, oci::HandleStmt, 0, nullptr);
        if (status != oci::Success) return status;
        return Direct().OCIStmtPrepare3(svc, *stmt, err, text, size, language, mode);
    }

    int32_t OCIStmtRelease(void* stmt, void*, const void*, uint32_t, uint32_t) {
        // The count goes before the handle does. Once freed, the address may be given to a new
        // statement, which would then begin past its first result, or lose its count to a late
        // erase.
        ForgetResults(stmt);
        return Direct().OCIHandleFree(stmt, oci::HandleStmt);
    }

    int32_t OCIStmtExecute(void* svc, void* stmt, void* err, uint32_t iterations, uint32_t rowOffset,
                           const void* snapIn, void* snapOut, uint32_t mode) {
        // Each execution has its own implicit results, so the numbering starts again from 0.
        ForgetResults(stmt);
        return TGuard<&TOciTable::OCIStmtExecute>::Call(svc, stmt, err, iterations, rowOffset, snapIn, snapOut, mode);
    }

    int32_t OCILobGetLength2(void* svc, void* err, void* locator, uint64_t* length) {
        // The table's entry counts in 32 bits, so its answer goes through a local of that size.
        // The zero gives *length a defined value even when the call fails without writing one.
        uint32_t shortLength = 0;
        int32_t status = TGuard<&TOciTable::OCILobGetLength>::Call(svc, err, locator, &shortLength);
        *length = shortLength;
        return status;
    }

    int32_t OCILobRead2(void* svc, void* err, void* locator, uint64_t* bytes, uint64_t* characters, uint64_t offset,
                        void* buffer, uint64_t size, uint8_t, void* context, void* callback, uint16_t charset,
                        uint8_t form) {
        // One amount stands for two counters: characters if that one isn't zero, otherwise bytes.
        // *characters is not written, so it still tells the unit after the call: if 10 characters
        // are asked for and 8 are read, *bytes becomes 16. The offset and size are narrowed to 32
        // bits and must fit in them.
        uint32_t amount = uint32_t(*characters ? *characters : *bytes);
        int32_t status = TGuard<&TOciTable::OCILobRead>::Call(svc, err, locator, &amount, uint32_t(offset), buffer,
                                                              uint32_t(size), context, callback, charset, form);
        *bytes = *characters ? 2 * uint64_t(amount) : amount;
        return status;
    }

    int32_t OCIStmtGetNextResult(void* stmt, void* err, void** result, uint32_t* type, uint32_t) {
        std::lock_guard lock(resultsMutex);
        // The client's call has no index, while the protocol wants one. A new entry starts at 0,
        // so successive calls ask for 0, 1, 2, and the index moves on whatever the status. The
        // lock is held over the whole call, so two threads can't ask for the same result.
        return Direct().OCIStmtGetNextResult(stmt, err, result, type, results[stmt]++);
    }

}  // extern "C"
#pragma GCC visibility pop
