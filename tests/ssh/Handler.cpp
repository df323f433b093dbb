// SSH as a transport: which servers are trusted, and how passwords get there.
#include <gtest/gtest.h>

#include <filesystem>

#include "Sshd.h"
#include "ssh/SSHIOHandler.h"
#include "transport/HxUtils.h"

using namespace lumaris;
namespace fs = std::filesystem;

namespace {

// Gives each test an echo peer and a temporary folder of its own. The folder is removed in the
// destructor's body, while the members are still alive.
class Handler : public testing::Test {
protected:
    Handler() : folder_(CreateTempFolder()) {}
    ~Handler() override { fs::remove_all(folder_); }

    // "" when data goes through, or what the error says.
    std::string Connect(const TSSHOptions& options) {
        // The outer host and port are the echo peer's, while those of the SSH server are in
        // options. Each call makes a new handler, so what one call leaves for the next is what
        // lies in options.Path.
        TQVVioHandler vio({.Hostname = "127.0.0.1", .Port = echo_.Port, .ConnectionTimeout = 60, .SSH = options},
                          std::make_shared<TSSHIOHandler>());
        try {
            // Only connecting is guarded: an exception from Write or Read below leaves this
            // function and fails the test, instead of passing for a refusal.
            vio.Connect();
        } catch (const std::exception& error) { return error.what(); }
        char buffer[4];
        vio.Write(AsBytes("ping"));
        vio.Read(std::span(reinterpret_cast<uint8_t*>(buffer), 4));
        return std::string_view(buffer, 4) == "ping" ? "" : "no echo";
    }

    TEcho echo_;
    std::string folder_;
};

TSSHOptions Options(int port) {
    TSSHOptions options;
    options.Hostname = "127.0.0.1";
    options.Port = port;
    return options;
}

// A folder that doesn't exist counts as 0, which fits the keys folder before a key is kept.
size_t Files(const std::string& folder) {
    return fs::exists(folder) ? size_t(std::distance(fs::directory_iterator(folder), {})) : 0;
}

}  // namespace

TEST_F(Handler, TrustsServersByTheirKeys) {
    if (TSshd::IsMissing()) GTEST_SKIP() << "there is no sshd";
    TSshd server;
    const std::string keys = folder_ + "/keys", notFolder = folder_ + "/file", none;
    const std::string right = server.Path("host_ed25519.pub"), wrong = server.Path("ed25519.pub");
    // An ordinary file stands where a folder is needed, so keeping a key there must fail with an
    // error that names this path.
    std::fclose(std::fopen(notFolder.c_str(), "w"));
    const size_t here = Files(".");
    struct {
        const char* Name;
        std::string ServerKey, Path, Refusal;
        size_t Kept;
    } const cases[] = {
        {"no setting", none, none, "SHA256:", 0},
        {"wrong key", wrong, none, "SHA256:", 0},
        {"right key", right, none, "", 0},
        {"first key", none, keys, "", 1},
        {"same key again", none, keys, "", 1},
        {"wrong key is kept", wrong, keys, "SHA256:", 1},
        {"another key than the one kept", none, keys, "SHA256:", 1},
        {"right key is kept", right, keys, "", 1},
        {"the key that was kept", none, keys, "", 1},
        {"can't be kept", none, notFolder, notFolder, 1},
    };
    TSSHOptions options = Options(server.Port);
    options.Username = server.User;
    options.ClientKey = server.Path("ecdsa");
    // The rows build on each other through the keys folder and can't be reordered. "Wrong key is
    // kept" fails to connect but still replaces the stored key, so the next row is refused, until
    // "right key is kept" puts the server's real key back.
    for (const auto& [name, serverKey, path, refusal, kept] : cases) {
        SCOPED_TRACE(name);
        options.ServerKey = serverKey;
        options.Path = path;
        std::string result = Connect(options);
        EXPECT_EQ(result.empty(), refusal.empty()) << result;
        // An empty refusal is found at position 0 of any text, so for those rows the check above
        // is what counts.
        EXPECT_NE(result.find(refusal), result.npos) << result;
        EXPECT_EQ(result.starts_with("Host key not verified\r\n"), refusal == "SHA256:") << result;
        EXPECT_EQ(Files(keys), kept);
        EXPECT_EQ(Files("."), here);
    }
}

TEST_F(Handler, GivesPasswordsAsTheServerWantsThem) {
    if (std::system("/usr/bin/python3 -c 'import paramiko' 2>/dev/null")) GTEST_SKIP() << "there is no paramiko";
    TPeerProgram server({"/usr/bin/python3", SOURCE_ROOT "/tests/ssh/passwords.py"});
    TSSHOptions options = Options(std::stoi(server.FirstLine));
    // The server's key is unknown at first; with a path it is accepted and kept, and later rows
    // meet the same server again.
    options.Path = folder_;
    struct {
        const char *User, *Password, *Refusal;
    } constexpr cases[] = {
        {" plain ", "tiger", ""},
        {"asked", "tiger", ""},
        {"twice", "tiger", ""},
        {"plain", "lion", "Authentication failed \r\npassword"},
        {"asked", "lion", "Authentication failed \r\npassword,keyboard-interactive"},
        {"nobody", "tiger", "Authentication failed \r\npassword"},
        {"", "tiger", "User name is not set"},
    };
    for (auto [user, password, refusal] : cases) {
        SCOPED_TRACE(user);
        options.Username = user;
        options.Password = password;
        EXPECT_EQ(Connect(options), refusal);
    }
}
