// A server behind the entry table: answers statements from a script and remembers what it
// was asked. Everything runs in this process; what would cost a round trip is counted.
#pragma once

#include <atomic>
#include <cstring>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Text.h"
#include "oci/OciTable.h"
#include "oci/OciTypes.h"
#include "oracle/Connection.h"
#include "oravalues/DateTime.h"
#include "oravalues/Interval.h"
#include "oravalues/Number.h"

namespace lumaris {

struct TFakeColumn {
    std::string Name;
    int Type;      // of the server: 1 VARCHAR2, 2 NUMBER, 12 DATE...
    int Size = 0;  // characters of texts
    int Precision = 0;
    int Scale = 0;
    bool Nullable = true;
    int Form = 1;
};
// Values are written as text: numbers, "2024-02-29 12:30:45.123456", contents of LOBs.
using TFakeValue = std::optional<std::string>;
using TFakeRow = std::vector<TFakeValue>;
struct TFakeResult {
    std::vector<TFakeColumn> Columns;
    std::vector<TFakeRow> Rows;
};

// A table, view or sequence, or a synonym for the named object.
struct TFakeObject {
    int Kind = oci::KindTable;
    std::vector<TFakeColumn> Columns = {};
    std::string Schema = {}, Name = {}, Link = {};
};

class TFakeServer {
public:
    TFakeServer() {
        current = this;
        FillTable();
        SetDirectTable(&table_);
    }
    ~TFakeServer() { SetDirectTable(nullptr); }

    std::map<std::string, TFakeResult> Queries;  // by text
    std::map<std::string, TFakeObject> Objects;  // by name, for descriptions
    // What blocks and DML do with their binds, item by item: gets them by name, may change
    // outputs, and returns how many rows were touched.
    std::function<int(const std::string& sql, std::map<std::string, TFakeValue>& binds)> OnExecute;
    std::map<std::string, std::pair<int, std::string>> Errors;  // by text: code and message
    std::map<std::string, std::vector<TFakeValue>> Tables;      // what blocks put into PL/SQL tables, by bind
    std::string Version = "11.2.0.1.0";
    std::map<std::string, TFakeValue> QueryBinds;  // of the last query, by name

    // "execute INSERT... x3", "fetch 25", "lob read"...: each one a call to the server.
    std::vector<std::string> Calls;
    std::vector<std::string> Prepared;
    std::map<std::pair<int, int>, std::string> Attributes;  // set on handles: (handle type, attribute)
    std::vector<uint32_t> ExecuteModes;
    void* IOHandler = nullptr;
    std::atomic<int> LiveHandles = 0;
    int Attached = 0;  // server handles
    int BindCount = 0;
    std::map<std::string, int> BindTypes;  // by name: the last external type
    int PrefetchRows = 0;
    uint32_t TempLobs = 0;
    std::vector<uint16_t> DefineTypes;  // external types, by column
    bool FillsTooMuch = false;          // pieces claim to be longer than their room

protected:
    struct TBuffers {
        std::string Name;
        uint8_t* Value = nullptr;
        int32_t Size = 0;
        uint16_t Type = 0;
        uint8_t* Indicators = nullptr;
        uint8_t* Lengths = nullptr;
        uint32_t Skips[3] = {0, 0, 0};
        uint32_t* Count = nullptr;  // of a PL/SQL table's elements
        uint16_t Charset = 0;
        void* Context = nullptr;
        void* InCallback = nullptr;
        void* OutCallback = nullptr;

