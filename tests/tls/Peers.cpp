/*
 * Runs programs for the tests and keeps the temporary folder of certificates that they share. The
 * first call of Certificates() writes the shell script to a new folder and runs it; later calls
 * return the same path, and the folder goes when the process exits. A TProgram forks a child with
 * its input and output on two pipes and waits until the kernel lists the child's port as
 * listening. Write() and Read() then use those pipes until the destructor kills the child.
 */
#include "Peers.h"

#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>

#include "../transport/FreePort.h"

std::string Output(const std::string& command) {
    std::string text;
    // The exit status is dropped, so callers judge by the text alone; that is why the script below
    // ends with a word of its own.
    if (FILE* output = popen((command + " 2>/dev/null").c_str(), "r")) {
        // An int keeps EOF apart from the byte 0xFF.
        for (int c; (c = std::getc(output)) != EOF;) text += char(c);
        pclose(output);
    }
    return text;
}

namespace {

// issue NAME SUBJECT ISSUER EXTENSIONS GENPKEY-ARGUMENTS..., for $days
const char* const Script = R"(
set -e
cd "$1"
days=3
issue() {
    name=$1 subject=$2 issuer=$3; printf "$4" > $name.ext; shift 4
    openssl genpkey "$@" -out $name.key
    openssl req -new -key $name.key -subj "$subject" -out $name.csr
    if [ $issuer = $name ]; then sign="-signkey $name.key"; else sign="-CA $issuer.pem -CAkey $issuer.key -CAcreateserial"; fi
    openssl x509 -req -in $name.csr $sign -days $days -extfile $name.ext -out $name.pem
}
ec="-algorithm EC -pkeyopt ec_paramgen_curve:"
rsa="-algorithm RSA -pkeyopt rsa_keygen_bits:2048"
ca='basicConstraints=critical,CA:TRUE\nkeyUsage=critical,keyCertSign,cRLSign\nsubjectKeyIdentifier=hash\n'
server='subjectAltName=DNS:localhost,IP:127.0.0.1\nextendedKeyUsage=serverAuth\n'
client='extendedKeyUsage=clientAuth\n'
issue root '/O=Firm/CN=Root' root "$ca" ${ec}P-256
issue inter '/O=Firm/CN=Intermediate' root "$ca" ${ec}P-256
issue rsa '/O=Firm/CN=localhost' inter "$server" $rsa
issue ec '/O=Firm/CN=localhost' inter "$server" ${ec}P-256
issue p384 '/O=Firm/CN=localhost' inter "$server" ${ec}P-384
issue ed25519 '/O=Firm/CN=localhost' inter "$server" -algorithm ED25519
issue pss '/O=Firm/CN=localhost' inter "$server" -algorithm RSA-PSS -pkeyopt rsa_keygen_bits:2048
issue stranger '/O=Other/CN=localhost' stranger "$server" ${ec}P-256
days=-1 issue expired '/O=Firm/CN=localhost' inter "$server" ${ec}P-256
issue client-rsa /CN=client inter "$client" $rsa
issue client-p384 /CN=client inter "$client" ${ec}P-384
issue client-ed25519 /CN=client inter "$client" -algorithm ED25519
cat ec.pem inter.pem > chain-ec.pem
mkdir wallet
cat inter.pem root.pem | openssl pkcs12 -export -inkey client-p384.key -in client-p384.pem -certfile /dev/stdin \
    -passout pass:secret -out wallet/ewallet.p12
echo done
)";

struct TFolder {
    std::string Path = testing::TempDir() + "lumaris_tls_XXXXXX";
    // A forked copy of the process that runs its static destructors must not delete the folder
    // that its parent still uses.
    pid_t Owner = getpid();
    TFolder() {
        if (!mkdtemp(Path.data())) Path.clear();
        std::ofstream(Path + "/make") << Script;
        // "set -e" stops the script at a failing command, so "done" appears only at its very end.
        // Without it the folder goes and Path stays empty, which makes NEEDS_OPENSSL skip the
        // test.
        if (Output("bash " + Path + "/make " + Path).find("done") == std::string::npos) Remove();
    }
    ~TFolder() {
        if (Owner == getpid()) Remove();
    }
    void Remove() {
        if (!Path.empty()) std::filesystem::remove_all(Path);
        Path.clear();
    }
};

