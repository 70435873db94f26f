/*
 * Checks how the text that a transaction manager passes to open a queue manager is taken apart. A
 * case runs through rcxaParseXaInfo and, if that succeeds, rebuildXaInfo, and parse folds the
 * outcome into one short string for the tables of cases to compare. A failure is described partly
 * by the error log, which is why parse removes the log before it begins. The last test bypasses
 * parse and feeds random text straight to the library.
 */
#include "lib/xa/xa_info.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "tests/temporary_directory.h"

namespace {

using kx::fieldText;

// Put into info.Relay for the dynamic cases; the others leave that pointer null, and axlib and tpm
// are looked at only when it is set.
std::int32_t someRelay(std::int32_t, XID32*, std::int32_t, void*, void*) {
  return 0;
}

// What the parse finds, or its code with the end of its line in the error log.
std::string parse(const std::string& text, bool dynamic = false) {
  std::filesystem::remove(dataDirectory().file("errors/error.log"));
  const kx::Work work;
  kx::rcxaXaInfo info;
  info.Relay = dynamic ? someRelay : nullptr;
  KXCD cd{};
  bool namesChannel = false;
  const kx::XaText given(text.c_str());
  kx::XaText rebuilt;
  // A code from the rebuilding is reported below in the same way as one from the parsing.
  auto code = rcxaParseXaInfo(&work, given, &info, &namesChannel, &cd);
  if (code == XA_OK) code = rebuildXaInfo(given, info, &rebuilt);
  // The result is the code, the digit after "XA error " and what stands between the last "; " and
  // ". Error 8", as in "-5 9 qmname". The 9 added to start is the length of "XA error "; the blank
  // before the keyword comes from the log itself. With nothing logged the code stands alone.
  if (code != XA_OK) {
    const std::string log = dataDirectory().read("errors/error.log");
    if (log.empty()) return std::to_string(code);
    const auto start = log.find("XA error ") + 9, keyword = log.rfind("; ");
    return std::to_string(code) + " " + log[start] +
           log.substr(keyword + 1, log.find(". Error 8") - keyword - 1);
  }
  // The order is queue manager, user, password, channel and connection, then the transaction model
  // and transport type with nothing between them: "QM1|joe|a=b|||43" has model 4 and transport 3.
  std::string found(fieldText(info.QMgrName));
  for (const auto part :
       {info.UserId.view(), info.Password.view(), fieldText(cd.ChannelName), fieldText(cd.ConnectionName)})
    found.append("|").append(part);
  found.append("|").append(std::to_string(info.TxnModel)).append(std::to_string(cd.TransportType));
  return found.append(namesChannel ? " channel" : "").append(info.AxReg != nullptr ? " loaded" : "");
}

TEST(XaInfo, NamesWhatItHoldsOrWhatIsWrongWithIt) {
  // Digit 9 goes with a keyword that is absent but needed, 8 with a value that is refused.
  // Keywords match in either case and are reported as they were written, and a value runs to the
  // next comma, so a password may hold "=" or even "qmname=". In the case with 244 blanks, 255
  // characters precede "channel=C1", which is then not read; otherwise the lack of conname would
  // give "-5 9 conname".
  const std::pair<std::string, const char*> cases[]{
      {"QMNAME= qm1 ,other=x,, text", "qm1|||||00"},
      {"qmname=QM1,@txnmdl=NOT_supported,uid=joe,pwd=a=b,trptype=NetBios", "QM1|joe|a=b|||43"},
      {"conname=one(1);two(2),channel=C1,qmname=QM1", "QM1|||C1|one(1),two(2)|00 channel"},
      {"qmname=SQUID,channel=C1,conname=host", "SQUID|||C1|host|00 channel"},
      {"pwd=qmname=X channel=,qmname=QM1,tpm=xyz", "QM1||qmname=X channel=|||00"},
      {"qmname=QM1," + std::string(244, ' ') + "channel=C1", "QM1|||||00"},
      {"", "-5 9 qmname"},
      {"qmname=QM1,channel=C1", "-5 9 conname"},
      {"qmname=QM1,conname=host", "-5 9 channel"},
      {"QMname=*QM1", "-5 8 QMname"},
      {"qmname,uid=joe", "-5 8 qmname"},
      {"qmname=" + std::string(49, 'Q'), "-5 8 qmname"},
      {"qmname=QM1,channel=" + std::string(21, 'C'), "-5 8 channel"},
      {"qmname=QM1,uid= ", "-5 8 uid"},
      {"qmname=QM1,trptype=udp", "-5 8 trptype"},
      {"qmname=QM1,@txnmdl=XA", "-5 8 @txnmdl (xa)"},
      {"qmname=QM1,@txnmdl,pwd=x", "-5"},
      {"qmname=QM1,uid=joe,pwd=" + std::string(200, 'p'), "-5 8 pwd"},
  };
  for (const auto& [text, found] : cases) EXPECT_EQ(parse(text), found) << text;
}

TEST(XaInfo, LoadsALibraryOnlyWhereItsKeywordSaysSo) {
  // The first case shows that tpm is not consulted once axlib has loaded, since "tpm=xyz" alone is
  // refused. In the second, axlib is part of the password, so nothing is loaded and the code comes
  // back without a log entry.
  const std::pair<std::string, const char*> cases[]{
      {"axlib=" KX_BUILD_DIRECTORY "/narrow_registration,tpm=xyz", "QM1|||||00 loaded"},
      {"pwd=axlib=" KX_BUILD_DIRECTORY "/narrow_registration", "-3"},
      {"axlib=" KX_BUILD_DIRECTORY "/delegating_exit", "-5 8 axlib"},
      {"axlib=missing", "-5 8 axlib"},
      {"TPM=bant", "-5 8 TPM"},
      {"tpm=xyz", "-5 8 tpm"},
  };
  for (const auto& [text, found] : cases) EXPECT_EQ(parse("qmname=QM1," + text, true), found) << text;
}

TEST(XaInfo, SurvivesGarbageAndMasksWhateverItTakesForAPassword) {
  const char* const pieces[]{
      "qmname=Q", "qmname", "pwd", "PwD=", "uid=", "channel=", "conname=", "@txnmdl", "trptype", "tpm",   "=",
      ",",        ",",      ",",   " ",    ";",    "*",        "\xFF",     "%s%n",    "tcp",     "secret"};
  // The fixed seed gives the same texts in every run, so a failing round can be repeated.
  std::mt19937 random(1);
  dataDirectory();
  const kx::Work work;
  int passwords = 0;
  for (int round = 0; round < 5000; ++round) {
    // Half the rounds start with a valid queue manager name, without which few would parse. The
    // long rounds, every tenth with up to 149 pieces, are all among these.
    std::string text = round % 2 == 0 ? "qmname=QM1," : "";
    for (auto count = random() % (round % 10 == 0 ? 150 : 10); count > 0; --count)
      text += pieces[random() % std::size(pieces)];
    const kx::XaText given(text.c_str());
    kx::rcxaXaInfo info;
    KXCD cd{};
    bool namesChannel = false;
    const auto code = rcxaParseXaInfo(&work, given, &info, &namesChannel, &cd);
    ASSERT_TRUE(code == XA_OK || code == XAER_INVAL) << text;
    if (code != XA_OK || info.Password.view().empty()) continue;
    ++passwords;
    EXPECT_FALSE(fieldText(info.QMgrName).empty()) << text;
    // The masked text must have a run of asterisks at least as long as the password that the
    // parser found.
    EXPECT_NE(masked(given).view().find(std::string(info.Password.view().size(), '*')), std::string::npos)
        << text;
  }
  // Guards against a loop that passes because hardly any round got as far as the checks on the
  // password.
  EXPECT_GT(passwords, 100);
}

}  // namespace
