// How long a client's side of a handshake takes, beside openssl's own client.
#include <benchmark/benchmark.h>

#include "../Peers.cpp"
#include "tls/SSLIOHandler.h"
#include "transport/TcpVio.h"

namespace lumaris {

static void Connect(benchmark::State& state, const char* certificate, const char* protocol) {
    // Started outside the loop, so its start isn't timed. The protocol is set on the server alone,
    // as an argument of s_server, and the client follows.
    TOpenssl server(certificate, protocol);
    TSSLOptions options;
    options.CA = Certificate("root.pem");
    THxSecurityOptions security = MakeSecurityOptions(options, "localhost");
    for (auto _ : state) {
        // Each round opens a new connection and also closes it, so both count beside the
        // handshake.
        TTlsStream stream(std::make_unique<TQVVioTcp>(TProxyOptions(), "", "127.0.0.1", server.Port, ivIPv4), security);
        stream.SetIsSecure(true);
        stream.Connect();
    }
    // "64 connections in 0.08s; 800.00 connections/user sec, bytes read 0"
    std::string other = Output("openssl s_time -new -time 2 -connect 127.0.0.1:" + std::to_string(server.Port) +
                               " -CAfile " + Certificate("root.pem") + " | grep -o '[0-9.]* connections/user sec'");
    // Only the first matching line is kept; if openssl prints none, the label ends after the
    // colon.
    state.SetLabel("openssl: " + other.substr(0, other.find('\n')));
    // Gives a rate of handshakes per second to hold against the label.
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK_CAPTURE(Connect, P256_Tls13, "ec", "-tls1_3")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Connect, P256_Tls12, "ec", "-tls1_2")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Connect, RSA2048_Tls13, "rsa", "-tls1_3")->Unit(benchmark::kMicrosecond);

}  // namespace lumaris
