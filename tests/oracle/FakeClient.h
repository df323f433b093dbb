// A client library inside of this process, for connections that aren't direct. The calls that only
// clients have are noted; everything else is answered by the scripted server.
#pragma once

#include <gtest/gtest.h>

#include <set>

#include "FakeServer.h"

namespace lumaris {

using TCalls = std::vector<std::string>;

class TFakeClient : public TFakeServer {
public:
    TCalls Log;                               // of the calls that only clients have
    std::map<std::string, int32_t> Statuses;  // what a call answers, by its line in Log
    std::string Broken;                       // the line in Log of a call that a late break ends, once
    std::string Xid;
    void* Failover[2] = {};
    bool AsksForPieces = false;

    TFakeClient() {
        client = this;
        table_.OCIEnvNlsCreate = [](void** env, uint32_t, void*, void*, void*, void*, size_t, void**, uint16_t charset,
                                    uint16_t national) -> int32_t {
            Note(Format("environment %d %d", charset, national));
            return New(env, oci::HandleEnv);
        };
        table_.OCIStmtPrepare2 = [](void* svc, void** stmt, void* err, const void* text, uint32_t size, const void*,
                                    uint32_t, uint32_t, uint32_t) -> int32_t {
            New(stmt, oci::HandleStmt);
            client->cached_.insert(*stmt);
            return client->table_.OCIStmtPrepare3(svc, *stmt, err, text, size, 1, 0);
        };
        table_.OCIStmtPrepare = [](void* stmt, void* err, const void* text, uint32_t size, uint32_t,
                                   uint32_t) -> int32_t {
            return client->table_.OCIStmtPrepare3(nullptr, stmt, err, text, size, 1, 0);
        };
        table_.OCIPing = [](void*, void*, uint32_t) -> int32_t { return Note("ping"); };
        table_.OCISvcCtxToLda = [](void*, void*, void* area) -> int32_t {
            Store<int>(area, 7);
            return Note("to area");
        };
        table_.OCILdaToSvcCtx = [](void**, void*, void* area) -> int32_t {
            return Note(Format("from area %d", Load<int>(area)));
        };
        table_.OCIStmtRelease = [](void* stmt, void*, const void*, uint32_t, uint32_t) -> int32_t {
            client->cached_.erase(stmt);
            return Free(stmt);
        };
        table_.OCISessionGet = [](void*, void*, void** svc, void*, void* name, uint32_t size, const void*, uint32_t,
                                  void**, uint32_t*, int32_t*, uint32_t mode) -> int32_t {
            New(svc, oci::HandleSvcCtx);
            return Note("get " + std::string(static_cast<char*>(name), size) + Format(" %d", mode));
        };
        table_.OCISessionRelease = [](void* svc, void*, void*, uint32_t, uint32_t mode) -> int32_t {
            Free(svc);
            return Note(mode ? "release, drop it" : "release");
        };
        table_.OCITransStart = [](void*, void*, uint32_t timeout, uint32_t flags) -> int32_t {
            return Note(Format("start %d %x", timeout, flags));
        };
        table_.OCITransPrepare = [](void*, void*, uint32_t) -> int32_t { return Note("prepare"); };
        table_.OCITransCommit = [](void*, void* err, uint32_t flags) -> int32_t {
            return Note(Format("commit %x", flags), err);
        };
        table_.OCITransRollback = [](void*, void* err, uint32_t) -> int32_t { return Note("rollback", err); };
        table_.OCITransDetach = [](void*, void*, uint32_t) -> int32_t { return Note("detach"); };
        auto attrSet = table_.OCIAttrSet1;
        static auto setBefore = attrSet;
        table_.OCIAttrSet1 = [](void* target, uint32_t type, void* value, uint32_t size, uint32_t attribute,
                                void* err) -> int32_t {
            if (attribute == oci::AttrFailoverCallback) std::memcpy(client->Failover, value, sizeof client->Failover);
            if (attribute == oci::AttrXid) client->Xid.assign(static_cast<char*>(value), size);
            if (attribute == oci::AttrTransaction) Note(value ? "attach" : "leave");
            return setBefore(target, type, value, size, attribute, err);
        };
        table_.OCIStmtFetch2 = Fetch2;
        // Every LOB has 5 GB here.
        table_.OCILobGetLength2 = [](void*, void*, void*, uint64_t* length) -> int32_t {
            *length = 5'000'000'000;
            return oci::Success;
        };
        table_.OCILobRead2 = [](void*, void*, void*, uint64_t* bytes, uint64_t*, uint64_t offset, void*, uint64_t,
                                uint8_t, void*, void*, uint16_t, uint8_t) -> int32_t {
            Note(Format("read %d at %d", *bytes, offset));
            *bytes = std::min(*bytes, 5'000'000'001 - offset);
            return oci::Success;
        };
        static auto executeBefore = table_.OCIStmtExecute;
        table_.OCIStmtExecute = [](void* svc, void* stmt, void* err, uint32_t iterations, uint32_t offset,
                                   const void* in, void* out, uint32_t mode) -> int32_t {
            if (std::exchange(client->AsksForPieces, false)) return oci::NeedData;
            return executeBefore(svc, stmt, err, iterations, offset, in, out, mode);
        };
        table_.OCIStmtGetPieceInfo = [](const void* stmt, void*, void** handle, uint32_t* type, uint8_t* direction,
                                        uint32_t* item, uint32_t* index, uint8_t* piece) -> int32_t {
            *handle = &H(stmt).Binds.back();
            *type = oci::HandleBind;
            *direction = *piece = 1;
            *item = *index = 0;
            return oci::Success;
        };
        table_.OCIStmtSetPieceInfo = [](void*, uint32_t, void*, const void*, uint32_t* size, uint8_t piece, const void*,
                                        uint16_t*) -> int32_t {
            return Note(Format("piece %d of %d bytes", piece, *size));
        };
        static auto getBefore = table_.OCIAttrGet1;
        table_.OCIAttrGet1 = [](void* target, uint32_t type, void* value, uint32_t* size, uint32_t attribute,
                                void* err) -> int32_t {
            if (type == oci::HandleStmt && attribute == oci::AttrRowsFetched) {
                Store<uint32_t>(value, client->fetched_);
                return oci::Success;
            }
            if (type == oci::HandleStmt && attribute == oci::AttrCurrentPosition) {
                Store<uint32_t>(value, uint32_t(H(target).NextRow));
                return oci::Success;
            }
            if (type == oci::HandleStmt && attribute == oci::AttrRowId) return oci::Success;
            if (type == oci::HandleSvcCtx && attribute == oci::AttrServer) {
                Store<void*>(value, target);
                return oci::Success;
            }
            if (type == oci::HandleEnv && attribute == oci::AttrEnvUtf16) {
                Store<uint8_t>(value, 1);
                return oci::Success;
            }
            const bool isAudit = attribute == oci::AttrAuditBanner;
            if ((isAudit && type == oci::HandleSession) ||
                (attribute == oci::AttrUnauthorizedBanner && type == oci::HandleServer)) {
                const std::string_view text = isAudit ? "audit of 9" : "unauthorized of 8";
                Store<const void*>(value, text.data());
                *size = uint32_t(text.size());
                return oci::Success;
            }
            return getBefore(target, type, value, size, attribute, err);
        };
        Home = std::make_shared<TOracleHome>("fake", table_, 19300);
        TOracleHomes::Instance().AddHome(Home);
    }
    ~TFakeClient() {
        TOracleHomes::Instance().ReleaseAll();
        for (void* stmt : cached_) Free(stmt);
    }

    void Connect(TOCIConnection& connection) {
        connection.HomeName = "fake";
        connection.Username = "scott";
        connection.Password = "tiger";
        connection.Connect("pool");
        Log.clear();
    }
    THomeRef Home;

private:
    static inline TFakeClient* client = nullptr;
    uint32_t fetched_ = 0;
    std::set<void*> cached_;  // statements that sessions may leave behind

    static int32_t Note(const std::string& line, void* err = nullptr) {
        client->Log.push_back(line);
        if (err && line == client->Broken) {
            client->Broken.clear();
            return Fail(err, 1013, "ORA-01013: user requested cancel of current operation");
        }
        auto found = client->Statuses.find(line);
        return found == client->Statuses.end() ? int32_t(oci::Success) : found->second;
    }
    static int32_t Fetch2(void* stmt, void* err, uint32_t rows, uint16_t orientation, int32_t offset, uint32_t) {
        THandle& s = H(stmt);
        const size_t total = s.Result->Rows.size();
        s.NextRow = std::min(orientation == foLast ? total - 1 : size_t(offset - 1), total);
        s.Buffered = total;
        Note(Format("fetch %d at %d", rows, int(s.NextRow + 1)));
        s.RowCount = 0;
        int32_t status = client->table_.OCIStmtFetch(stmt, err, rows, 2, 0);
        client->fetched_ = s.RowCount;
        return status;
    }
};

struct Client : testing::Test {
    TFakeClient Library;
    TOCIConnection Connection;
};

}  // namespace lumaris