        uint8_t* ValueAt(size_t i) { return Value + i * Skips[0]; }
        int16_t Indicator(size_t i) { return Load<int16_t>(Indicators + i * Skips[1]); }
        void SetIndicator(size_t i, int16_t value) {
            if (Indicators) Store<int16_t>(Indicators + i * Skips[1], value);
        }
        uint16_t Length(size_t i) { return Load<uint16_t>(Lengths + i * Skips[2]); }
        void SetLength(size_t i, size_t value) {
            if (Lengths) Store<uint16_t>(Lengths + i * Skips[2], uint16_t(value));
        }
    };
    struct THandle {
        explicit THandle(uint32_t type) : Type(type) {}
        uint32_t Type;
        std::string Sql;
        const TFakeResult* Result = nullptr;
        size_t NextRow = 0, Buffered = 0;
        uint32_t RowCount = 0;
        uint32_t Prefetch = 0;
        bool Executed = false;
        std::list<TBuffers> Binds, Defines;
        int ErrorCode = 0;
        std::string ErrorText;
        std::optional<std::string> Lob;
        bool IsTemporary = false;
        const TFakeColumn* Column = nullptr;
        const TFakeObject* Object = nullptr;  // described, with its columns
        std::list<THandle> Items;
    };

    static inline TFakeServer* current = nullptr;
    static THandle& H(const void* handle) { return *static_cast<THandle*>(const_cast<void*>(handle)); }

    static int32_t Fail(void* error, int code, const std::string& text) {
        H(error).ErrorCode = code;
        H(error).ErrorText = text;
        return oci::Error;
    }
    static int32_t New(void** handle, uint32_t type) {
        *handle = new THandle(type);
        ++current->LiveHandles;
        return oci::Success;
    }
    static int32_t Free(void* handle) {
        delete &H(handle);
        --current->LiveHandles;
        return oci::Success;
    }

    // --- Values in the caller's buffers ---

    static TDateTimeBytes ParseTime(const std::string& text) {
        int y, mo, d, h = 0, mi = 0, s = 0;
        unsigned us = 0;
        sscanf(text.c_str(), "%d-%d-%d %d:%d:%d.%6u", &y, &mo, &d, &h, &mi, &s, &us);
        return SQLTimeStampToOraDate(
            {int16_t(y), uint16_t(mo), uint16_t(d), uint16_t(h), uint16_t(mi), uint16_t(s), us});
    }

    static void Put(TBuffers& b, size_t i, const TFakeValue& value) {
        if (!value) {
            b.SetIndicator(i, -1);
            b.SetLength(i, 0);
            return;
        }
        b.SetIndicator(i, 0);
        uint8_t* cell = b.ValueAt(i);
        auto copy = [&](const void* bytes, size_t size) {
            size = std::min(size, size_t(b.Size));
            std::memcpy(cell, bytes, size);
            b.SetLength(i, size);
        };
        if (b.OutCallback) return PutPieces(b, i, *value);
        switch (b.Type) {
            case oci::TypeChar:
            case oci::TypeFixedChar:
            case oci::TypeRaw:
                if (b.Charset == 1000) {
                    std::u16string wide = Utf8ToUtf16(*value);
                    copy(wide.data(), 2 * wide.size());
                    b.SetLength(i, std::min(wide.size(), size_t(b.Size / 2)));
                } else {
                    copy(value->data(), value->size());
                }
                break;
            case oci::TypeInteger: {
                int64_t n = ToInt64(*value);
                std::memcpy(cell, &n, size_t(b.Size));
                break;
            }
            case oci::TypeFloat:
            case oci::TypeBinaryDouble: Store<double>(cell, ToDouble(*value)); break;
            case oci::TypeVarNum: Store<TOCINumberValue>(cell, TOCINumber::FromText(*value)); break;
            case oci::TypeDate:
            case oci::TypeTimeStampBytes: {
                auto t = ParseTime(*value);
                copy(t.Bytes, t.Length);
                break;
            }
            case oci::TypeIntervalDSBytes: {
                TOCIInterval interval(itDayToSecond);
                interval.FromText(*value);
                copy(interval.Bytes().data(), interval.Bytes().size());
                break;
            }
            case oci::TypeBoolean: {
                int32_t n = *value != "0";
                std::memcpy(cell, &n, size_t(b.Size));
                break;
            }
            case oci::TypeClob:
            case oci::TypeBlob: H(Load<void*>(cell)).Lob = value; break;
            case oci::TypeCursor: {  // the text of a query
                THandle& cursor = H(Load<void*>(cell));
                cursor.Result = &current->Queries.at(*value);
                cursor.Executed = true;
                break;
            }
            default: throw EError("fake server: no such type to fetch");
        }
    }
    static void PutPieces(TBuffers& b, size_t i, const std::string& value) {
        size_t sent = 0;
        do {
            void* buffer = nullptr;
            uint32_t* length = nullptr;
            void* indicator = nullptr;
            uint8_t piece = sent ? 2 : 1;
            using TDefine = int32_t (*)(void*, void*, uint32_t, void**, uint32_t**, uint8_t*, void**, uint16_t**);
            reinterpret_cast<TDefine>(b.OutCallback)(b.Context, nullptr, uint32_t(i), &buffer, &length, &piece,
                                                     &indicator, nullptr);
            if (!buffer) break;
            size_t count = std::min<size_t>({value.size() - sent, *length, 40000});
            std::memcpy(buffer, value.data() + sent, count);
            *length = current->FillsTooMuch ? 1u << 30 : uint32_t(count);
            Store<int16_t>(indicator, 0);
            sent += count;
        } while (sent < value.size());
    }

