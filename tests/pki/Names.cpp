// DER's small values and distinguished names.
#include "pki/Name.h"

#include "Support.h"
#include "base/Text.h"
#include "crypto/Der.h"

namespace lumaris {

TEST(Der, ReadsAndWritesObjectIdentifiers) {
    // 18446744073709551615 is the largest number of 64 bits, which a part may still reach.
    for (const char* text : {"1.2.840.113549.1.1.1", "2.5.4.3", "0.0", "2.999.18446744073709551615", "1.3.101.112"}) {
        TBytes der = DerEncodeOid(text);
        EXPECT_EQ(TDerReader(der).Oid(), text);
    }
    // The first two parts share one number: 2*40 + 999 = 1079 = 8*128 + 55, written as 88 37. Then
    // comes 03.
    EXPECT_EQ(BytesToHex(DerEncodeOid("2.999.3")), "0603883703");  // the example of X.690
    // In turn: no contents, a last byte that announces another, a number padded with a leading 80,
    // one of more than 64 bits, and a wrong tag.
    for (const char* bad : {"0600", "060180", "06028001", "060c2a82ffffffffffffffffff7f", "0503550403"})
        EXPECT_EQ(CodeOf([&] { TDerReader(HexToBytes(bad)).Oid(); }), heWrongDataFormat) << bad;
    // The first part goes up to 2, and below 0 and 1 the second one up to 39. A single part isn't
    // enough, and the last case exceeds 64 bits.
    for (const char* bad : {"", "1", "3.1", "1.40", "1..2", "1.2.x", "1.2.99999999999999999999"})
        EXPECT_EQ(CodeOf([&] { DerEncodeOid(bad); }), heInvalidInputArgs) << bad;
}

TEST(Der, ReadsTimes) {
    struct {
        uint8_t Tag;
        const char* Text;
        int64_t Seconds;  // -1: none
    } const cases[] = {
        {derUtcTime, "700101000000Z", 0},
        {derUtcTime, "491231235959Z", 2524607999},
        {derUtcTime, "500101000000Z", -631152000},
        {derUtcTime, "7001010001Z", 60},
        {derGeneralizedTime, "20000229120000Z", 951825600},
        {derGeneralizedTime, "99991231235959Z", 253402300799},
        {derUtcTime, "010229000000Z", -1},
        {derUtcTime, "700101240000Z", -1},
        {derUtcTime, "700101000000+0100", -1},
        {derGeneralizedTime, "700101000000Z", -1},
        {derUtcTime, "", -1},
        {derOctetString, "700101000000Z", -1},
    };
    // Two digits of a year mean 2049 for 49 and 1950 for 50. Seconds may be missing, so
    // 7001010001Z is one minute past the start. 2001 had no 29 February.
    for (auto& row : cases) {
        TBytes der = DerEncode(row.Tag, {AsBytes(row.Text)});
        int64_t seconds = 0;
        THxErrorCode code = CodeOf([&] { seconds = TDerReader(der).Time(); });
        EXPECT_EQ(code, row.Seconds == -1 ? heWrongDataFormat : heSuccess) << row.Text;
        // A reader that throws assigns nothing, so the zero from above must still be there.
        EXPECT_EQ(seconds, row.Seconds == -1 ? 0 : row.Seconds) << row.Text;
    }
}

TEST(Der, TakesLooseLengthsOnlyWhereAskedTo) {
    // A sequence without a length, in it a string in two pieces, and an integer with a long length.
    TBytes ber = HexToBytes("30802480040161040262630000028200010500000500");
    // Inside the sequence, 24 80 opens the string, whose pieces 61 and 62 63 make "abc", and 00 00
    // closes it. The integer 5 spends two bytes, 00 01, on its length.
    TDerReader reader(ber, TDerReader::Ber), inside = reader.Enter(derSequence);
    EXPECT_EQ(AsText(inside.OctetString()), "abc");
    EXPECT_EQ(inside.SmallInteger(9), 5);
    inside.End();
    // End has consumed the closing 00 00 of the sequence, so the outer reader stands at the NULL
    // behind it.
    EXPECT_EQ(reader.PeekTag(), derNull);
    EXPECT_EQ(CodeOf([&] { TDerReader(ber).Take(); }), heWrongDataFormat);
    // A length of 1 fits into one byte, so DER forbids the longer 81 01.
    EXPECT_EQ(CodeOf([] { TDerReader(HexToBytes("02810105")).Take(); }), heWrongDataFormat);
    // A tower of open sequences ends in an error, not in a crash.
    TBytes tower;
    for (int i = 0; i < 100000; ++i) tower.insert(tower.end(), {0x30, 0x80});
    EXPECT_EQ(CodeOf([&] { TDerReader(tower, TDerReader::Ber).Take(); }), heWrongDataFormat);
}

using Names = TWorkshop;

TEST_F(Names, AreReadFromCertificates) {
    Run("openssl req -x509 -newkey ed25519 -nodes -keyout key -outform DER -out c -utf8 "
        "-subj '/C=DE/ST=Bayern/O=Firm, Sons; and more/OU=x+CN=J\xC3\xBCrgen' -multivalue-rdn");
    // The subject stands behind version, number, algorithm, issuer and dates.
    TBytes der = Read("c");
    // The first Enter opens the certificate, the second the part of it that is signed.
    TDerReader body = TDerReader(der).Enter(derSequence).Enter(derSequence);
    for (int i = 0; i < 5; ++i) body.Take();
    auto name = THxDistinguishedName::Decode(body.Take().Whole);
    EXPECT_EQ(name.GetValueByOid(CommonNameOid), "J\xC3\xBCrgen");
    EXPECT_EQ(CodeOf([&] { name.GetValueByOid("1.2.3"); }), heDistinguishedNameNotFound);
    // This text leaves commas and semicolons in values as they are, so it is meant for display.
    // The check stops before the part with two values.
    EXPECT_TRUE(name.GetAsString().starts_with("C=DE; S=Bayern; O=Firm, Sons; and more; ")) << name.GetAsString();
    // openssl writes it as RFC 4514 wants.
    std::string text = Run("openssl x509 -inform DER -in c -noout -subject -nameopt RFC2253");
    // The text lists the parts from last to first, and Parse has to turn them round to equal the
    // encoded name.
    auto parsed = THxDistinguishedName::Parse(text.substr(text.find('=') + 1));
    EXPECT_TRUE(parsed.Equals(name)) << parsed.GetAsString();
    EXPECT_TRUE(THxDistinguishedName::Decode(parsed.Encoded()).Equals(name));
}

TEST(NameText, ComparesWithExpectedNames) {
    // Neither comparison includes the other. Equal needs the order of the parts but overlooks case
    // and extra blanks in values; InAnyOrder drops the order and takes values literally, so CN=db
    // and CN=DB differ there.
    struct {
        const char *A, *B;
        bool Equal, InAnyOrder;
    } const cases[] = {
        {"CN=db, O=Firm, ST=x", "cn=db;o=Firm;S=x", true, true},
        {"CN=db,O=Firm", "O=Firm,CN=db", false, true},
        {"CN=db", "CN=DB", true, false},
        {"CN=two  words", "CN= Two words ", true, false},
        {"CN=a+OU=b", "OU=b+CN=a", true, true},
        {"CN=a+OU=b", "CN=a,OU=b", false, false},
        {"CN=a,CN=a", "CN=a", false, false},
        {"O=a\\, b", "O=\"a, b\"", true, true},
        {"O=a\\2C b", "2.5.4.10=#0C04612C2062", true, true},
        {"E=a@b", "EMAILADDRESS=a@b", true, true},
        {"CN=a\\ ", "CN=a", true, false},
    };
    for (auto& row : cases) {
        auto a = THxDistinguishedName::Parse(row.A), b = THxDistinguishedName::Parse(row.B);
        EXPECT_EQ(a.Equals(b), row.Equal) << row.A << " | " << row.B;
        EXPECT_EQ(a.EqualsInAnyOrder(b), row.InAnyOrder) << row.A << " | " << row.B;
    }
    // Among them "#0C05", which announces five bytes and has none, and "#0", which is half a byte.
    for (const char* bad :
         {"db", "CN=a,", "XY=a", "=a", "CN=\"a", "CN=\"a\"b", "CN=a\\", "CN=#0C05", "CN=#0", "CN=a,,O=b"})
        EXPECT_EQ(CodeOf([&] { THxDistinguishedName::Parse(bad); }), heInvalidInputArg) << bad;
}

}  // namespace lumaris
