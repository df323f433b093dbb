// PKCS #12 containers and the wallets that hold a connection's certificates.
#pragma once

#include <string>
#include <string_view>

#include "pki/Certificate.h"

namespace lumaris {

struct TWallet {
    // The first private key that has a certificate here, followed by its issuers up to the root.
    // Empty without one.
    TIdentity Identity;
    TCertificateList Trusted;  // CAs, and certificates that others signed for themselves
};

// heWrongPKCS12Context for other files, hePKCS12DataBroken for a wrong password and damaged data
// alike, hePasswordNotSpecified when there should be one.
TWallet ReadPkcs12(TByteView data, std::string_view password);

// A file, or a folder: its cwallet.sso when that reads as PKCS #12, else its ewallet.p12 with
// the password. Raises EHxError that tells what was tried and why it failed.
TWallet LoadWallet(const std::string& path, std::string_view password);

}  // namespace lumaris
