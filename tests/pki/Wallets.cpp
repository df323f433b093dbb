// PKCS #12 as openssl and keytool write it.
#include "pki/Wallet.h"

#include "Support.h"

namespace lumaris {

// Each test gets a folder of its own with the chain client, inter, root and a stranger called
// other. Export packs them into a PKCS #12 file with openssl, and Describe turns the wallet read
// from it into one line, so that a test compares names and their order at once.
class Wallets : public TWorkshop {
protected:
    Wallets() {
        Make("root - ca\ninter root ca\nclient inter cn=client\nother - ca cn=other\n");
        // The tests expect the trusted names in this order.
        Run("cat inter.pem root.pem other.pem >all.pem");
    }
    bool Export(const std::string& file, const std::string& options) {
        return Can("openssl pkcs12 -export -inkey client.key -in client.pem -certfile all.pem -out " + file + " " +
                   options);
    }
    // The chain comes before the bar and the trusted certificates after it, so a wallet without an
    // identity starts with the bar, as in "| other".
    static std::string Describe(const TWallet& wallet) {
        std::string result;
        for (auto& certificate : wallet.Identity.Chain)
            result += certificate->GetSubjectName().GetValueByOid(CommonNameOid) + " ";
        result += "|";
        for (auto& certificate : wallet.Trusted)
            result += " " + certificate->GetSubjectName().GetValueByOid(CommonNameOid);
        return result;
    }
};

TEST_F(Wallets, AreReadWhateverProtectsThem) {
    int checked = 0;
    // The last password is split after \xA4 because the c that follows would count as another hex
    // digit of the escape.
    for (const char* options :
         {"-passout pass:secret", "-passout pass:secret -legacy", "-passout pass:secret -nomac",
          "-passout pass:secret -keypbe NONE -certpbe NONE", "-passout pass:secret -macalg sha512 -iter 1",
          "-passout pass:secret -keypbe PBE-SHA1-2DES -certpbe PBE-SHA1-RC2-128 -legacy", "-passout pass:",
          "-passout pass:s\xC3\xA4"
          "cret"}) {
        SCOPED_TRACE(options);
        if (!Export("w", options)) continue;
        ++checked;
        std::string password = std::string(options).substr(std::string(options).find("pass:") + 5);
        // Cuts off the options behind the password. When no space follows, find gives npos and min
        // keeps the full length.
        password.resize(std::min(password.size(), password.find(' ')));
        TWallet wallet = ReadPkcs12(Read("w"), password);
        // Other signed nothing in the chain, so it appears only among the trusted.
        EXPECT_EQ(Describe(wallet), "client inter root | inter root other");
        ASSERT_TRUE(wallet.Identity.Key);
        EXPECT_TRUE(wallet.Identity.Key->GetIsPrivate());
        // With -nomac there is no checksum to give a wrong password away, and with NONE there is
        // nothing to decrypt. The error code has to be the same either way.
        EXPECT_EQ(CodeOf([&] { ReadPkcs12(Read("w"), "wrong"); }), hePKCS12DataBroken);
        EXPECT_EQ(CodeOf([&] { ReadPkcs12(Read("w"), ""); }), password.empty() ? heSuccess : hePasswordNotSpecified);
    }
    EXPECT_GT(checked, 0) << "every case was left out";
    Run("openssl pkcs12 -export -nokeys -in all.pem -passout pass: -out trust");
    EXPECT_EQ(Describe(ReadPkcs12(Read("trust"), "")), "| inter root other");
    if (!Has("keytool")) return;
    Run("keytool -genkeypair -alias x -keyalg EC -dname CN=java -keystore java.p12 -storetype PKCS12 -storepass "
        "secret1;"
        "keytool -importcert -noprompt -alias ca -file root.pem -keystore java.p12 -storepass secret1");
    EXPECT_EQ(Describe(ReadPkcs12(Read("java.p12"), "secret1")), "java | root");
}

TEST_F(Wallets, FoldersHaveTwoKindsOfFiles) {
    auto failure = [&](const std::string& path, const char* password) -> std::string {
        try {
            LoadWallet(path, password);
        } catch (const EHxError& error) { return error.what(); }
        return "";
    };
    Run("mkdir w w.d; echo private format >w/cwallet.sso");
    // Both files of the folder are tried, and the message gives a reason for each.
    EXPECT_EQ(failure(Path("w"), "secret"), "No wallet can be opened in \"" + Path("w") +
                                                "\": cwallet.sso is not a PKCS #12 file, ewallet.p12 can't be read");
    Export("w/ewallet.p12", "-passout pass:secret");
    EXPECT_EQ(Describe(LoadWallet(Path("w"), "secret")), "client inter root | inter root other");
    EXPECT_TRUE(failure(Path("w"), "").ends_with("ewallet.p12 needs SSL Key Password"));
    std::string wrong = failure(Path("w"), "hidden");
    EXPECT_TRUE(wrong.ends_with("ewallet.p12 has another password, or is damaged")) << wrong;
    // A path to a file tries that file alone: the ewallet.p12 beside it would have opened with
    // this password.
    EXPECT_TRUE(failure(Path("w/cwallet.sso"), "secret").ends_with(": cwallet.sso is not a PKCS #12 file"));
    // One that opens by itself comes first.
    Run("openssl pkcs12 -export -nokeys -in other.pem -passout pass: -out w.d/cwallet.sso; cp w/ewallet.p12 w.d");
    // Both files in this folder can be opened. The password given here doesn't keep cwallet.sso,
    // which has an empty one, from being taken.
    EXPECT_EQ(Describe(LoadWallet(Path("w.d"), "secret")), "| other");
    EXPECT_EQ(Describe(LoadWallet(Path("w.d/ewallet.p12"), "secret")), "client inter root | inter root other");
}

TEST_F(Wallets, DamagedFilesEndInErrors) {
    // Nothing is encrypted or summed here, so damage gets through to the parser. The single
    // iterations of "sealed" keep its many attempts quick.
    Export("plain", "-passout pass: -keypbe NONE -certpbe NONE -nomac");
    Export("sealed", "-passout pass: -iter 1 -nomaciter");
    for (const char* file : {"plain", "sealed"})
        Damage(
            Read(file), [](const TBytes& data) { ReadPkcs12(data, ""); }, 3);
}

}  // namespace lumaris