// Without a connection, which the program would serve.
bool IsListening(int port) {
    char wanted[32];
    // The table writes ports in hexadecimal: 8443 gives ":20FB 00000000:0000 0A", where 0A is the
    // listening state. The socket that FreePort() keeps is merely bound, so it doesn't match.
    std::snprintf(wanted, sizeof wanted, ":%04X 00000000:0000 0A", port);
    std::ifstream table("/proc/net/tcp");
    for (std::string line; std::getline(table, line);)
        if (line.find(wanted) != std::string::npos) return true;
    return false;
}

}  // namespace

const std::string& Certificates() {
    static const TFolder folder;
    return folder.Path;
}

std::string Certificate(const std::string& name) { return Certificates() + "/" + name; }

bool Offers(const std::string& arguments, const std::string& suite) {
    // `openssl ciphers` wants the list of older protocols last, without its option.
    std::istringstream words(arguments);
    // "-tls1_2 -cipher AES128-SHA" becomes "-tls1_2 AES128-SHA"; other words, such as "-groups"
    // and its value, fall away.
    std::string options, list = "DEFAULT";
    for (std::string word; words >> word;) {
        if (word == "-cipher") words >> list;
        else if (word == "-ciphersuites" && words >> word) options += " -ciphersuites " + word;
        else if (word.starts_with("-tls")) options += " " + word;
    }
    // The spaces on both sides keep "AES128-SHA" from matching within "AES128-SHA256".
    if (Output("openssl ciphers -V -s" + options + " " + list).find(" " + suite + " ") != std::string::npos)
        return true;
    std::cout << "left out, because openssl lacks " << suite << ": " << arguments << std::endl;
    return false;
}

TProgram::TProgram(const std::string& command) {
    // Writing to a child that has ended then fails in Write() instead of killing the tests.
    signal(SIGPIPE, SIG_IGN);
    int port = FreePort();
    std::string text = command;
    if (size_t place = text.find("%d"); place != text.npos) text.replace(place, 2, std::to_string(port));
    int in[2], out[2];
    if (pipe(in) < 0 || pipe(out) < 0) return;
    pid_ = fork();
    if (pid_ == 0) {
        dup2(in[0], 0);
        dup2(out[1], 1);
        // This also closes the child's copies of our pipe ends; if it kept in[1], it would never
        // see the end of its input.
        for (int fd = 3; fd < 1024; ++fd) close(fd);
        // "exec" replaces the shell, so that pid_ is the program itself and the destructor's
        // signal reaches it.
        execl("/bin/sh", "sh", "-c", ("exec " + text + " 2>/dev/null").c_str(), nullptr);
        _exit(127);
    }
    close(in[0]);
    // While we held this end too, Read() would not notice that the child has ended.
    close(out[1]);
    input_ = in[1];
    output_ = out[0];
    // 2000 tries of 10 ms make 20 seconds; after them Port stays 0, and the destructor still ends
    // the child.
    for (int tries = 0; tries < 2000; ++tries) {
        if (IsListening(port)) {
            Port = port;
            return;
        }
        if (waitpid(pid_, nullptr, WNOHANG) == pid_) {
            // The child has been reaped and its number may be used again, so the destructor must
            // not signal it.
            pid_ = -1;
            return;
        }
        usleep(10000);
    }
}

TProgram::~TProgram() {
    if (pid_ > 0) {
        kill(pid_, SIGKILL);
        waitpid(pid_, nullptr, 0);
    }
    close(input_);
    close(output_);
}

void TProgram::Write(const std::string& text) {
    for (size_t sent = 0; sent < text.size();) {
        ssize_t count = write(input_, text.data() + sent, text.size() - sent);
        if (count <= 0) return;
        sent += size_t(count);
    }
}

std::string TProgram::Read(size_t count) {
    std::string text;
    while (text.size() < count) {
        pollfd poller{output_, POLLIN, 0};
        char buffer[16384];
        // The 20 seconds count anew for each piece, not for the whole call.
        if (poll(&poller, 1, 20000) <= 0) break;
        ssize_t received = read(output_, buffer, std::min(count - text.size(), sizeof buffer));
        if (received <= 0) break;
        text.append(buffer, size_t(received));
    }
    return text;
}
