// Programs that the tests ask and talk to, and the certificates that these show.
#pragma once

#include <gtest/gtest.h>

#include <string>

// What a shell command prints; empty when it can't run.
std::string Output(const std::string& command);

// A folder of certificates, made once with openssl: NAME.pem, with NAME.key beside it.
//   root, inter                          two authorities
//   rsa, ec, p384, ed25519, pss          "localhost" and 127.0.0.1, with the intermediate one behind
//   expired; stranger                    the same, one too old, one signed by itself
//   client-rsa, client-p384, client-ed25519
//   wallet/ewallet.p12                   client-p384 and both authorities, with the password "secret"
// Empty when there is no openssl.
const std::string& Certificates();
std::string Certificate(const std::string& name);  // "FOLDER/NAME"

#define NEEDS_OPENSSL \
    if (Certificates().empty()) GTEST_SKIP() << "needs openssl"

// Whether the installed openssl, as it is configured, offers a cipher suite when it is started
// with these arguments. `suite` is its name there, or its code in the form "0xC0,0x2F". What is
// lacking is named in the output, so that a caller can leave out just the case that needs it.
bool Offers(const std::string& arguments, const std::string& suite);

// A program that listens on a port of its own: "%d" in the command stands for it. Its input
// and output are ours.
class TProgram {
public:
    explicit TProgram(const std::string& command);
    ~TProgram();

    int Port = 0;  // 0: it doesn't listen
    void Write(const std::string& text);
    std::string Read(size_t count);  // fewer bytes when it ends or has no more for 20 seconds

private:
    pid_t pid_ = -1;
    int input_ = -1, output_ = -1;
};

// openssl s_server with a certificate of the above: what it receives is its output, what it
// is given as input it sends.
class TOpenssl : public TProgram {
public:
    TOpenssl(const std::string& certificate, const std::string& arguments, const std::string& mode = "-quiet")
        : TProgram("openssl s_server -accept 127.0.0.1:%d " + mode + " -cert " + Certificate(certificate) +
                   ".pem -cert_chain " + Certificate("inter") + ".pem -key " + Certificate(certificate) + ".key " +
                   arguments) {}
};
