// Keys and key files, with openssl, ssh-keygen and puttygen on the other side.
#include "pki/KeyFiles.h"

#include <algorithm>

#include "Support.h"
#include "crypto/Random.h"
#include "pki/KeyStorage.h"
#include "pki/SshData.h"

namespace lumaris {

namespace {

// Generate is a shell command to which the tests append " -out " and the Name, so Name is also the
// name of the key's file. Bits is what GetBitCount has to return for the key.
struct TKind {
    const char *Name, *Generate;
    size_t Bits;
};
// The dsa entry holds two commands, since its group must exist before a key can be made from it.
// The appended -out then belongs to the second one, so the order matters.
constexpr TKind Kinds[] = {
    {"rsa", "openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:2048", 2048},
    // The block of a PSS signature is a byte shorter than the modulus here.
    {"odd", "openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1025", 1025},
    {"p256", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256", 256},
    {"p384", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-384", 384},
    {"p521", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-521", 521},
    {"k1", "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:secp256k1", 256},
    {"ed", "openssl genpkey -algorithm ED25519", 256},
    {"dsa",
     "openssl genpkey -genparam -algorithm DSA -pkeyopt dsa_paramgen_bits:1024 -pkeyopt dsa_paramgen_q_bits:160"
     " -out dsa.group 2>/dev/null; openssl genpkey -paramfile dsa.group",
     1024},
};

// Gives the same kind of signature with another hash, and the result differs from the input for
// every hash: SHA-256 becomes SHA-384, and whatever else comes in, SHA-384 included, becomes
// SHA-256.
TSignatureKind Swapped(TSignatureKind kind) {
    kind.Hash = kind.Hash == haSHA2_256 ? haSHA2_384 : haSHA2_256;
    return kind;
}

}  // namespace

using Keys = TWorkshop;

// Each key signs in both directions: openssl signs and the library verifies, then the library
// signs and openssl verifies. A last step signs and verifies the SSH form within the library, as
// openssl has no part in that.
TEST_F(Keys, SignaturesAreUnderstoodBothWays) {
    const TBytes message = RandomBytes(1000);
    Write("message", message);
    // Options and How must describe the same signature, one for openssl and one for the library.
    // The first PSS row leaves SaltLength unset, which therefore has to come out as the 32 bytes
    // that openssl is told to use.
    struct {
        const char* Options;
        TSignatureKind How;
        bool OnlyRsa;
    } const ways[] = {
        {"-sha256", {.Hash = haSHA2_256}, false},
        {"-sha1", {.Hash = haSHA1}, false},
        {"-sha512", {.Hash = haSHA2_512}, false},
        {"-sha256 -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:32",
         {.Hash = haSHA2_256, .Padding = pmPSS},
         true},
        {"-sha384 -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:0",
         {.Hash = haSHA2_384, .Padding = pmPSS, .SaltLength = 0},
         true},
    };
    // Kinds and ways that this openssl refuses are skipped. The count keeps the test from passing
    // when nothing at all was compared.
    int checked = 0;
    for (const TKind& kind : Kinds) {
        std::string name = kind.Name;
        if (!Can(std::string(kind.Generate) + " -out " + name)) continue;
        Run("openssl pkey -in " + name + " -pubout -out " + name + ".pub");
        TKeyRef pair = LoadKeyFile(Path(name)), publicKey = LoadKeyFile(Path(name + ".pub"));
        EXPECT_TRUE(pair->GetIsPrivate() && !publicKey->GetIsPrivate()) << name;
        // A pair equals its public half, so Equals looks at the public part and not at whether a
        // private one is there.
        EXPECT_TRUE(pair->Equals(*publicKey)) << name;
        EXPECT_EQ(pair->GetBitCount(), kind.Bits) << name;
        EXPECT_EQ(CodeOf([&] { publicKey->Sign(message, {}); }), hePrivateKeyNotFound);
        bool edwards = name == "ed";
        for (auto& way : ways) {
            // Padding is a matter of RSA alone. Ed25519 has its hash fixed, so it takes part in
            // the first row and no other; the address of the row tells which one it is.
            if ((way.OnlyRsa && !pair->Rsa()) || (edwards && &way != ways)) continue;
            SCOPED_TRACE(name + " " + way.Options);
            // The beginning that signing and verifying share. For Ed25519 it ends in -inkey, so
            // the name of the key has to follow directly.
            std::string theirs = edwards ? "openssl pkeyutl -rawin -in message -inkey "
                                         : std::string("openssl dgst ") + way.Options + " -out signature ";
            if (!Can(edwards ? theirs + "ed -sign -out signature" : theirs + "-sign " + name + " message")) continue;
            ++checked;
            TBytes signature = Read("signature");
            EXPECT_TRUE(publicKey->Verify(message, signature, way.How));
            // Another hash must spoil the signature, except with Ed25519, where the hash asked for
            // has no influence and verification still succeeds.
            EXPECT_EQ(publicKey->Verify(message, signature, Swapped(way.How)), edwards);
            // The message without its last byte.
            EXPECT_FALSE(publicKey->Verify(TByteView(message).first(999), signature, way.How));
            Damage(
                signature, [&](const TBytes& bad) { EXPECT_FALSE(publicKey->Verify(message, bad, way.How)); }, 23);

            Write("own", pair->Sign(message, way.How));
            // For Ed25519 the file of the pair serves for verifying too, as openssl takes the
            // public half out of it.
            Run(edwards
                    ? theirs + "ed -verify -sigfile own"
                    : std::string("openssl dgst ") + way.Options + " -verify " + name + ".pub -signature own message");
            TSignatureKind ssh = way.How;
            ssh.SSHForm = true;
            // SSH defines its DSA signatures with SHA-1 only. This leaves the round early, so a
            // check that concerns every key belongs above it.
            if (pair->Dsa() && way.How.Hash != haSHA1) continue;
            EXPECT_TRUE(publicKey->Verify(message, pair->Sign(message, ssh), ssh));
        }
    }
    EXPECT_GT(checked, 0) << "every case was left out";
}

// MD5 and SHA-1 in a row, as TLS 1.0 signs, and the encryption of its secrets.
TEST_F(Keys, RsaServesOldHandshakes) {
    Run("openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out rsa 2>/dev/null");
    TKeyRef key = LoadKeyFile(Path("rsa"));
    // 16 bytes of MD5 and 20 of SHA-1.
    TBytes digests = RandomBytes(36);
    Write("digests", digests);
    Run("openssl pkeyutl -sign -inkey rsa -in digests -out signature");
    // No hash is named and the input counts as a digest already, so the 36 bytes are padded and
    // signed as they are, without the identifier of a hash around them.
    const TSignatureKind both{.Hash = haNone, .IsDigest = true};
    // This padding has no random part, so both sides must arrive at the same bytes and not merely
    // at a signature that verifies.
    EXPECT_EQ(key->Sign(digests, both), Read("signature"));
    EXPECT_TRUE(key->Verify(digests, Read("signature"), both));

    Write("sealed", key->Encrypt(digests));
    // The status of the line is that of cmp, which fails if openssl opened something else.
    Run("openssl pkeyutl -decrypt -inkey rsa -in sealed -out opened; cmp opened digests");
    Run("openssl pkeyutl -encrypt -inkey rsa -in digests -out theirs");
    TSecretBytes opened = key->Decrypt(Read("theirs"), 36);
    EXPECT_TRUE(std::equal(opened.begin(), opened.end(), digests.begin(), digests.end()));
    // Another length or a broken padding gives random bytes, and no error.
    EXPECT_EQ(key->Decrypt(Read("theirs"), 35).size(), 35u);
    // Both calls get the same input, so the difference shows that the bytes are drawn anew each
    // time and are not derived from the secret.
    EXPECT_NE(key->Decrypt(Read("theirs"), 35), key->Decrypt(Read("theirs"), 35));
}

TEST_F(Keys, EveryFormOfFileIsRead) {
    int checked = 0;
    std::vector<std::string> files;
    // Notes a file for the checks below only if its command succeeded, so a form that the
    // installed programs don't know is left out. The redirection silences the last command of a
    // chain.
    auto make = [&](const std::string& name, const std::string& command) {
        if (Can(command + " 2>/dev/null")) files.push_back(name);
    };
    for (const TKind& kind : Kinds) {
        std::string name = kind.Name;
        // It differs from "rsa" in the length of its modulus, which adds no new form of file.
        if (name == "odd") continue;
        // The kinds write to the same file names. A file left by the previous kind holds another
        // key, so it must not stay in the list if its command fails this time.
        files.clear();
        if (!Can(std::string(kind.Generate) + " -out " + name)) continue;
        TKeyRef key = LoadKeyFile(Path(name));
        make("der", "openssl pkey -in " + name + " -outform DER -out der");
        // Ed25519 has no traditional form of its own.
        if (name != "ed") {
            make("old", "openssl pkey -traditional -in " + name + " -out old");
            make("aes", "openssl pkey -traditional -aes256 -passout pass:secret -in " + name + " -out aes");
            make("des3", "openssl pkey -traditional -des3 -passout pass:secret -in " + name + " -out des3");
        }
        // The -v2 schemes are those of PKCS #5, the -v1 ones here come from PKCS #12. Each file is
        // numbered by the length of the list, which grows after a success: the second scheme gets
        // p82 if two files are listed by then.
        for (std::string scheme : {"-v2 aes-256-cbc", "-v2 aes-128-cbc -v2prf hmacWithSHA1",
                                   "-v2 des3 -v2prf hmacWithSHA512", "-v1 PBE-SHA1-3DES", "-v1 PBE-SHA1-2DES"})
            make("p8" + std::to_string(files.size()), "openssl pkcs8 -topk8 -passout pass:secret " + scheme + " -in " +
                                                          name + " -out p8" + std::to_string(files.size()));
        if (Has("ssh-keygen") && name != "k1" && name != "ed") {
            // ssh-keygen refuses a private key that others may read, hence the chmod. The file
            // "ssh" holds the public key, and the next three forms are converted from it, so it
            // has to come first.
            make("ssh", "chmod 600 " + name + "; ssh-keygen -y -f " + name + " >ssh");
            make("rfc", "ssh-keygen -e -m RFC4716 -f ssh >rfc");
            make("pem", "ssh-keygen -e -m PKCS8 -f ssh >pem");
            if (name == "rsa") make("pkcs1", "ssh-keygen -e -m PEM -f ssh >pkcs1");
        }
        make("cert", "openssl req -x509 -new -subj /CN=x -key " + name + " -out cert");
        for (const std::string& file : files) {
            SCOPED_TRACE(name + " " + file);
            ++checked;
            // The password is handed over for open files too, where it must do no harm. Several of
            // the files hold a public key or a certificate, which is enough for Equals.
            EXPECT_TRUE(LoadKeyFile(Path(file), "secret")->Equals(*key));
            // Both PEM forms with a password carry this word, PKCS #8 in its BEGIN line and the
            // traditional one in its Proc-Type header.
            bool encrypted = AsText(Read(file)).find("ENCRYPTED") != std::string_view::npos;
            EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path(file)); }), encrypted ? hePasswordNotSpecified : heSuccess);
            // Differs from the right password in one capital. A wrong password is reported as a
            // broken key, a missing one by a code of its own.
            EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path(file), "Secret"); }), encrypted ? heBrokenKey : heSuccess);
        }
    }
    EXPECT_GT(checked, 0) << "every case was left out";
    // A private key among certificates, with text in between and lines of another system.
    Run("{ echo 'subject: x'; cat cert; echo; cat p256; } | sed 's/$/\\r/' >mixed");
    // The certificate stands first in the file, yet the private key has to win.
    EXPECT_TRUE(LoadKeyFile(Path("mixed"))->GetIsPrivate());
    EXPECT_THROW(LoadKeyFile(Path("missing")), EError);
}

