// A session of the upper tower with the types that the tests share. The stand-in database reads
// every image to its last byte and tells in words (object_text) what it has understood.
#pragma once

#include <gtest/gtest.h>

#include "../../server/StandIn.h"
#include "oracle/Connection.h"
#include "oracle/File.h"
#include "oracle/RecordSet.h"
#include "oracle/objects/AnyData.h"
#include "oracle/objects/Collection.h"
#include "oracle/objects/Reference.h"
#include "oracle/objects/Xml.h"
#include "oranet/DirectApi.h"

namespace lumaris {

struct TSetup {
    const char* Name;
    bool Unicode;
    std::vector<std::string> Options;
};

struct OraObjects : testing::TestWithParam<TSetup> {
    TStandIn Server{GetParam().Options};
    TOCIConnection Connection;

    OraObjects() {
        SetDirectTable(&DirectTable());
        OpenObjectRoom();
        Connect(Connection, GetParam().Unicode);
        for (const char* sql :
             {"create type addr as object (street varchar2(40), no number(5), since date)",
              "create type phones as varray(3) of varchar2(20)", "create type addrs as table of addr",
              "create type numbers as table of number", "create type grid as table of numbers",
              "create type everything as object (c char(3), v varchar2(300), n nvarchar2(20), i integer, "
              "d number(10,2), f binary_float, g binary_double, r raw(300), t date, ts timestamp, tz timestamp with "
              "time "
              "zone, ym interval year to month, ds interval day to second, l clob, b blob)",
              "create type person as object (name varchar2(20), home addr, tel phones, old addrs, boss ref person, "
              "doc xmltype, a sys.anydata, note clob) not final",
              "create type team as object (lead person, size_ number(5))", "create table t(id number, v person)"})
            Run(sql);
    }
    ~OraObjects() override {
        Connection.Disconnect();
        SetObjectRoom(nullptr);
        SetDirectTable(nullptr);
    }

    void Connect(TOCIConnection& connection, bool unicode) {
        connection.Direct = true;
        connection.Server = Server.Address();
        connection.Username = Server.User();
        connection.Password = Server.Password();
        connection.UnicodeEnvironment = connection.UseUnicode = unicode;
        connection.Connect();
    }
    void Run(const std::string& sql) { Connection.ExecuteInternalSQL(sql); }
    struct TQuery {
        TOCIRecordSet Rows;
        TQuery(TOCIConnection& connection, const std::string& sql) {
            Rows.SetConnection(&connection);
            Rows.SetSQL(sql);
            Rows.Open();
            Rows.GetNextRecord();
        }
        template <class T>
        T& Value(size_t column = 0) {
            return dynamic_cast<T&>(*SlotObject(Rows.FieldDescs()[column].Value(Rows.CurrentRecord())));
        }
    };
    std::string Ask(const std::string& sql) {
        TQuery query(Connection, sql);
        return query.Rows.GetFieldAsVariant(query.Rows.FieldDescs()[0], query.Rows.CurrentRecord()).AsText();
    }
    // Runs a statement with the value as its only parameter.
    void Send(const std::string& sql, TOraObject& value, TParamDirection direction = pdInput) {
        TOCICommand command;
        command.SetConnection(&Connection);
        command.SetSQL(sql);
        auto& param = static_cast<TOraParamDesc&>(command.Params()[0]);
        value.CheckType();
        param.SetDataType(dynamic_cast<TOraRef*>(&value) ? uint16_t(fdtReference) : value.OraType()->DataType);
        param.SetParamType(direction);
        param.SetItemObject(0, TRef<TSharedObject>(&value));
        command.Execute();
    }
};

}  // namespace lumaris
