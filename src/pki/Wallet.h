// PKCS #12 containers and the wallets that hold a connection's certificates.
#pragma once

#include <string>
#include <string_view>

#include "pki/Certificate.h"

namespace lumaris {

struct TWallet {
    TIdentity Identity;        // empty without a private key
    TCertificateList Trusted;  // the certificates of others
};

TWallet ReadPkcs12(TByteView data, std::string_view password);  // hePKCS12DataBroken, hePasswordNotSpecified

// A file, or a folder: its cwallet.sso when that reads as PKCS #12, else its ewallet.p12 with
// the password. Raises EHxError that tells what was tried and why it failed.
TWallet LoadWallet(const std::string& path, std::string_view password);

}  // namespace lumaris