TEST_F(Keys, FilesOfSshProgramsAreRead) {
    if (!Has("ssh-keygen")) GTEST_SKIP() << "needs ssh-keygen";
    for (std::string kind : {"rsa -b 2048", "ecdsa -b 256", "ecdsa -b 521", "ed25519", "dsa"}) {
        // A status other than zero means that grep found no ssh-dss.
        if (kind == "dsa" && std::system("ssh -Q key | grep -q ssh-dss")) continue;  // unknown to newer ones
        for (std::string cipher : {"", "aes256-ctr", "aes256-gcm@openssh.com", "3des-cbc"}) {
            SCOPED_TRACE(kind + " " + cipher);
            // Two rounds of the derivation keep the many runs short.
            std::string options = cipher.empty() ? "-N ''" : "-N secret -a 2 -Z " + cipher;
            // The old files go first, because ssh-keygen asks before it overwrites one.
            Run("rm -f key*; ssh-keygen -q -C comment -f key -t " + kind + " " + options);
            TKeyRef key = LoadKeyFile(Path("key"), "secret");
            EXPECT_TRUE(key->GetIsPrivate());
            EXPECT_TRUE(key->Equals(*LoadKeyFile(Path("key.pub"))));
            TBytes blob = ExportSSHPublicKeyBlob(*key);
            EXPECT_TRUE(ImportSSHPublicKeyBlob(blob)->Equals(*key));
            // The blob serves as a message here. The pair signs with the default kind, and the key
            // from the .pub file has to verify with the same default.
            EXPECT_TRUE(LoadKeyFile(Path("key.pub"))->Verify(blob, key->Sign(blob, {}), {}));
            // A file without a cipher opens with any password or none, so the two errors below
            // can't occur.
            if (cipher.empty()) continue;
            EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path("key")); }), hePasswordNotSpecified);
            EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path("key"), "other"); }), heBrokenKey);
        }
        if (!Has("puttygen")) continue;
        for (std::string version : {"2", "3"}) {
            SCOPED_TRACE(kind + " putty " + version);
            // puttygen takes the new password from a file. The same key is written twice, open and
            // encrypted, and the OpenSSH file stays as the one to compare with.
            Run("echo secret >password; rm -f key* *.ppk; ssh-keygen -q -f key -N '' -t " + kind +
                "; puttygen key -O private --ppk-param version=" + version +
                " -o open.ppk; puttygen key -O private --new-passphrase password --ppk-param version=" + version +
                " -o closed.ppk");
            TKeyRef key = LoadKeyFile(Path("key")), open = LoadKeyFile(Path("open.ppk"));
            EXPECT_TRUE(open->GetIsPrivate() && open->Equals(*key));
            EXPECT_TRUE(LoadKeyFile(Path("closed.ppk"), "secret")->Equals(*key));
            EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path("closed.ppk"), "Secret"); }), heBrokenKey);
            EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path("closed.ppk")); }), hePasswordNotSpecified);
        }
    }
    if (!Has("puttygen")) return;
    // Version 3 derives its key with Argon2, by default in the variant id; these two cover i and
    // d. Only the .ppk files are removed, since "key" is still the one from the last round above
    // and is compared with.
    for (std::string cost : {"kdf=argon2i,memory=300,passes=2,parallelism=3", "kdf=argon2d,memory=1000,passes=3"}) {
        Run("rm -f *.ppk; puttygen key -O private --new-passphrase password --ppk-param " + cost + " -o closed.ppk");
        EXPECT_TRUE(LoadKeyFile(Path("closed.ppk"), "secret")->Equals(*LoadKeyFile(Path("key")))) << cost;
    }
}

