#include "oranet/DirectApi.h"

#include "base/Text.h"
#include "oranet/Descriptors.h"
#include "oranet/Lob.h"
#include "oranet/NetText.h"
#include "oranet/ObjectInstances.h"
#include "oranet/Statement.h"

namespace lumaris {

using namespace oci;

namespace {

TNetErrorHandle* ErrorOf(void* handle) { return NetHandle<TNetErrorHandle>(handle); }

bool IsWide(TNetHandle* handle) {
    TNetEnvHandle* env = handle ? handle->Environment() : nullptr;
    return env && env->UTF16Mode;
}

// Calls `action` on the objects behind a caller's handles; InvalidHandle when one is none.
template <class T, class F>
int32_t With(const void* handle, F&& action) {
    T* object = NetHandle<T>(handle);
    return object ? action(*object) : int32_t(InvalidHandle);
}
template <class T, class U, class F>
int32_t With(const void* first, const void* second, F&& action) {
    T* a = NetHandle<T>(first);
    U* b = NetHandle<U>(second);
    return a && b ? action(*a, *b) : int32_t(InvalidHandle);
}

int32_t Give(void** result, TNetHandle* handle) {
    *result = handle ? handle->GetHandle() : nullptr;
    return handle ? Success : InvalidHandle;
}

// ---------------------------------------------------------------- handles

TNetHandle* NewHandle(TNetEnvHandle* env, uint32_t type) {
    switch (type) {
        case HandleError: return new TNetErrorHandle(env);
        case HandleSvcCtx: return new TNetSvcCtx(env);
        case HandleStmt: return new TNetStmt(env);
        case HandleDescribe: return new TNetDescribeHandle(env);
        case HandleServer: return new TNetServerHandle(env);
        case HandleSession: return new TNetSessionHandle(env);
        default: return nullptr;
    }
}

TNetHandle* NewDescriptor(TNetEnvHandle* env, uint32_t type) {
    switch (type) {
        case DescriptorLob: return new TNetLobLocator(env);
        case DescriptorFile: return new TNetLobLocator(env, TypeBFile);
        case DescriptorRowId: return new TNetRowIdDescriptor(env);
        case DescriptorIntervalYM:
        case DescriptorIntervalDS: return new TNetIntervalDescriptor(env, int(type));
        case DescriptorTimeStamp:
        case DescriptorTimeStampTZ:
        case DescriptorTimeStampLTZ: return new TNetDateTimeDescriptor(env, int(type));
        case DescriptorXmlStream: return new TNetXMLStream(env);
        default: return nullptr;
    }
}

int32_t Free(void* handle) {
    return With<TNetHandle>(handle, [](TNetHandle& object) {
        delete &object;
        return int32_t(Success);
    });
}

template <TNetHandle* (*Create)(TNetEnvHandle*, uint32_t)>
int32_t Allocate(const void* parent, void** handle, uint32_t type, size_t, void**) {
    *handle = nullptr;
    return With<TNetEnvHandle>(parent, [&](TNetEnvHandle& env) { return Give(handle, Create(&env, type)); });
}

int32_t AttrGet(void* target, uint32_t, void* value, uint32_t* size, uint32_t attribute, void* err) {
    return With<TNetHandle>(
        target, [&](TNetHandle& object) { return object.GetAttribute(value, size, attribute, ErrorOf(err)); });
}

int32_t AttrSet(void* target, uint32_t, const void* value, uint32_t size, uint32_t attribute, void* err) {
    return With<TNetHandle>(
        target, [&](TNetHandle& object) { return object.SetAttribute(value, size, attribute, ErrorOf(err)); });
}

int32_t ErrorGet(void* handle, uint32_t, void*, int32_t* code, void* buffer, uint32_t size, uint32_t type) {
    TNetErrorHandle* error = ErrorOf(handle);
    if (type != HandleError || !error) return InvalidHandle;
    *code = error->ErrorCode;
    if (!error->ErrorCode) return NoData;
    StrToOCIBuffer(error->ErrorText, buffer, size, IsWide(error));
    return Success;
}

void LinkHandles(TOciTable& table) {
    table.OCIEnvCreate = [](void** env, uint32_t mode, const void*, void*, void*, void*, size_t, void**) {
        return Give(env, new TNetEnvHandle(mode));
    };
    table.OCIHandleAlloc = Allocate<NewHandle>;
    table.OCIHandleFree = [](void* handle, uint32_t) { return handle ? Free(handle) : int32_t(Success); };
    table.OCIDescriptorAlloc = Allocate<NewDescriptor>;
    table.OCIDescriptorFree = [](void* descriptor, uint32_t type) {
        return descriptor && type != DescriptorParam ? Free(descriptor) : int32_t(Success);
    };
    table.OCIErrorGet = ErrorGet;
    table.OCIAttrGet1 = AttrGet;
    table.OCIAttrGet2 = [](void* target, uint32_t type, int32_t* value, uint32_t* size, uint32_t attribute, void* err) {
        if (value) Store<int32_t>(value, 0);  // the attribute may be narrower
        return AttrGet(target, type, value, size, attribute, err);
    };
    table.OCIAttrSet1 = [](void* target, uint32_t type, void* value, uint32_t size, uint32_t attribute, void* err) {
        return AttrSet(target, type, value, size, attribute, err);
    };
    table.OCIAttrSet2 = [](void* target, uint32_t type, int32_t* value, uint32_t size, uint32_t attribute, void* err) {
        return AttrSet(target, type, value, size, attribute, err);
    };
    table.OCIParamGet = [](const void* handle, uint32_t, void* err, void** param, uint32_t position) {
        return With<TNetHandle>(handle,
                                [&](TNetHandle& object) { return object.ParamGet(ErrorOf(err), param, position); });
    };
}

// ---------------------------------------------------------------- sessions

void LinkSessions(TOciTable& table) {
    table.OCIServerAttach = [](void* server, void*, const void* name, int32_t size, uint32_t) {
        return With<TNetServerHandle>(server, [&](TNetServerHandle& object) {
            object.ServerString = OCITextToStr(IsWide(&object), name, size_t(std::max(size, 0)));
            return int32_t(Success);
        });
    };
    table.OCIServerDetach = [](void*, void*, uint32_t) { return int32_t(Success); };
    table.OCISessionBegin = [](void* svc, void* err, void* session, uint32_t, uint32_t mode) {
        return With<TNetSvcCtx, TNetSessionHandle>(svc, session, [&](TNetSvcCtx& context, TNetSessionHandle& who) {
            return context.Logon(ErrorOf(err), who, mode);
        });
    };
    table.OCISessionEnd = [](void* svc, void* err, void*, uint32_t) {
        return With<TNetSvcCtx>(svc, [&](TNetSvcCtx& context) { return context.Logoff(ErrorOf(err)); });
    };
    table.OCIServerVersion = [](void* handle, void* err, void* buffer, uint32_t size, uint8_t type) {
        if (type != HandleSvcCtx) return int32_t(Success);
        return With<TNetSvcCtx>(
            handle, [&](TNetSvcCtx& context) { return context.GetServerVersionText(ErrorOf(err), buffer, size); });
    };
    table.OCIBreak = [](void* svc, void* err) {
        return With<TNetSvcCtx>(svc, [&](TNetSvcCtx& context) { return context.Break(ErrorOf(err)); });
    };
    table.OCIPasswordChange = [](void* svc, void* err, const void* user, uint32_t userSize, const void* oldPassword,
                                 uint32_t oldSize, const void* newPassword, uint32_t newSize, uint32_t) {
        return With<TNetSvcCtx>(svc, [&](TNetSvcCtx& context) {
            return context.ChangePassword(ErrorOf(err), user, userSize, oldPassword, oldSize, newPassword, newSize);
        });
    };
    table.OCITransCommit = [](void* svc, void* err, uint32_t) {
        return With<TNetSvcCtx>(svc, [&](TNetSvcCtx& context) { return context.Commit(ErrorOf(err)); });
    };
    table.OCITransRollback = [](void* svc, void* err, uint32_t) {
        return With<TNetSvcCtx>(svc, [&](TNetSvcCtx& context) { return context.Rollback(ErrorOf(err)); });
    };
}

// ---------------------------------------------------------------- statements

int32_t PrepareStatement(TNetStmt& statement, void* err, const void* text, uint32_t size) {
    std::string sql = OCITextToStr(IsWide(&statement), text, size);
    while (!sql.empty() && uint8_t(sql.back()) <= ' ') sql.pop_back();
    return statement.Prepare(ErrorOf(err), std::move(sql));
}

int32_t PrepareInContext(void* svc, void* stmt, void* err, const void* text, uint32_t size) {
    return With<TNetSvcCtx, TNetStmt>(svc, stmt, [&](TNetSvcCtx& context, TNetStmt& statement) {
        statement.SvcCtx = &context;
        return PrepareStatement(statement, err, text, size);
    });
}

TNetBuffers Buffers(void* value, int32_t size, uint16_t type, void* indicators, uint16_t* lengths) {
    return {.DataType = type,
            .Value = static_cast<uint8_t*>(value),
            .ValueSize = size,
            .Indicators = static_cast<uint8_t*>(indicators),
            .Lengths = reinterpret_cast<uint8_t*>(lengths)};
}

int32_t SetSkips(void* param, void*, uint32_t valueSkip, uint32_t indicatorSkip, uint32_t lengthSkip, uint32_t) {
    return With<TNetParam>(param, [&](TNetParam& object) {
        object.Buffers.ValueSkip = valueSkip;
        object.Buffers.IndicatorSkip = indicatorSkip;
        object.Buffers.LengthSkip = lengthSkip;
        return int32_t(Success);
    });
}

void LinkStatements(TOciTable& table) {
    table.OCIStmtPrepare = [](void* stmt, void* err, const void* text, uint32_t size, uint32_t, uint32_t) {
        return With<TNetStmt>(stmt, [&](TNetStmt& statement) { return PrepareStatement(statement, err, text, size); });
    };
    table.OCIStmtPrepare2 = [](void* svc, void** stmt, void* err, const void* text, uint32_t size, const void*,
                               uint32_t, uint32_t, uint32_t) { return PrepareInContext(svc, *stmt, err, text, size); };
    table.OCIStmtPrepare3 = [](void* svc, void* stmt, void* err, const void* text, uint32_t size, uint32_t, uint32_t) {
        return PrepareInContext(svc, stmt, err, text, size);
    };
    table.OCIStmtExecute = [](void* svc, void* stmt, void* err, uint32_t iterations, uint32_t rowOffset, const void*,
                              void*, uint32_t mode) {
        return With<TNetSvcCtx, TNetStmt>(svc, stmt, [&](TNetSvcCtx& context, TNetStmt& statement) {
            statement.SvcCtx = &context;
            if (mode & ModeDescribeOnly) return statement.Describe(ErrorOf(err));
            return statement.Execute(ErrorOf(err), iterations, rowOffset, mode);
        });
    };
    table.OCIStmtFetch = [](void* stmt, void* err, uint32_t rows, uint16_t, uint32_t) {
        return With<TNetStmt>(stmt, [&](TNetStmt& statement) { return statement.Fetch(ErrorOf(err), rows); });
    };
    table.OCIStmtGetNextResult = [](void* stmt, void*, void** result, uint32_t* type, uint32_t index) {
        return With<TNetStmt>(stmt, [&](TNetStmt& statement) {
            constexpr uint32_t ResultIsSelect = 1;
            TNetStmt* child = statement.ImplicitResult(index);
            *result = child ? child->GetHandle() : nullptr;
            if (type) *type = ResultIsSelect;
            return int32_t(child ? Success : NoData);
        });
    };

    table.OCIBindByName = [](void* stmt, void** bind, void* err, const void* name, int32_t nameSize, void* value,
                             int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t*,
                             uint32_t maxArray, uint32_t* currentArray, uint32_t) {
        return With<TNetStmt>(stmt, [&](TNetStmt& statement) {
            TNetBuffers buffers = Buffers(value, size, type, indicators, lengths);
            buffers.MaxArrayLength = maxArray;
            buffers.CurrentElements = currentArray;
            TNetParam* param = nullptr;
            std::string text = OCITextToStr(IsWide(&statement), name, size_t(std::max(nameSize, 0)));
            int32_t status = statement.BindByName(ErrorOf(err), text, buffers, &param);
            *bind = param ? param->GetHandle() : nullptr;
            return status;
        });
    };
    table.OCIBindByPos = [](void* stmt, void** bind, void* err, uint32_t position, void* value, int32_t size,
                            uint16_t type, void* indicators, uint16_t* lengths, uint16_t*, uint32_t maxArray,
                            uint32_t* currentArray, uint32_t) {
        return With<TNetStmt>(stmt, [&](TNetStmt& statement) {
            TNetBuffers buffers = Buffers(value, size, type, indicators, lengths);
            buffers.MaxArrayLength = maxArray;
            buffers.CurrentElements = currentArray;
            TNetParam* param = nullptr;
            int32_t status = statement.BindByPos(ErrorOf(err), position, buffers, &param);
            *bind = param ? param->GetHandle() : nullptr;
            return status;
        });
    };
    table.OCIDefineByPos = [](void* stmt, void** define, void* err, uint32_t position, void* value, int32_t size,
                              uint16_t type, void* indicators, uint16_t* lengths, uint16_t*, uint32_t) {
        return With<TNetStmt>(stmt, [&](TNetStmt& statement) {
            TNetParam* param = nullptr;
            int32_t status =
                statement.DefineByPos(ErrorOf(err), position, Buffers(value, size, type, indicators, lengths), &param);
            *define = param ? param->GetHandle() : nullptr;
            return status;
        });
    };
    table.OCIBindArrayOfStruct = table.OCIDefineArrayOfStruct = SetSkips;
    table.OCIBindDynamic = [](void* bind, void*, void* inContext, void* inCallback, void* outContext,
                              void* outCallback) {
        return With<TNetParam>(bind, [&](TNetParam& param) {
            param.InContext = inContext;
            param.InCallback = reinterpret_cast<TInCallback>(inCallback);
            param.OutContext = outContext;
            param.OutCallback = outCallback;
            return int32_t(Success);
        });
    };
    table.OCIDefineDynamic = [](void* define, void*, void* context, void* callback) {
        return With<TNetParam>(define, [&](TNetParam& param) {
            param.OutContext = context;
            param.OutCallback = callback;
            return int32_t(Success);
        });
    };
    table.OCIRowidToChar = [](void* rowId, void* buffer, uint16_t* size, void*) {
        return With<TNetRowIdDescriptor>(rowId, [&](TNetRowIdDescriptor& descriptor) {
            *size = uint16_t(StrToOCIBuffer(descriptor.ToText(), buffer, *size, false));
            return int32_t(Success);
        });
    };
}

// ---------------------------------------------------------------- LOBs

template <class F>
int32_t WithLob(void* svc, void* locator, F&& action) {
    return With<TNetSvcCtx, TNetLobLocator>(svc, locator, std::forward<F>(action));
}

template <class F>
int32_t AskLob(const void* locator, F&& action) {
    return With<TNetLobLocator>(locator, [&](TNetLobLocator& lob) {
        action(lob);
        return int32_t(Success);
    });
}

void LinkLobs(TOciTable& table) {
    table.OCILobCharSetForm = [](void*, void*, const void* locator, uint8_t* form) {
        return AskLob(locator, [&](TNetLobLocator& lob) { *form = lob.CharsetForm; });
    };
    table.OCILobIsTemporary = [](void*, void*, void* locator, int32_t* flag) {
        return AskLob(locator, [&](TNetLobLocator& lob) { *flag = lob.IsTemporary ? -1 : 0; });
    };
    table.OCILobLocatorIsInit = [](void*, void*, const void* locator, int32_t* flag) {
        return AskLob(locator, [&](TNetLobLocator& lob) { *flag = !lob.Locator.empty(); });
    };
    // Of the locator, not of the value.
    table.OCILobAssign = [](void*, void*, const void* source, void** target) {
        return With<TNetLobLocator, TNetLobLocator>(source, *target, [](TNetLobLocator& from, TNetLobLocator& to) {
            to.AssignLocator(from);
            return int32_t(Success);
        });
    };
    table.OCILobGetLength = [](void* svc, void* err, void* locator, uint32_t* length) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.GetLength(context, ErrorOf(err), *length);
        });
    };
    table.OCILobRead = [](void* svc, void* err, void* locator, uint32_t* amount, uint32_t offset, void* buffer,
                          uint32_t size, void*, void*, uint16_t charset, uint8_t form) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.Read(context, ErrorOf(err), *amount, offset, buffer, size, charset, form);
        });
    };
    table.OCILobWrite = [](void* svc, void* err, void* locator, uint32_t* amount, uint32_t offset, void* buffer,
                           uint32_t size, uint8_t, void*, void*, uint16_t charset, uint8_t form) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.Write(context, ErrorOf(err), *amount, offset, buffer, size, charset, form);
        });
    };
    table.OCILobTrim = [](void* svc, void* err, void* locator, uint32_t length) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.Trim(context, ErrorOf(err), length);
        });
    };
    table.OCILobCreateTemporary = [](void* svc, void* err, void* locator, uint16_t, uint8_t form, uint8_t kind,
                                     int32_t cache, uint16_t duration) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.CreateTemporary(context, ErrorOf(err), form, kind, cache != 0, duration);
        });
    };
    table.OCILobFreeTemporary = [](void* svc, void* err, void* locator) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.FreeTemporary(context, ErrorOf(err));
        });
    };
    table.OCILobFileExists = [](void* svc, void* err, void* locator, int32_t* flag) {
        return WithLob(svc, locator, [&](TNetSvcCtx& context, TNetLobLocator& lob) {
            return lob.FileExists(context, ErrorOf(err), *flag);
        });
    };
    table.OCILobFileOpen = [](void* svc, void* err, void* locator, uint8_t) {
        return WithLob(svc, locator,
                       [&](TNetSvcCtx& context, TNetLobLocator& lob) { return lob.FileOpen(context, ErrorOf(err)); });
    };
    table.OCILobFileClose = [](void* svc, void* err, void* locator) {
        return WithLob(svc, locator,
                       [&](TNetSvcCtx& context, TNetLobLocator& lob) { return lob.FileClose(context, ErrorOf(err)); });
    };
    table.OCILobFileIsOpen = [](void*, void*, void* locator, int32_t* flag) {
        return With<TNetLobLocator>(locator, [&](TNetLobLocator& lob) { return lob.FileIsOpen(*flag); });
    };
    table.OCILobFileGetName = [](void*, void* err, const void* locator, void* directory, uint16_t* directorySize,
                                 void* file, uint16_t* fileSize) {
        return With<TNetLobLocator>(locator, [&](TNetLobLocator& lob) {
            if (!IsWide(ErrorOf(err))) return lob.FileGetName(directory, directorySize, file, fileSize);
            char names[2][UINT8_MAX];
            uint16_t sizes[] = {UINT8_MAX, UINT8_MAX};
            int32_t status = lob.FileGetName(names[0], &sizes[0], names[1], &sizes[1]);
            if (status != Success) return status;
            auto give = [&](int part, void* buffer, uint16_t* size) {
                if (!buffer || !size) return;
                std::u16string text = Utf8ToUtf16({names[part], sizes[part]});
                const size_t bytes = 2 * text.size();
                if (bytes <= *size) std::memcpy(buffer, text.data(), bytes);
                else status = Error;
                *size = uint16_t(bytes);
            };
            give(0, directory, directorySize);
            give(1, file, fileSize);
            return status;
        });
    };
    table.OCILobFileSetName = [](void*, void* err, void** locator, const void* directory, uint16_t directorySize,
                                 const void* file, uint16_t fileSize) {
        TNetLobLocator* lob = locator ? NetHandle<TNetLobLocator>(*locator) : nullptr;
        if (!lob) return int32_t(Error);
        const bool wide = IsWide(ErrorOf(err));
        if (!wide)
            return lob->FileSetName({static_cast<const uint8_t*>(directory), directorySize},
                                    {static_cast<const uint8_t*>(file), fileSize});
        std::string names[] = {OCITextToStr(true, directory, directorySize), OCITextToStr(true, file, fileSize)};
        return lob->FileSetName(directory ? AsBytes(names[0]) : TByteView(), file ? AsBytes(names[1]) : TByteView());
    };
}

