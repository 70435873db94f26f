/*
 * Checks that a peer name filter accepts or refuses distinguished names as expected, and that such
 * names are read correctly from DER certificates. The filter tests are tables of strings. The
 * certificate tests issue certificates under a root held in the fixture, read them into the shared
 * names and compare the text. The last test joins both halves: it damages a certificate and, where
 * that can still be read, matches its name against a damaged filter.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/src/peername/certificate_names.h"
#include "base/src/peername/peer_name_matching.h"
#include "tests/comms/tls/authority.h"

namespace {

using namespace std::string_literals;

constexpr auto passes = kx::rcOk, differs = kx::peerNameDiffers, notCheckable = kx::peerNameNotCheckable;

TEST(PeerNameFilter, LetsPassOnlyWhatItNames) {
  // Attributes may stand in any order, but several OU values are compared in sequence: Sales then
  // Dev does not match Dev then Sales. S, ST and SP are one attribute, so a name with both S and
  // SP has it twice and cannot be checked, like one with two CNs. An asterisk works at the front
  // or end of a value, not in the middle. An empty filter value accepts O=anything, a quoted empty
  // one does not.
  const struct {
    std::string filter, name;
    kx::ResultCode result;
  } cases[] = {
      {"CN=Client*,O=Acme", "SERIALNUMBER=00:8F,CN=client 7,OU=Sales,O=ACME,C=GB", passes},
      {" CN= a ; O=b;;,", "O=b,CN=a", passes},
      {"CN=a", "CN=ab", differs},
      {"CN=a,C=GB", "CN=a", differs},
      {"CN=a", "CN=a,O=b,CN=c", notCheckable},
      {"ST=Kent", "S=Kent,SP=Kent", notCheckable},
      {"OU=Sales,OU=Dev", "OU=Sales,OU=Dev,OU=Ops", passes},
      {"OU=Sales,OU=Dev", "OU=Dev,OU=Sales", differs},
      {"OU=*,DC=b,OU=Dev", "OU=Sales,OU=Dev,DC=b", passes},
      {"SP=Kent,UID=jo", "USERID=jo,ST=Kent", passes},
      {"C=GB", "DC=uk,PC=1,C=GB", passes},
      {"CN=*ient*", "CN=Client 7", passes},
      {"CN=*7", "CN=Client 7", passes},
      {"CN=*7", "CN=Client 71", differs},
      {"CN=**", "CN=", differs},
      {"CN=C*t", "CN=Client", differs},
      {R"(CN=Cl\*)", "CN=Cl*", passes},
      {R"(CN=Cl\*)", "CN=Client", differs},
      {"O=", "O=anything", passes},
      {"O=", "CN=anything", differs},
      {R"(O="")", "O=anything", differs},
      {R"(O=Lab\, North)", R"(O="Lab, North",C=GB)", passes},
      {R"(O="Lab, North",C=GB)", R"(O="Lab, North",C=GB)", passes},
      {R"(O="Lab)", "O=Lab", differs},
      // Nothing inside a value is an attribute, and an escaped backslash escapes nothing.
      {"O=Acme", "CN=evil O=Acme", differs},
      {"O=Acme", R"(CN="evil,O=Acme")", differs},
      {"O=Acme", R"(CN="x\",O=Acme,T=\"y")", differs},
      {R"(CN=a\\,O=b)", R"(CN="a\\",O=b)", passes},
      {R"(CN=a\\*)", R"(CN="a\\b")", passes},
      {"CN=*", "CN=" + std::string(1021, 'a'), passes},
      {"CN=*", "CN=" + std::string(1022, 'a'), notCheckable},
  };
  // The longest name that can be checked has 1024 characters: CN= and 1021 letters pass, one
  // letter more does not, although the asterisk would match.
  for (const auto& [filter, name, result] : cases)
    EXPECT_EQ(kx::rsiSslMatchPeerName(nullptr, filter, name), result) << filter << " against " << name;
}

// The offending text is the attribute name as the filter spells it. In ST=k,S=k it is the second
// one, since both mean the same attribute. A long name is cut to 17 characters.
TEST(PeerNameFilter, TellsWhereItIsNotValid) {
  for (const auto& [filter, text] : pki::Pairs{{"cn=x", "cn"},
                                               {"CN=a,CN=b", "CN"},
                                               {"ST=k,S=k", "S"},
                                               {"CN=a,nothing of the kind=1", "nothing of the ki"}}) {
    std::string_view offending;
    EXPECT_EQ(kx::rsiSslMatchPeerName(nullptr, filter, "CN=a,ST=k", &offending), kx::peerFilterNotValid);
    EXPECT_EQ(offending, text);
  }
}

// ---- Certificates ----

class CertificateNames : public testing::Test {
 protected:
  // Without the serial number.
  std::string subjectOf(const pki::Request& request) {
    // The names stay in the fixture, so a caller can look at the issuer afterwards. The serial
    // number leads SSLPEER, and cutting up to the first comma removes it.
    EXPECT_EQ(kx::rriGetCertDNs(pki::issue(request, &root).der(), &names), kx::rcOk);
    return names.SSLPEER.substr(names.SSLPEER.find(',') + 1);
  }

  pki::Certificate root = pki::issue({.subject = {{"C", "GB"}, {"O", "Lab"}, {"CN", "Root"}}}, nullptr);
  const pki::Request rich{
      .subject = {{"dnQualifier", "q"},
                  {"C", "GB"},
                  {"ST", "Kent"},
                  {"L", "Deal"},
                  {"postalCode", "CT14"},
                  {"street", "High St"},
                  {"O", "Lab"},
                  {"DC", "uk"},
                  {"OU", "Ops"},
                  {"OU", "Dev"},
                  {"title", "Dr"},
                  {"SN", "left out"},
                  {"CN", "Client 7"},
                  {"UID", "jo"},
                  {"emailAddress", "e@lab"}},
      .extensions = {{"issuerAltName", "DNS:issuer"},
                     {"subjectAltName", "critical,IP:192.168.1.7,DNS:a.lab,URI:http://x,email:m@lab"}}};
  kx::CertificateNames names;
};

TEST_F(CertificateNames, StandInTheirFixedOrder) {
  EXPECT_EQ(subjectOf(rich),
            "MAIL=m@lab,E=e@lab,UID=jo,CN=Client 7,T=Dr,OU=Dev,OU=Ops,DC=uk,O=Lab,STREET=High "
            "St,L=Deal,ST=Kent,PC=CT14,C=GB,"
            "UNSTRUCTUREDNAME=a.lab,UNSTRUCTUREDADDRESS=192.168.1.7,DNQ=q");
  EXPECT_EQ(names.SSLCERTI, "CN=Root,O=Lab,C=GB");
  // Two units of 600 characters do not fit together into a name of at most 1022. The later one is
  // written first and stays, the earlier one is dropped whole, and the short C behind it still
  // gets in.
  const std::string first(600, 'a'), second(600, 'b');
  EXPECT_EQ(subjectOf({.subject = {{"C", "GB"}, {"OU", first}, {"OU", second}}}), "OU=" + second + ",C=GB");
}

TEST_F(CertificateNames, CannotBeForgedByAValue) {
  EXPECT_EQ(subjectOf({.subject = {{"CN", "good;x"}, {"O", "a\"b\\"}}}), R"(CN="good;x",O="a\"b\\")");
  EXPECT_EQ(subjectOf({.subject = {{"CN", "a\0bc"s}}}), "CN=    ");
  EXPECT_EQ(subjectOf({.extensions = {{"subjectAltName", "otherName:1.2.3.4;INTEGER:0x62616E6B"}}}),
            "CN=server,O=Lab");

  // A surname whose value is a sequence that looks like an attribute, and an identifier that overflows to O.
  const auto nested =
      "\x30\x0B\x06\x03\x55\x04\x0A\x0C\x04"s
      "Acme";
  auto der =
      pki::issue({.subject = {{"CN", "x"}, {"SN", nested.substr(2)}, {"2.5.4.4294967306", "Acme"}}}, &root)
          .der();
  // The surname was encoded as a string of 11 bytes, so its tag stands two bytes before the
  // contents, with a fitting length between. Changing the tag spoils the signature, but the names
  // can still be read.
  der[der.find(nested.substr(2)) - 2] = nested[0];
  ASSERT_EQ(kx::rriGetCertDNs(der, &names), kx::rcOk);
  EXPECT_TRUE(names.SSLPEER.ends_with(",CN=x")) << names.SSLPEER;
}

TEST_F(CertificateNames, HaveTheSerialNumberOfEveryVersion) {
  for (const bool version1 : {false, true}) {
    // The byte 0x8F has its top bit set, so DER puts a zero byte in front to keep the number
    // positive, and the text shows it.
    for (const auto& [number, text] : {std::pair{1, "01"}, {0x8F0123, "00:8F:01:23"}}) {
      const auto certificate = pki::issue({.version1 = version1}, &root);
      ASN1_INTEGER_set(X509_get_serialNumber(certificate.x509.get()), number);
      // Signing again makes OpenSSL encode the changed serial number instead of giving out cached
      // bytes.
      X509_sign(certificate.x509.get(), root.key.get(), EVP_sha256());
      ASSERT_EQ(kx::rriGetCertDNs(certificate.der(), &names), kx::rcOk);
      EXPECT_EQ(names.SSLPEER, "SERIALNUMBER="s + text + ",CN=server,O=Lab");
    }
  }
}

TEST_F(CertificateNames, AreNotReadFromWhatIsNoCertificate) {
  const auto der = root.der();
  std::string deep;
  // Sixty sequences inside one another, two bytes each. The largest length written is 118, below
  // 128, so one length byte is enough.
  for (int i = 0; i < 60; ++i) deep = "\x30"s + static_cast<char>(deep.size()) + deep;
  for (const auto& bytes : {der.substr(0, der.size() - 1), deep, "\x30\x80\x00\x00"s, "\x30"s,
                            "\x30\x82\x00"s, "\x30\x03\x02\x01\x01"s}) {
    names.SSLPEER = "untouched";
    EXPECT_EQ(kx::rriGetCertDNs(bytes, &names), kx::certificateNotReadable);
    EXPECT_EQ(names.SSLPEER, "untouched");
  }
}

TEST_F(CertificateNames, SurviveMutationsAsDoFilters) {
  std::mt19937 random(7);
  const auto der = pki::issue(rich, &root).der();
  const std::string filter = R"(CN="Client*",OU=D\ev;OU=*ps,O=Lab)";
  constexpr std::string_view special = "\"\\,;=* ";
  int read = 0, passed = 0;
  for (int i = 0; i < 5000; ++i) {
    auto bytes = der, text = filter;
    bytes[random() % bytes.size()] = static_cast<char>(random());
    if (kx::rriGetCertDNs(bytes, &names) != kx::rcOk) continue;
    ++read;
    ASSERT_LE(names.SSLPEER.size(), 1022U);
    for (auto changes = random() % 3; changes > 0; --changes)
      text[random() % text.size()] = special[random() % special.size()];
    const std::vector<char> exact(
        text.begin(), text.end() - static_cast<int>(random() % 3));  // so that a read behind it shows
    passed += kx::rsiSslMatchPeerName(nullptr, {exact.data(), exact.size()}, names.SSLPEER) == passes;
  }
  // Some certificates must be readable and some not, and the same goes for the matches, or the
  // mutations would have exercised one outcome alone.
  EXPECT_TRUE(read > 0 && read < 5000 && passed > 0 && passed < read) << read << " " << passed;
}

}  // namespace