// All numbers of a curve in place of its name.
TEST_F(Keys, CurvesMayBeSpeltOut) {
    for (std::string curve : {"P-256", "secp521r1", "secp256k1", "sect283r1"}) {
        SCOPED_TRACE(curve);
        // openssl knows P-256 under the name prime256v1.
        Run("openssl ecparam -genkey -noout -name " + (curve == "P-256" ? "prime256v1" : curve) + " -out named");
        Run("openssl ec -in named -param_enc explicit -out explicit 2>/dev/null;"
            "openssl ec -in named -param_enc explicit -pubout -out public 2>/dev/null");
        TKeyRef key = LoadKeyFile(Path("named"));
        // Equals the key with the named curve, so the numbers must have been traced back to a
        // curve that is known.
        EXPECT_TRUE(LoadKeyFile(Path("explicit"))->Equals(*key));
        EXPECT_TRUE(LoadKeyFile(Path("public"))->Equals(*key));
    }
    Run("openssl ecparam -genkey -noout -name brainpoolP256r1 -param_enc explicit -out other");
    // The numbers are in order, but they belong to a curve that the library doesn't have. That is
    // told apart from a broken key.
    EXPECT_EQ(CodeOf([&] { LoadKeyFile(Path("other")); }), heUnknownEllipticCurveId);
}