// ---------------------------------------------------------------- the table

const TOciTable& ServerEntries() {
    static const TOciTable table = [] {
        TOciTable result;
        LinkHandles(result);
        LinkSessions(result);
        LinkStatements(result);
        LinkLobs(result);
        LinkObjectEntries(result);
        return result;
    }();
    return table;
}

// Calls an entry and turns whatever it still raises into a status. ErrorArgument finds the
// handle for code and text among the arguments.
template <auto Entry, auto ErrorArgument, class F = std::remove_cvref_t<decltype(std::declval<TOciTable>().*Entry)>>
struct TGuarded;
template <auto Entry, auto ErrorArgument, class R, class... Args>
struct TGuarded<Entry, ErrorArgument, R (*)(Args...)> {
    static R Call(Args... args) {
        int32_t code = -1;
        std::string text;
        try {
            return (ServerEntries().*Entry)(args...);
        } catch (const EDBError& e) {
            code = e.CodeForCaller();
            text = e.what();
        } catch (const std::exception& e) { text = e.what(); }
        TNetErrorHandle* error = ErrorOf(ErrorArgument(args...));
        if constexpr (std::is_same_v<R, int32_t>) return error ? error->Store(code, text) : int32_t(Error);
        else return R();
    }
};
constexpr void* err = nullptr;  // of entries without such an argument

}  // namespace

const TOciTable& DirectTable() {
    static const TOciTable table = [] {
        const TOciTable empty;
        TOciTable result;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"
#define LUMARIS_GUARD(group, type, name, arguments) \
    if (ServerEntries().name != empty.name)         \
        result.name = &TGuarded<&TOciTable::name, [] arguments -> void* { return err; }>::Call;
        LUMARIS_OCI_ENTRIES(LUMARIS_GUARD)
#undef LUMARIS_GUARD
#pragma GCC diagnostic pop
        LinkValueEntries(result);
        return result;
    }();
    return table;
}

}  // namespace lumaris