    static TFakeValue Get(TBuffers& b, size_t i) {
        if (b.InCallback) {
            void* buffer = nullptr;
            uint32_t length = 0;
            uint8_t piece = 1;
            void* indicator = nullptr;
            using TIn = int32_t (*)(void*, void*, uint32_t, uint32_t, void**, uint32_t*, uint8_t*, void**);
            reinterpret_cast<TIn>(b.InCallback)(b.Context, nullptr, uint32_t(i), 0, &buffer, &length, &piece,
                                                &indicator);
            if (Load<int16_t>(indicator) == -1) return {};
            return std::string(static_cast<char*>(buffer), length);
        }
        if (b.Indicator(i) == -1) return {};
        const uint8_t* cell = b.ValueAt(i);
        switch (b.Type) {
            case oci::TypeChar:
            case oci::TypeFixedChar:
            case oci::TypeRaw:
                if (b.Charset == 1000) return Utf16ToUtf8({reinterpret_cast<const char16_t*>(cell), b.Length(i)});
                return std::string(reinterpret_cast<const char*>(cell), b.Length(i));
            case oci::TypeInteger: {
                int64_t n = b.Size == 8 ? Load<int64_t>(cell) : b.Size == 4 ? Load<int32_t>(cell) : Load<int16_t>(cell);
                return std::to_string(n);
            }
            case oci::TypeFloat: return DoubleToText(Load<double>(cell));
            case oci::TypeVarNum: return TOCINumber::ToText(OCINumberBytes(cell));
            case oci::TypeDate: return ToHex(cell, 7);
            case oci::TypeTimeStampBytes: return ToHex(cell, b.Length(i));
            case oci::TypeClob:
            case oci::TypeBlob: return H(Load<void*>(cell)).Lob;
            case oci::TypeCursor: return "cursor";
            case oci::TypeRowId: return "a row";
            case oci::TypeBoolean: return std::to_string(Load<int32_t>(cell));
            default: throw EError("fake server: no such type to bind");
        }
    }

    // --- Calls ---