TEST_F(Keys, DamagedFilesEndInErrors) {
    // One iteration for the sealed file, because the derivation runs again for each damaged copy.
    Run("openssl genpkey -algorithm RSA -pkeyopt rsa_keygen_bits:1024 -out rsa 2>/dev/null;"
        "openssl pkey -in rsa -outform DER -out rsa.der; openssl pkey -in rsa -pubout -outform DER -out public.der;"
        "openssl genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -outform DER -out ec.der;"
        "openssl pkcs8 -topk8 -in rsa -passout pass:secret -iter 1 -outform DER -out sealed.der;"
        "openssl req -x509 -new -subj /CN=x -key rsa -outform DER -out certificate.der");
    std::vector<std::string> files = {"rsa.der", "public.der", "ec.der", "sealed.der", "certificate.der"};
    if (Has("ssh-keygen")) {
        Run("ssh-keygen -q -t ed25519 -N secret -a 1 -f ssh");
        files.push_back("ssh");
    }
    if (Has("puttygen")) {
        // Version 2 has no Argon2, which would make each trial slow.
        Run("ssh-keygen -q -b 1024 -f small -N ''; puttygen small -O private --ppk-param version=2 -o putty.ppk");
        files.push_back("putty.ppk");
    }
    // Nothing is expected of a key that loads in spite of the damage: a changed byte may sit where
    // it does no harm, as in the signature of a certificate, which reading the key doesn't need.
    for (const std::string& file : files) {
        TBytes contents = Read(file);
        // The derivation of the key takes some time in these.
        Damage(
            contents, [](const TBytes& bytes) { ImportKey(bytes, "secret"); }, file == "ssh" ? 37 : 5);
    }
}

