/*
 * Logs a user in by messages that go out and come in through two callbacks. Run asks for the
 * service, sends the method "none" to learn what the server takes, and then tries the key or the
 * password. SendRequest reads the replies to all these login requests and deals with banners,
 * extensions and prompts on the way, so its callers see only a verdict or an accepted key. A
 * received message is valid only until the next one, so what is needed longer is copied, such as
 * the lists in authMethods_ and serverSigAlgs_.
 */
#include "ssh/UserAuthentication.h"

#include <algorithm>

#include "ssh/Messages.h"

namespace lumaris {

namespace {
// Compares whole names, so that "ssh-rsa" isn't found in a list that only has "ssh-rsa-cert".
bool HasName(std::string_view names, std::string_view name) {
    std::vector<std::string> list = SplitToStrings(names, ',', false);
    return std::find(list.begin(), list.end(), name) != list.end();
}
}  // namespace

void TUserAuthentication::Run() {
    RequestService();
    // Brings the methods and the banner; a server may also let everybody in.
    TReply reply = SendRequest(BeginRequest("none"), atPassword);
    if (reply == Success) return;
    reply = parameters_.Authentication == atPublicKey ? TryKey() : TryPassword(parameters_.Authentication);
    if (reply != Success) throw EHxError(heAuthenticationFailed, "Authentication failed \r\n" + authMethods_);
}

void TUserAuthentication::RequestService() {
    constexpr std::string_view service = "ssh-userauth";
    TBytes request = BeginMessage(SSH_MSG_SERVICE_REQUEST);
    TSshWriter(request).WriteString(service);
    send_(request);
    TSshReader reader(receive_());
    uint8_t message = reader.ReadByte();
    // The extensions may come ahead of the answer. One such message is taken here; those that come
    // later are read in SendRequest.
    if (message == SSH_MSG_EXT_INFO) {
        ReadExtensions(reader);
        reader = TSshReader(receive_());
        message = reader.ReadByte();
    }
    if (message != SSH_MSG_SERVICE_ACCEPT) throw EHxError(heUnexpectedPacketType);
    if (reader.ReadText() != service) throw EHxError(heInvalidMessage);
}

void TUserAuthentication::ReadExtensions(TSshReader& reader) {
    for (uint32_t count = reader.ReadUInt32(); count > 0; --count) {
        // Both texts are read even for an unknown extension, or the next name would start at the
        // wrong place.
        std::string_view name = reader.ReadText(), value = reader.ReadText();
        if (name == "server-sig-algs") serverSigAlgs_ = value;
    }
}

// ---------------------------------------------------------------- the methods

TUserAuthentication::TReply TUserAuthentication::TryPassword(THxSSHAuthentication method) {
    // The interactive request carries no password; that follows in AnswerPrompts, when the server
    // asks for it.
    const bool interactive = method == atKeyboardInteractive;
    TSecretBytes request = BeginRequest(interactive ? "keyboard-interactive" : "password");
    TSshWriter writer(request);
    if (interactive) {
        writer.WriteString("");  // language
        writer.WriteString("");  // devices
    } else {
        writer.WriteBool(false);  // not a new password
        writer.WriteString(parameters_.Password);
    }
    return SendRequest(request, method);
}

TUserAuthentication::TReply TUserAuthentication::TryKey() {
    const THxKey* key = parameters_.ClientKey.get();
    if (!key) throw EHxError(hePrivateKeyNotFound);
    // The blob starts with the name of the key's type, which is also the algorithm's name for a
    // key that isn't RSA.
    const TBytes blob = ExportSSHPublicKeyBlob(*key);
    const std::string type(TSshReader(blob).ReadText());

    // An RSA key signs with what the server says it takes, or else with one after the other.
    std::vector<std::string> algorithms{type};
    if (key->GetAlgorithm() == aaRSA) {
        algorithms = {"ssh-rsa", "rsa-sha2-256", "rsa-sha2-512"};
        // Drops what stands before the first name that the server listed. If it listed only
        // "rsa-sha2-512", i = 2 leaves that one; if it listed both, i = 1 leaves 256 and 512. If
        // it listed neither, all three are tried, "ssh-rsa" first.
        for (size_t i : {1, 2}) {
            if (!HasName(serverSigAlgs_, algorithms[i])) continue;
            algorithms.erase(algorithms.begin(), algorithms.begin() + ptrdiff_t(i));
            break;
        }
    }
    for (const std::string& algorithm : algorithms) {
        auto write = [&](TSecretBytes& request, bool isSigned) {
            TSshWriter writer(request);
            writer.WriteBool(isSigned);
            writer.WriteString(algorithm);
            writer.WriteString(blob);
        };
        TSecretBytes request = BeginRequest("publickey");
        // Without a signature this only asks whether the key would do, so nothing is signed for a
        // key or an algorithm that the server refuses.
        write(request, false);
        TReply reply = SendRequest(request, atPublicKey);
        if (reply == Success) return reply;
        if (reply == Failure) continue;

        request = BeginRequest("publickey");
        write(request, true);
        TBytes data, signature;
        // The signature covers the session's identifier and the request as it stands so far, which
        // ties it to this connection. It is therefore added to the request only after signing.
        TSshWriter(data).WriteString(sessionId_);
        data.insert(data.end(), request.begin(), request.end());
        TSshWriter writer(signature);
        writer.WriteString(algorithm);
        writer.WriteString(
            key->Sign(data, {.Hash = CipherFactory::SSHNameToSignatureHash(algorithm), .SSHForm = true}));
        TSshWriter(request).WriteString(signature);
        reply = SendRequest(request, atPublicKey);
        // A server that wants a password as well refuses the key alone.
        if (reply == Success || parameters_.Password.empty()) return reply;
        // Only a list of exactly "keyboard-interactive" leads to prompts;
        // "password,keyboard-interactive" sends the password directly.
        return TryPassword(SameText(authMethods_, "keyboard-interactive") ? atKeyboardInteractive : atPassword);
    }
    return Failure;
}

// ---------------------------------------------------------------- requests and replies

TSecretBytes TUserAuthentication::BeginRequest(std::string_view method) const {
    TSecretBytes request;
    // A request of up to 256 bytes is built without moving to another buffer.
    request.reserve(256);
    request.push_back(SSH_MSG_USERAUTH_REQUEST);
    TSshWriter writer(request);
    writer.WriteString(parameters_.User);
    writer.WriteString("ssh-connection");
    writer.WriteString(method);
    return request;
}

TUserAuthentication::TReply TUserAuthentication::SendRequest(const TSecretBytes& request, THxSSHAuthentication method) {
    send_(request);
    while (true) {
        TSshReader reader(receive_());
        switch (reader.ReadByte()) {
            case SSH_MSG_USERAUTH_SUCCESS: return Success;
            case SSH_MSG_USERAUTH_FAILURE: authMethods_ = reader.ReadText(); return Failure;
            case SSH_MSG_USERAUTH_BANNER:
                if (parameters_.OnBanner) parameters_.OnBanner(std::string(reader.ReadText()));
                break;
            case SSH_MSG_EXT_INFO: ReadExtensions(reader); break;
            // Both messages have the same number, so the method of the request tells them apart.
            // After prompts are answered the loop goes on, as the server may ask again or decide.
            case SSH_MSG_USERAUTH_PK_OK:  // or SSH_MSG_USERAUTH_INFO_REQUEST
                if (method == atPublicKey) return KeyAccepted;
                if (method == atPassword) throw EHxError(heUnexpectedPacketType);
                AnswerPrompts(reader);
                break;
            default: throw EHxError(heUnexpectedPacketType);
        }
    }
}

void TUserAuthentication::AnswerPrompts(TSshReader& reader) {
    std::string name(reader.ReadText()), instruction(reader.ReadText());
    reader.ReadString();  // language
    std::vector<std::string> prompts, answers;
    for (uint32_t count = reader.ReadUInt32(); count > 0; --count) {
        prompts.emplace_back(reader.ReadText());
        reader.ReadBool();  // whether to show what is typed
    }
    // Without a callback the password answers a single prompt only, since with several it isn't
    // clear which one asks for it.
    if (parameters_.OnAuthenticationPrompt) answers = parameters_.OnAuthenticationPrompt(name, instruction, prompts);
    else if (prompts.size() == 1) answers = {parameters_.Password};
    // There is one answer for each prompt: missing ones are empty, surplus ones are dropped. A
    // round without prompts still gets a response, with the count 0.
    answers.resize(prompts.size());

    TSecretBytes response;
    response.reserve(256);
    response.push_back(SSH_MSG_USERAUTH_INFO_RESPONSE);
    TSshWriter writer(response);
    writer.WriteUInt32(uint32_t(answers.size()));
    for (const std::string& answer : answers) writer.WriteString(answer);
    send_(response);
}

}  // namespace lumaris