    static int32_t Execute(void*, void* stmt, void* error, uint32_t iterations, uint32_t offset, const void*, void*,
                           uint32_t mode) {
        THandle& s = H(stmt);
        TFakeServer& f = *current;
        std::string call = (mode & oci::ModeDescribeOnly ? "describe " : "execute ") + s.Sql;
        if (iterations > 1) call += Format(" x%d", iterations - offset);
        f.Calls.push_back(call);
        f.ExecuteModes.push_back(mode);
        if (auto found = f.Errors.find(s.Sql); found != f.Errors.end()) {
            Fail(error, found->second.first, found->second.second);
            switch (found->second.first) {
                case 1403: return oci::NoData;
                case 24344:
                case 24347: return oci::SuccessWithInfo;
                default: return oci::Error;
            }
        }
        auto query = f.Queries.find(s.Sql);
        if (query != f.Queries.end()) {
            f.QueryBinds.clear();
            for (TBuffers& b : s.Binds) f.QueryBinds[b.Name] = Get(b, 0);
            s.Result = &query->second;
            s.NextRow = s.RowCount = 0;
            s.Executed = !(mode & oci::ModeDescribeOnly);
            s.Buffered = std::min<size_t>(s.Prefetch, s.Result->Rows.size());
            return oci::Success;
        }
        s.RowCount = 0;
        s.Executed = true;
        for (uint32_t i = offset; i < std::max(iterations, 1u); ++i) {
            std::map<std::string, TFakeValue> values;
            for (TBuffers& b : s.Binds) values[b.Name] = Get(b, i);
            auto before = values;
            s.RowCount += uint32_t(f.OnExecute ? f.OnExecute(s.Sql, values) : 1);
            for (TBuffers& b : s.Binds)
                if (values[b.Name] != before[b.Name]) Put(b, i, values[b.Name]);
        }
        for (TBuffers& b : s.Binds) {
            if (!b.Count) continue;
            const auto& items = f.Tables[b.Name];
            for (size_t i = 0; i < items.size(); ++i) Put(b, i, items[i]);
            *b.Count = uint32_t(items.size());
        }
        return oci::Success;
    }

    static int32_t Fetch(void* stmt, void*, uint32_t rows, uint16_t, uint32_t) {
        THandle& s = H(stmt);
        size_t total = s.Result->Rows.size();
        size_t count = std::min<size_t>(rows, total - s.NextRow);
        if (s.NextRow + count > s.Buffered || (count < rows && s.Buffered < total)) {
            current->Calls.push_back(Format("fetch %d", rows));
            s.Buffered = std::max(s.Buffered, s.NextRow + count);
        }
        for (size_t i = 0; i < count; ++i) {
            size_t column = 0;
            for (TBuffers& b : s.Defines) Put(b, i, s.Result->Rows[s.NextRow + i][column++]);
        }
        s.NextRow += count;
        s.RowCount += uint32_t(count);
        return count < rows ? oci::NoData : oci::Success;
    }

    static int32_t AttrGet(void* target, uint32_t type, void* value, uint32_t* size, uint32_t attribute, void*) {
        THandle& h = H(target);
        auto put = [&](auto number) {
            Store<decltype(number)>(value, number);
            return int32_t(oci::Success);
        };
        if (type == oci::HandleStmt) {
            switch (attribute) {
                case oci::AttrStmtType: {
                    std::string word = AsciiUpper(h.Sql.substr(0, 6));
                    constexpr std::pair<const char*, uint16_t> types[] = {{"SELECT", 1}, {"UPDATE", 2}, {"DELETE", 3},
                                                                          {"INSERT", 4}, {"BEGIN", 8},  {"DECLAR", 9},
                                                                          {"UNBOUN", 14}};
                    for (auto& [start, code] : types)
                        if (word.starts_with(start)) return put(code);
                    return put(uint16_t(0));
                }
                case oci::AttrRowCount: return put(h.RowCount);
                case oci::AttrParamCount: return put(uint32_t(h.Result ? h.Result->Columns.size() : 0));
                case oci::AttrDescriptionNumber: return put(uint32_t(0));  // each is a new one
                case oci::AttrStmtState: return put(uint32_t(h.Executed ? 2 : 1));
                case oci::AttrSqlFunction: return put(uint16_t(1));
                case oci::AttrParseErrorOffset: return put(uint16_t(7));
                case oci::AttrImplicitResultCount: return put(uint32_t(0));
                default: return oci::InvalidHandle;
            }
        }
        auto putText = [&](const std::string& text) {
            Store<const void*>(value, text.data());
            *size = uint32_t(text.size());
            return int32_t(oci::Success);
        };
        if (h.Object) {
            switch (attribute) {
                case oci::AttrParam:
                case oci::AttrListColumns: return put(target);
                case oci::AttrParamType: return put(uint8_t(h.Object->Kind));
                case oci::AttrNumCols: return put(uint16_t(h.Object->Columns.size()));
                case oci::AttrName: return putText(h.Object->Name);
                case oci::AttrSchemaName: return putText(h.Object->Schema);
                case oci::AttrLinkName: return putText(h.Object->Link);
                default: return oci::InvalidHandle;
            }
        }
        if (type != oci::DescriptorParam) return oci::InvalidHandle;
        const TFakeColumn& c = *h.Column;
        switch (attribute) {
            case oci::AttrName: return putText(c.Name);
            case oci::AttrDataType: return put(uint16_t(c.Type));
            case oci::AttrCharsetForm: return put(uint8_t(c.Form));
            case oci::AttrCharSize: return put(uint16_t(c.Size));
            case oci::AttrDataSize: return put(uint16_t(c.Size));
            case oci::AttrPrecision: return put(int16_t(c.Precision));
            case oci::AttrScale: return put(int8_t(c.Scale));
            case oci::AttrFractionPrecision: return put(uint8_t(c.Scale));
            case oci::AttrIsNull: return put(uint8_t(c.Nullable));
            default: return oci::InvalidHandle;
        }
    }