TEST_F(Keys, StorageKeepsTheFirstKeyOfAName) {
    Run("openssl genpkey -algorithm ED25519 -out a; openssl genpkey -algorithm ED25519 -out b");
    TKeyRef a = LoadKeyFile(Path("a")), b = LoadKeyFile(Path("b"));
    // Neither directory exists yet; the listing at the end shows that both get made.
    TKeyStorage storage(Path("deep/keys"));
    // Taken as paths, these names would lead out of the directory, "../../a" straight to the
    // private key made above.
    for (std::string name : {"host", "../../a", "..", ".", "/"}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(storage.Find(name), nullptr);
        // Save returns the key that counts from then on: the given one for a new name, the stored
        // one if the name is taken and the last argument is false. With true the stored key is
        // replaced.
        EXPECT_EQ(storage.Save(name, a, false), a);
        EXPECT_TRUE(storage.Save(name, b, false)->Equals(*a));
        EXPECT_TRUE(storage.Find(name)->Equals(*a));
        // The pair was handed in, but just its public half is kept.
        EXPECT_FALSE(storage.Find(name)->GetIsPrivate());
        storage.Save(name, b, true);
        EXPECT_TRUE(storage.Find(name)->Equals(*b));
    }
    // Five names make five files, and nothing was written beside a, b and deep. The directory and
    // the file are open to their owner alone.
    EXPECT_EQ(Run("ls -A deep/keys | wc -l; stat -c %a deep/keys deep/keys/host.pub; ls"), "5\n700\n600\na\nb\ndeep\n");
    // Nobody is trusted anew because a file is damaged.
    Run("echo x >deep/keys/host.pub");
    EXPECT_EQ(CodeOf([&] { storage.Find("host"); }), heBrokenKey);
    // No directory can be made under /proc, not even by root, so the failure must surface as an
    // error.
    EXPECT_THROW(TKeyStorage("/proc/nowhere").Save("host", a, false), EError);
}

TEST(SshData, RefusesWhatIsNoKey) {
    // Joins the strings as SSH does, each behind its length. This lets a test leave out a field or
    // put nonsense in it.
    auto blob = [](std::initializer_list<std::string_view> strings) {
        TBytes result;
        for (std::string_view text : strings) TSshWriter(result).WriteString(text);
        return result;
    };
    // The exponent is there, the modulus is missing.
    EXPECT_EQ(CodeOf([&] { ImportSSHPublicKeyBlob(blob({"ssh-rsa", "\x03"})); }), heUnexpectedEOP);
    // All fields are there, but a modulus of 0x23 = 35 is no RSA key.
    EXPECT_EQ(CodeOf([&] { ImportSSHPublicKeyBlob(blob({"ssh-rsa", "\x03", "\x23"})); }), heBrokenKey);
    // The top bit of 0x83 makes the exponent a negative number in SSH's encoding. It is refused
    // with the code for data that ends too soon.
    EXPECT_EQ(CodeOf([&] { ImportSSHPublicKeyBlob(blob({"ssh-rsa", "\x83", "\x23"})); }), heUnexpectedEOP);
    EXPECT_EQ(CodeOf([&] {
                  ImportSSHPublicKeyBlob(blob({"ssh-xmss@openssh.com", "x"}));
              }),
              heInvalidPublicKeyAlgorithm);
    EXPECT_EQ(CodeOf([&] { ImportSSHPublicKeyBlob(blob({"ssh-ed25519", "short"})); }), heBrokenKey);
    // The curve is named twice, in the algorithm and in a field of its own, and the two have to
    // agree.
    EXPECT_EQ(CodeOf([&] { ImportSSHPublicKeyBlob(blob({"ecdsa-sha2-nistp256", "nistp384", "x"})); }), heBrokenKey);
    // Here both names agree, but there is no such curve, so the algorithm is at fault and not the
    // key.
    EXPECT_EQ(CodeOf([&] {
                  ImportSSHPublicKeyBlob(blob({"ecdsa-sha2-nistp9", "nistp9", "x"}));
              }),
              heInvalidPublicKeyAlgorithm);
}

}  // namespace lumaris
