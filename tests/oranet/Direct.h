// A session through the entry points of direct mode, as the Oracle layer uses them.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "../server/StandIn.h"
#include "base/Bytes.h"
#include "oranet/DirectApi.h"

namespace lumaris {

class TDirectSession {
public:
    const TOciTable& Api = DirectTable();
    void *Env = nullptr, *Err = nullptr, *Svc = nullptr, *Server = nullptr, *Session = nullptr;

    explicit TDirectSession(const TStandIn& server, std::string_view password = "tiger", uint32_t mode = 0) {
        Api.OCIEnvCreate(&Env, mode, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
        Err = Handle(oci::HandleError);
        Svc = Handle(oci::HandleSvcCtx);
        Server = Handle(oci::HandleServer);
        Session = Handle(oci::HandleSession);
        std::string address = server.Address(), user = server.User();
        Api.OCIServerAttach(Server, Err, address.data(), int32_t(address.size()), 0);
        Api.OCIAttrSet1(Svc, oci::HandleSvcCtx, Server, 0, oci::AttrServer, Err);
        Api.OCIAttrSet1(Session, oci::HandleSession, user.data(), uint32_t(user.size()), oci::AttrUserName, Err);
        Api.OCIAttrSet1(Session, oci::HandleSession, const_cast<char*>(password.data()), uint32_t(password.size()),
                        oci::AttrPassword, Err);
        LogonStatus = Api.OCISessionBegin(Svc, Err, Session, 1, 0);
    }
    ~TDirectSession() {
        Api.OCISessionEnd(Svc, Err, Session, 0);
        for (void* handle : {Session, Server, Svc, Err, Env}) Api.OCIHandleFree(handle, 0);
    }
    TDirectSession(const TDirectSession&) = delete;

    int32_t LogonStatus;

    void* Handle(uint32_t type) {
        void* handle = nullptr;
        Api.OCIHandleAlloc(Env, &handle, type, 0, nullptr);
        return handle;
    }
    void* Descriptor(uint32_t type) {
        void* descriptor = nullptr;
        Api.OCIDescriptorAlloc(Env, &descriptor, type, 0, nullptr);
        return descriptor;
    }

    // The last error: its code, or 0.
    int32_t ErrorCode(std::string* text = nullptr) {
        int32_t code = 0;
        char buffer[512] = {};
        Api.OCIErrorGet(Err, 1, nullptr, &code, buffer, sizeof buffer, oci::HandleError);
        if (text) *text = buffer;
        return code;
    }
    std::string ErrorText() {
        std::string text;
        ErrorCode(&text);
        return text;
    }
};

// A statement with its handle.
class TDirectStatement {
public:
    TDirectStatement(TDirectSession& session, std::string_view sql)
        : s_(session), Handle(session.Handle(oci::HandleStmt)) {
        Prepare(sql);
    }
    ~TDirectStatement() { s_.Api.OCIHandleFree(Handle, oci::HandleStmt); }
    TDirectStatement(const TDirectStatement&) = delete;

    void Prepare(std::string_view sql) {
        EXPECT_EQ(s_.Api.OCIStmtPrepare3(s_.Svc, Handle, s_.Err, sql.data(), uint32_t(sql.size()), 1, 0), 0)
            << s_.ErrorText();
    }
    int32_t Execute(uint32_t iterations = 1, uint32_t mode = 0) {
        return s_.Api.OCIStmtExecute(s_.Svc, Handle, s_.Err, iterations, 0, nullptr, nullptr, mode);
    }
    int32_t Fetch(uint32_t rows = 1) { return s_.Api.OCIStmtFetch(Handle, s_.Err, rows, 2, 0); }

    template <class T = uint32_t>
    T Attribute(uint32_t attribute) {
        T value{};
        EXPECT_EQ(s_.Api.OCIAttrGet1(Handle, oci::HandleStmt, &value, nullptr, attribute, s_.Err), 0) << s_.ErrorText();
        return value;
    }
    void SetPrefetch(uint32_t rows) {
        s_.Api.OCIAttrSet1(Handle, oci::HandleStmt, &rows, 0, oci::AttrPrefetchRows, s_.Err);
    }

    // Values, indicators and lengths stand `skip` bytes apart.
    void* Define(uint32_t position, void* value, int32_t size, uint16_t type, int16_t* indicator = nullptr,
                 uint16_t* length = nullptr, uint32_t skip = 0) {
        void* define = nullptr;
        EXPECT_EQ(
            s_.Api.OCIDefineByPos(Handle, &define, s_.Err, position, value, size, type, indicator, length, nullptr, 0),
            0);
        if (skip) s_.Api.OCIDefineArrayOfStruct(define, s_.Err, skip, skip, skip, 0);
        return define;
    }
    void* Bind(std::string_view name, void* value, int32_t size, uint16_t type, int16_t* indicator = nullptr,
               uint16_t* length = nullptr, uint32_t skip = 0) {
        void* bind = nullptr;
        EXPECT_EQ(s_.Api.OCIBindByName(Handle, &bind, s_.Err, name.data(), int32_t(name.size()), value, size, type,
                                       indicator, length, nullptr, 0, nullptr, 0),
                  0)
            << s_.ErrorText();
        if (skip) s_.Api.OCIBindArrayOfStruct(bind, s_.Err, skip, skip, skip, 0);
        return bind;
    }

private:
    TDirectSession& s_;

public:
    void* Handle;
};

// A server to run the tests of this fixture against; Direct.cpp lists them.
struct TServerKind {
    const char* Name;
    std::vector<std::string> Options;
};

class Direct : public testing::TestWithParam<TServerKind> {
protected:
    TStandIn Server{GetParam().Options};
    TDirectSession S{Server};

    void SetUp() override { ASSERT_EQ(S.LogonStatus, 0) << S.ErrorText(); }
    void Run(std::string_view sql) {
        TDirectStatement statement(S, sql);
        ASSERT_EQ(statement.Execute(), 0) << sql << ": " << S.ErrorText();
    }
    // The first column of the first row as text.
    std::string Ask(std::string_view sql) {
        TDirectStatement query(S, sql);
        char text[4001] = {};
        int16_t indicator = 0;
        uint16_t length = 0;
        if (query.Execute() != 0) return S.ErrorText();
        query.Define(1, text, sizeof text, oci::TypeChar, &indicator, &length);
        int32_t status = query.Fetch();
        if (status < 0) return S.ErrorText();
        return indicator ? "NULL" : std::string(text, length);
    }
};

}  // namespace lumaris