    static int32_t AttrSet(void* target, uint32_t type, void* value, uint32_t size, uint32_t attribute, void*) {
        if (attribute == oci::AttrIOHandler) current->IOHandler = value;
        current->Attributes[{int(type), int(attribute)}] = size ? std::string(static_cast<char*>(value), size) : "set";
        if (type == oci::HandleStmt && attribute == oci::AttrPrefetchRows) H(target).Prefetch = Load<uint32_t>(value);
        if ((type == oci::HandleBind || type == oci::HandleDefine) && attribute == oci::AttrCharsetId) {
            static_cast<TBuffers*>(target)->Charset = Load<uint16_t>(value);
        }
        return oci::Success;
    }

    void FillTable() {
        table_.OCIEnvCreate = [](void** env, uint32_t, const void*, void*, void*, void*, size_t, void**) {
            return New(env, oci::HandleEnv);
        };
        table_.OCIHandleAlloc = [](const void*, void** handle, uint32_t type, size_t, void**) {
            return New(handle, type);
        };
        table_.OCIHandleFree = [](void* handle, uint32_t) { return Free(handle); };
        table_.OCIDescriptorAlloc = [](const void*, void** handle, uint32_t type, size_t, void**) {
            return New(handle, type);
        };
        table_.OCIDescriptorFree = [](void* handle, uint32_t) { return Free(handle); };
        table_.OCIErrorGet = [](void* handle, uint32_t, void*, int32_t* code, void* buffer, uint32_t size,
                                uint32_t) -> int32_t {
            *code = H(handle).ErrorCode;
            snprintf(static_cast<char*>(buffer), size, "%s", H(handle).ErrorText.c_str());
            return oci::Success;
        };
        table_.OCIAttrGet1 = AttrGet;
        table_.OCIAttrSet1 = AttrSet;
        table_.OCIServerAttach = [](void* server, void*, const void* name, int32_t size, uint32_t) -> int32_t {
            ++current->Attached;
            H(server).Sql.assign(static_cast<const char*>(name), size_t(size));
            return oci::Success;
        };
        table_.OCIServerDetach = [](void*, void*, uint32_t) -> int32_t {
            --current->Attached;
            return oci::Success;
        };
        table_.OCIPasswordChange = [](void*, void* error, const void*, uint32_t, const void*, uint32_t, const void*,
                                      uint32_t, uint32_t) -> int32_t {
            current->Calls.push_back("new password");
            auto found = current->Errors.find("new password");
            return found == current->Errors.end() ? oci::Success
                                                  : Fail(error, found->second.first, found->second.second);
        };
        table_.OCISessionBegin = [](void*, void* error, void*, uint32_t credentials, uint32_t mode) -> int32_t {
            current->Calls.push_back(Format("logon %d %d", credentials, mode));
            auto found = current->Errors.find("logon");
            return found == current->Errors.end() ? oci::Success
                                                  : Fail(error, found->second.first, found->second.second);
        };
        table_.OCISessionEnd = [](void*, void*, void*, uint32_t) -> int32_t {
            current->Calls.push_back("logoff");
            return oci::Success;
        };
        table_.OCIServerVersion = [](void*, void*, void* buffer, uint32_t size, uint8_t) -> int32_t {
            snprintf(static_cast<char*>(buffer), size,
                     "Oracle Database Enterprise Edition Release %s - 64bit Production", current->Version.c_str());
            return oci::Success;
        };
        table_.OCITransCommit = [](void*, void*, uint32_t) -> int32_t {
            current->Calls.push_back("commit");
            return oci::Success;
        };
        table_.OCITransRollback = [](void*, void*, uint32_t) -> int32_t {
            current->Calls.push_back("rollback");
            return oci::Success;
        };
        table_.OCIBreak = [](void*, void*) -> int32_t {
            current->Calls.push_back("break");
            return oci::Success;
        };
        table_.OCIStmtPrepare3 = [](void*, void* stmt, void*, const void* text, uint32_t size, uint32_t,
                                    uint32_t) -> int32_t {
            THandle& s = H(stmt);
            s.Sql.assign(static_cast<const char*>(text), size);
            s.Binds.clear();
            s.Defines.clear();
            s.Result = nullptr;
            current->Prepared.push_back(s.Sql);
            return oci::Success;
        };
        table_.OCIBindByName = [](void* stmt, void** bind, void*, const void* name, int32_t nameSize, void* value,
                                  int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t*, uint32_t,
                                  uint32_t* count, uint32_t) -> int32_t {
            ++current->BindCount;
            std::string key(static_cast<const char*>(name), size_t(nameSize));
            current->BindTypes[key] = type;
            auto& binds = H(stmt).Binds;
            binds.remove_if([&](TBuffers& b) { return b.Name == key; });
            binds.push_back({key, static_cast<uint8_t*>(value), size, type, static_cast<uint8_t*>(indicators),
                             reinterpret_cast<uint8_t*>(lengths)});
            binds.back().Count = count;
            *bind = &binds.back();
            return oci::Success;
        };
        table_.OCIBindDynamic = [](void* bind, void*, void* context, void* in, void*, void*) -> int32_t {
            static_cast<TBuffers*>(bind)->Context = context;
            static_cast<TBuffers*>(bind)->InCallback = in;
            return oci::Success;
        };
        table_.OCIBindArrayOfStruct = table_.OCIDefineArrayOfStruct =
            [](void* target, void*, uint32_t value, uint32_t indicator, uint32_t length, uint32_t) -> int32_t {
            auto& skips = static_cast<TBuffers*>(target)->Skips;
            skips[0] = value;
            skips[1] = indicator;
            skips[2] = length;
            return oci::Success;
        };
        table_.OCIDefineByPos = [](void* stmt, void** define, void*, uint32_t position, void* value, int32_t size,
                                   uint16_t type, void* indicators, uint16_t* lengths, uint16_t*, uint32_t) -> int32_t {
            auto& defines = H(stmt).Defines;
            while (defines.size() < position) defines.emplace_back();
            TBuffers& b = *std::next(defines.begin(), position - 1);
            current->DefineTypes.resize(defines.size());
            current->DefineTypes[position - 1] = type;
            b = {"",   static_cast<uint8_t*>(value),      size,
                 type, static_cast<uint8_t*>(indicators), reinterpret_cast<uint8_t*>(lengths)};
            *define = &b;
            return oci::Success;
        };
        table_.OCIDefineDynamic = [](void* define, void*, void* context, void* callback) -> int32_t {
            static_cast<TBuffers*>(define)->Context = context;
            static_cast<TBuffers*>(define)->OutCallback = callback;
            return oci::Success;
        };
        table_.OCIParamGet = [](const void* stmt, uint32_t, void*, void** param, uint32_t position) -> int32_t {
            if (H(stmt).Object) {  // the columns live as long as the description
                THandle& item = H(stmt).Items.emplace_back(oci::DescriptorParam);
                item.Column = &H(stmt).Object->Columns[position - 1];
                *param = &item;
                return oci::Success;
            }
            New(param, oci::DescriptorParam);
            H(*param).Column = &H(stmt).Result->Columns[position - 1];
            return oci::Success;
        };
        table_.OCIDescribeAny = [](void*, void* error, void* name, uint32_t size, uint8_t, uint8_t, uint8_t,
                                   void* description) -> int32_t {
            auto found = current->Objects.find(std::string(static_cast<char*>(name), size));
            if (found == current->Objects.end()) return Fail(error, 4043, "ORA-04043: object does not exist");
            H(description).Object = &found->second;
            return oci::Success;
        };
        table_.OCIStmtExecute = Execute;
        table_.OCIStmtFetch = Fetch;
        table_.OCILobLocatorIsInit = [](void*, void*, const void* lob, int32_t* flag) -> int32_t {
            *flag = H(lob).Lob.has_value();
            return oci::Success;
        };
        table_.OCILobCharSetForm = [](void*, void*, const void*, uint8_t* form) -> int32_t {
            *form = 1;
            return oci::Success;
        };
        table_.OCILobCreateTemporary = [](void*, void*, void* lob, uint16_t, uint8_t, uint8_t, int32_t,
                                          uint16_t) -> int32_t {
            current->Calls.push_back("lob create");
            ++current->TempLobs;
            H(lob).Lob = "";
            H(lob).IsTemporary = true;
            return oci::Success;
        };
        table_.OCILobIsTemporary = [](void*, void*, void* lob, int32_t* flag) -> int32_t {
            *flag = H(lob).IsTemporary;
            return oci::Success;
        };
        table_.OCILobFreeTemporary = [](void*, void*, void*) -> int32_t {
            --current->TempLobs;
            return oci::Success;
        };
        table_.OCILobWrite = [](void*, void*, void* lob, uint32_t*, uint32_t, void* buffer, uint32_t size, uint8_t,
                                void*, void*, uint16_t, uint8_t) -> int32_t {
            current->Calls.push_back("lob write");
            H(lob).Lob->replace(0, size, static_cast<char*>(buffer), size);
            return oci::Success;
        };
        table_.OCILobTrim = [](void*, void*, void* lob, uint32_t size) -> int32_t {
            current->Calls.push_back("lob trim");
            H(lob).Lob->resize(size);
            return oci::Success;
        };
        // Text is ASCII here: a character is a byte.
        table_.OCILobRead = [](void*, void*, void* lob, uint32_t* amount, uint32_t offset, void* buffer, uint32_t size,
                               void*, void*, uint16_t charset, uint8_t) -> int32_t {
            current->Calls.push_back("lob read");
            const std::string& value = *H(lob).Lob;
            if (charset == 1000) {
                std::u16string text = Utf8ToUtf16(value);
                *amount = uint32_t(text.copy(static_cast<char16_t*>(buffer), std::min(*amount, size / 2), offset - 1));
                return oci::Success;
            }
            if (offset > value.size()) {
                *amount = 0;
                return value.empty() ? oci::Success : oci::NoData;
            }
            *amount = uint32_t(std::min<size_t>({value.size() - offset + 1, *amount, size}));
            std::memcpy(buffer, value.data() + offset - 1, *amount);
            return oci::Success;
        };
    }

    TOciTable table_;
};

}  // namespace lumaris
