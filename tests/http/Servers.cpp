// The client against web servers and a proxy that others wrote.
#include <gtest/gtest.h>

#include "../transport/Program.h"
#include "base/Text.h"
#include "http/Request.h"

using namespace lumaris;

namespace {

std::string Url(int port, std::string_view path) { return Format("http://127.0.0.1:%d%s", port, path); }

}  // namespace

TEST(HttpServers, PythonGivesFiles) {
    int port = FreePort();
    TProgram server({"/usr/bin/python3", "-m", "http.server", "--bind", "127.0.0.1", "--directory",
                     SOURCE_ROOT "/src/http", std::to_string(port)},
                    std::nullopt, SIGKILL);
    ASSERT_TRUE(WaitForPort(port));
    std::ifstream file(SOURCE_ROOT "/src/http/Request.h");
    std::string text((std::istreambuf_iterator<char>(file)), {});
    EXPECT_EQ(TQVHttpWebRequest(Url(port, "/Request.h")).GetResponse()->ReadAsString(), text);
    TQVHttpWebRequest head(Url(port, "/Request.h"));
    head.Method = rmHEAD;
    auto response = head.GetResponse();
    EXPECT_EQ(response->ContentLength, int64_t(text.size()));
    EXPECT_EQ(response->ReadAsString(), "");
    try {
        TQVHttpWebRequest(Url(port, "/nothing")).GetResponse();
        ADD_FAILURE();
    } catch (const HttpException& error) {
        EXPECT_EQ(error.GetStatusCode(), scNotFound);
        EXPECT_NE(error.ServerMessage().find("</html>"), std::string::npos);
    }
}

TEST(HttpServers, NginxAndSquid) {
    std::string nginx = FindProgram("nginx"), squid = FindProgram("squid");
    if (nginx.empty()) GTEST_SKIP() << "nginx isn't here";
    int port = FreePort();
    TProgram server(
        {nginx, "-e", "/dev/null", "-c"},
        // nginx deletes its pid file at the end.
        Format("daemon off; master_process off; pid %snginx%d.pid; events {}\n"
               "http { access_log off; client_body_temp_path /tmp; proxy_temp_path /tmp;\n"
               "fastcgi_temp_path /tmp; uwsgi_temp_path /tmp; scgi_temp_path /tmp;\n"
               "server { listen 127.0.0.1:%d; root %s;\n"
               "location /old { return 302 /new; } location /new { return 200 \"$request_uri$http_cookie\"; }\n"
               "location /again { return 200 $connection_requests; }\n"
               "location /zip { ssi on; ssi_types *; alias %s/; } } }\n",
               testing::TempDir(), port, port, SOURCE_ROOT "/src/http", SOURCE_ROOT "/src/http"),
        SIGTERM);
    ASSERT_TRUE(WaitForPort(port));
    auto fetch = [&](std::string_view path, int proxy = 0) {
        TQVHttpWebRequest request(Url(port, path));
        request.ConnectionGroupName = "tests";
        if (proxy) {
            request.Proxy->Address = "127.0.0.1";
            request.Proxy->Port = proxy;
        }
        return request.GetResponse()->ReadAsString();
    };
    std::ifstream file(SOURCE_ROOT "/src/http/Request.h");
    std::string text((std::istreambuf_iterator<char>(file)), {});
    EXPECT_EQ(fetch("/old"), "/new");
    EXPECT_EQ(fetch("/zip/Request.h"), text);  // in chunks
    EXPECT_EQ(fetch("/again"), "3");           // on the connection of the two before: a redirect takes a new one
    THxConnectionPoolManager::Instance().Clear();

    if (squid.empty()) GTEST_SKIP() << "squid isn't here";
    int proxy = FreePort();
    TProgram gate(
        {squid, "-N", "-f"},
        Format("http_port 127.0.0.1:%d\npid_filename none\ncache deny all\naccess_log none\ncache_log /dev/null\n"
               "cache_store_log none\nshutdown_lifetime 0 seconds\npinger_enable off\nhttp_access allow all\n",
               proxy),
        SIGKILL);
    ASSERT_TRUE(WaitForPort(proxy));
    EXPECT_EQ(fetch("/Request.h", proxy), text);
    EXPECT_EQ(fetch("/again", proxy), "2");  // through the same tunnel
    THxConnectionPoolManager::Instance().Clear();
}
