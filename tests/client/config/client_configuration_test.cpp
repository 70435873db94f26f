#include <sys/auxv.h>
#include <sys/prctl.h>
#include <sys/stat.h>

#include <cstdlib>
#include <cstring>
#include <random>
#include <thread>
#include <vector>

#include "lib/client/config/client_stanzas.h"
#include "lib/client/config/stanza_settings.h"
#include "platform/common/stanza_file.h"
#include "tests/client/config/configuration_fixture.h"

namespace {

class ClientConfiguration : public ConfigurationFixture {
 protected:
  std::string errorLog() const { return directory_.read("data/errors/error.log"); }
};

TEST_F(ClientConfiguration, WithoutAFileTheDefaultsHold) {
  ASSERT_EQ(0, readClient());
  const kx::ConfigurationBlock& block = work_.Configuration;
  EXPECT_EQ(1U, block.Read);
  EXPECT_EQ(0x10AU, block.Flags);
  EXPECT_EQ(0x32U, block.TlsFlags);
  EXPECT_EQ(100, block.MaxChannels);
  EXPECT_EQ(100, block.MaxActiveChannels);
  EXPECT_EQ(2, block.MaxTries);
  EXPECT_EQ(1, block.MaxTriesIntvl);
  EXPECT_EQ(3, block.MaxInitiators);
  EXPECT_EQ(60, block.AdoptNewMCATimeout);
  EXPECT_EQ(13, block.AdoptNewMCACheck);
  EXPECT_EQ(50, block.PipeLineDelay);
  EXPECT_EQ(3, block.ACConnsPerThread);
  EXPECT_EQ(5, block.ACMsgsPerCallback);
  EXPECT_EQ(2000, block.ACThreadSleepTimeout);
  EXPECT_EQ(30000, block.ACThreadIdleTimeout);
  EXPECT_EQ(-1, block.ACMaxThreads);
  EXPECT_EQ(300, block.QueueManagerBypassInterval);
  EXPECT_EQ(100, block.MaximumSize);
  EXPECT_EQ(20, block.UpdatePercentage);
  EXPECT_EQ(600, block.PurgeTime);
  EXPECT_EQ(1800, block.KXReconnectTimeout);
  EXPECT_EQ(kx::PasswordProtectionSetting::compatible, block.PasswordProtection);
  EXPECT_EQ(kx::PutOneMode::synchronous, block.PutOne);
  EXPECT_EQ(0, block.SSLKeyResetCount);
  EXPECT_EQ(-1, block.ClientRevocationChecks);
  EXPECT_EQ(-1, block.DisableClientZEV);
  EXPECT_EQ(nullptr, block.ServerConnectionParms);
  EXPECT_EQ(nullptr, block.ApiExits);
}

TEST_F(ClientConfiguration, StanzasFillTheBlock) {
  writeFile(
      "CHANNELS:\n"
      "MaxChannels=50\nMaxChannels=60\nMaxActiveChannels=500\nMaxInitiators=7\nMaxTries=1e3\n"
      "PPMaxThreads=10\nPriority=99999999999\n"
      "CCSID=1208\nServerConnectionParms=first\nServerConnectionParms=A/TCP/host\n"
      "AdoptNewMCA = svr, rcvr\nAdoptNewMCACheck=qm name\n"
      "PipeLineLength=5x\nPipeLineDelay=250\nImmediateRetry=no\nConvert=No\nStopEvent=always\n"
      "Put1AsyncPut=syncpoint\nDefRecon=qmgr\nPasswordProtection=always\nCacheCCDT=never\n"
      "ReconDelay=(1000)(2000,500)\nMisspelt=1\n"
      "SSL:\n"
      "CertificateLabel=mine\nOCSPAuthentication=warn\nClientRevocationChecks=Required\n"
      "AllowOutboundSNI=no\nCDPCheckExtensions=yes\nSSLKeyResetCount=500\n"
      "MessageBuffer:\nUpdatePercentage=150\nPurgeTime=0\n"
      "Security:\nDisableClientZEV=yes\n"
      "ClientExitPath:\nExitsDefaultPath64=/exits/64\nExitsDefaultPath=/exits\n");
  setenv("KXSSLRESET", "1000", 1);
  ASSERT_EQ(0, readClient());
  const kx::ConfigurationBlock& block = work_.Configuration;
  EXPECT_EQ(50, block.MaxChannels) << "the first number counts";
  EXPECT_EQ(50, block.MaxActiveChannels);
  EXPECT_EQ(1U, block.MaxActiveChannelsGiven);
  EXPECT_EQ(3, block.MaxInitiators);
  EXPECT_EQ(2, block.MaxTries) << "a malformed number leaves the default";
  EXPECT_EQ(3, block.Priority) << "and so does one that is too large";
  EXPECT_EQ(64, block.PPMaxThreads);
  EXPECT_EQ(1208, block.CCSID);
  EXPECT_STREQ("A/TCP/host", block.ServerConnectionParms) << "the last text counts";
  EXPECT_EQ(6, block.AdoptNewMCA);
  EXPECT_EQ(9, block.AdoptNewMCACheck);
  EXPECT_EQ(250, block.PipeLineDelay);
  EXPECT_EQ(kx::configStopEvent, block.Flags);
  EXPECT_EQ(0U, block.Convert);
  EXPECT_EQ(kx::PutOneMode::asynchronousInUnitOfWork, block.PutOne);
  EXPECT_EQ(0x04000000, block.DefRecon);
  EXPECT_EQ(kx::PasswordProtectionSetting::always, block.PasswordProtection);
  EXPECT_EQ(1U, block.CacheCCDTNever);
  EXPECT_STREQ("(1000)(2000,500)", kx::cprReconnectDelays());
  EXPECT_STREQ("mine", block.CertificateLabel);
  EXPECT_EQ(1, block.OCSPAuthentication);
  EXPECT_EQ(0, block.ClientRevocationChecks);
  EXPECT_EQ(0x16U, block.TlsFlags);
  EXPECT_EQ(500, block.SSLKeyResetCount) << "here the file wins";
  EXPECT_EQ(100, block.UpdatePercentage);
  EXPECT_EQ(0, block.PurgeTime);
  EXPECT_EQ(1, block.DisableClientZEV);
  EXPECT_STREQ("/exits/64", kx::xihProcess.exitDefaultPath);
}

TEST_F(ClientConfiguration, TheEnvironmentWinsAndIsNotLimited) {
  writeFile(
      "CHANNELS:\nChannelDefinitionDirectory=/file\nCCSID=850\nPipeLineLength=5\nSSL:\nSSLKeyRepository=f\n");
  const std::string longPath(500, 'd');
  setenv("KXCHLLIB", longPath.c_str(), 1);
  setenv("KXCHLTAB", "", 1);
  setenv("KXCCSID", "437 ", 1);
  setenv("KXREMPOOL", "7:200000:9", 1);
  setenv("KXREMPOOLMIN", "4", 1);
  setenv("KXPIPELINELENGTH", "1", 1);
  setenv("KX_QMGR_BYPASS_INT", "-5", 1);
  setenv("KXSSLKEYR", "/keys", 1);
  setenv("KXPUT1DEFSYNC", "", 1);
  setenv("ZVT_SSL_USE_IO_EVENTS", "0", 1);
  setenv("ZVT_SSL_OCSP_NO_CHECK_AIA", "", 1);
  setenv("ZVT_SSL_WEAK_CIPHER_ENABLE", "weak", 1);
  ASSERT_EQ(0, readClient());
  const kx::ConfigurationBlock& block = work_.Configuration;
  EXPECT_EQ(longPath, block.ChannelDefinitionDirectory);
  EXPECT_STREQ("", block.ChannelDefinitionFile);
  EXPECT_EQ(437, block.CCSID);
  EXPECT_EQ(7, block.PPOptThreads);
  EXPECT_EQ(200000, block.PPMaxThreads);
  EXPECT_EQ(9, block.PPOptProcesses);
  EXPECT_EQ(4, block.PPMinProcesses);
  EXPECT_NE(0U, block.Flags & kx::configNoPipelining);
  EXPECT_EQ(-5, block.QueueManagerBypassInterval);
  EXPECT_STREQ("/keys", block.SSLKeyRepository);
  EXPECT_EQ(kx::tlsOutboundServerName | kx::tlsWeakCipherList, block.TlsFlags);
  EXPECT_STREQ("weak", block.AllowWeakCipherSpec);
}

TEST_F(ClientConfiguration, TheFirstFileThatCanBeReadCounts) {
  setenv("KXNOSTANZACACHE", "", 1);
  const auto portionRead = [&] {
    kx::Work work;
    work.Flags = kx::workClientThread;
    EXPECT_EQ(0, kx::cprReadClientConfig(&work, "*", &work.Configuration, &work.Error));
    return work.Configuration.MaxChannels;
  };
  directory_.write("home/kxclient.ini", "CHANNELS:\nMaxChannels=4\n");
  EXPECT_EQ(4, portionRead());
  directory_.write("data/kxclient.ini", "CHANNELS:\nMaxChannels=3\n");
  EXPECT_EQ(3, portionRead());
  directory_.write("work/kxclient.ini", "CHANNELS:\nMaxChannels=2\n");
  EXPECT_EQ(2, portionRead());
  writeFile("CHANNELS:\nMaxChannels=1\n");
  const std::string path = directory_.file("client.ini");
  for (const std::string& value : {path, "file:" + path, "file://" + path, "file://localhost" + path}) {
    setenv("KXCLNTCF", value.c_str(), 1);
    EXPECT_EQ(1, portionRead()) << value;
  }
  setenv("KXCLNTCF", ("FILE://" + path).c_str(), 1);
  EXPECT_EQ(2, portionRead());
  directory_.write("work/kxclient.ini", "OTHER:\n");
  EXPECT_EQ(100, portionRead()) << "a file without the stanza ends the search";
}

// Runs again as a program of another user, which anybody may start where he likes.
TEST_F(ClientConfiguration, TheWorkingDirectoryDoesNotCountWithTheRightsOfAnotherUser) {
  constexpr const char* mark = "KX_TEST_RUNS_AGAIN";
  if (getenv(mark) != nullptr) {
    if (getauxval(AT_SECURE) == 0) GTEST_SKIP() << "programs run with their caller's rights here";
    // Else the sanitizer could not look for leaks.
    ASSERT_EQ(0, setreuid(geteuid(), geteuid()));
    prctl(PR_SET_DUMPABLE, 1);
    directory_.write("work/kxclient.ini", "CHANNELS:\nMaxChannels=2\n");
    ASSERT_EQ(0, readClient());
    EXPECT_EQ(100, work_.Configuration.MaxChannels);
    return;
  }
  const std::string program = directory_.file("program");
  std::filesystem::copy_file("/proc/self/exe", program);
  constexpr uid_t otherUser = 65534;
  if (chown(program.c_str(), otherUser, otherUser) != 0) GTEST_SKIP() << "only root can give files away";
  ASSERT_EQ(0, chmod(program.c_str(), 04755));
  setenv(mark, "", 1);
  const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
  EXPECT_EQ(0, std::system((program + " --gtest_filter=*." + test).c_str()));
}

TEST_F(ClientConfiguration, AFileThatCannotBeReadIsReported) {
  mkdir(directory_.file("client.ini").c_str(), 0700);
  directory_.write("home/kxclient.ini", "CHANNELS:\nMaxChannels=4\n");
  ASSERT_EQ(0, readClient());
  EXPECT_EQ(4, work_.Configuration.MaxChannels);
  const std::string log = errorLog();
  EXPECT_NE(std::string::npos, log.find(directory_.file("client.ini"))) << log;
  EXPECT_NE(std::string::npos, log.find(std::strerror(EISDIR)));
}

TEST_F(ClientConfiguration, OnlyAMissingFileThatTheVariableNamesIsReported) {
  ASSERT_EQ(0, readClient());
  const std::string log = errorLog();
  EXPECT_NE(std::string::npos, log.find(directory_.file("client.ini") + " cannot be read: No such")) << log;
  EXPECT_EQ(std::string::npos, log.find("kxclient.ini"));
}

TEST_F(ClientConfiguration, LaterThreadsTakeOverTheFirstRead) {
  writeFile("CHANNELS:\nMaxChannels=7\nServerConnectionParms=A/TCP/host\n");
  ASSERT_EQ(0, readClient());
  writeFile("CHANNELS:\nMaxChannels=8\n");
  kx::Work second;
  second.Flags = kx::workClientThread;
  ASSERT_EQ(0, kx::cprReadClientConfig(&second, "*", &second.Configuration, &second.Error));
  EXPECT_EQ(0, std::memcmp(&work_.Configuration, &second.Configuration, sizeof second.Configuration));
}

TEST_F(ClientConfiguration, ThreadsThatReadAtOnceFindTheSame) {
  writeFile(
      "CHANNELS:\nMaxChannels=7\nReconDelay=(1)\nClientExitPath:\nExitsDefaultPath=/exits\n"
      "TCP:\nPort=5\nLocalAddress=10.0.0.1\n");
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([] {
      kx::Work work;
      work.Flags = kx::workClientThread;
      EXPECT_EQ(0, kx::cprReadClientConfig(&work, "*", &work.Configuration, &work.Error));
      EXPECT_EQ(7, work.Configuration.MaxChannels);
      EXPECT_STREQ("(1)", kx::cprReconnectDelays());
      EXPECT_STREQ("/exits", kx::xihProcess.exitDefaultPath);
      kx::TransportConfig transport;
      transport.TransportType = kx::transportTcp;
      transport.QMgrName[0] = '*';
      EXPECT_EQ(0, kx::cprReadTransportConfig(&work, &transport, &work.Error));
      EXPECT_EQ(5, transport.Tcp.Port);
      EXPECT_STREQ("10.0.0.1", transport.LocalAddress);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(ClientConfiguration, ApiExitsComeInFileOrder) {
  writeFile(
      "ApiExitLocal:\nName=First\nSequence=0x10\nFunction=start\nModule=/exits/one\nData=text\n"
      "ApiExitLocal:\nSequence=010\nName=Second\nFunction=start2\nModule=two\n");
  ASSERT_EQ(0, readClient());
  const kx::ApiExitDefinitions* exits = work_.Configuration.ApiExits;
  ASSERT_NE(nullptr, exits);
  ASSERT_EQ(2U, exits->Count);
  EXPECT_STREQ("First", exits->Entries[0].Name);
  EXPECT_EQ(16, exits->Entries[0].Sequence);
  EXPECT_STREQ("/exits/one", exits->Entries[0].Module);
  EXPECT_STREQ("text", exits->Entries[0].Data);
  EXPECT_EQ(8, exits->Entries[1].Sequence);
  EXPECT_EQ(std::string(32, ' '), exits->Entries[1].Data);
}

TEST_F(ClientConfiguration, AFaultyApiExitEndsTheListAndNotTheRead) {
  setenv("KXNOSTANZACACHE", "", 1);
  const std::string good = "ApiExitLocal:\nName=Good\nSequence=1\nFunction=f\nModule=m\n";
  for (const char* faulty :
       {"Name=A\nSequence=1\nFunction=f\n", "Name=A b?\nSequence=1\nFunction=f\nModule=m\n",
        "Name=A\nSequence=-1\nFunction=f\nModule=m\n", "Name=A\nSequence=12abc\nFunction=f\nModule=m\n",
        "Name=A\nSequence=1\nFunction=f\nModule=m\nOther=1\n", "Name=A\nSequence=1\nFunction=f\nModule\n"}) {
    writeFile(good + "ApiExitLocal:\n" + faulty + good);
    kx::Work work;
    work.Flags = kx::workClientThread;
    ASSERT_EQ(0, kx::cprReadClientConfig(&work, "*", &work.Configuration, &work.Error)) << faulty;
    ASSERT_NE(nullptr, work.Configuration.ApiExits) << faulty;
    EXPECT_EQ(1U, work.Configuration.ApiExits->Count) << faulty;
  }
}

TEST_F(ClientConfiguration, ABadLineHidesNoneBehindIt) {
  setenv("KXNOSTANZACACHE", "", 1);
  for (const std::string line : {"AdoptNewMCA=SVR,RECEIVER", "AdoptNewMCACheck=QM BOGUS", "ClientIdle=5"}) {
    writeFile("CHANNELS:\n" + line + "\nPasswordProtection=ALWAYS\n");
    kx::Work work;
    work.Flags = kx::workClientThread;
    EXPECT_EQ(0, kx::cprReadClientConfig(&work, "*", &work.Configuration, &work.Error));
    EXPECT_EQ(kx::PasswordProtectionSetting::always, work.Configuration.PasswordProtection) << line;
    const std::string log = directory_.read("data/errors/error.log");
    const std::string key = line.substr(0, line.find('='));
    EXPECT_NE(std::string::npos, log.find("Line 2 of configuration file " + directory_.file("client.ini") +
                                          " is not valid (" + key + ", CHANNELS)"))
        << log;
  }
}

TEST_F(ClientConfiguration, AWordThatIsNeitherYesNorNoSwitchesACheckOffAndIsLogged) {
  setenv("KXNOSTANZACACHE", "", 1);
  const std::pair<const char*, std::uint32_t> checks[] = {
      {"CDPCheckExtensions", kx::tlsCheckCrlExtensions},
      {"StrictBasicConstraintsValidation", kx::tlsStrictBasicConstraints},
      {"OCSPCheckExtensions", kx::tlsCheckOcspExtensions}};
  const std::tuple<const char*, bool, bool> values[] = {
      {"true", false, true}, {"1", false, true}, {"Yes", true, false}, {"no", false, false}};
  for (const auto& [key, bit] : checks) {
    for (const auto& [value, isOn, isLogged] : values) {
      const std::string line = std::string(key) + "=" + value;
      writeFile("SSL:\n" + line + "\n");
      const auto before = directory_.read("data/errors/error.log").size();
      kx::Work work;
      work.Flags = kx::workClientThread;
      EXPECT_EQ(0, kx::cprReadClientConfig(&work, "*", &work.Configuration, &work.Error));
      EXPECT_EQ(isOn, (work.Configuration.TlsFlags & bit) != 0) << line;
      const std::string logged = directory_.read("data/errors/error.log").substr(before);
      EXPECT_EQ(isLogged, logged.find(" is not valid (" + std::string(key) + ", SSL)") != std::string::npos)
          << line << ": " << logged;
    }
  }
}

TEST_F(ClientConfiguration, ABadLineOfSecurityIsAnError) {
  writeFile("Security:\nOther=1\nDisableClientZEV=yes\n");
  EXPECT_EQ(kx::badConfigurationLine, readClient());
  EXPECT_EQ(2, work_.Error.Numbers[0]);
  EXPECT_STREQ("Other", work_.Error.Texts[0]);
  EXPECT_STREQ("Security", work_.Error.Texts[1]);
  EXPECT_EQ(directory_.file("client.ini"), work_.Error.Texts[2]);
  EXPECT_EQ(0, work_.Configuration.DisableClientZEV);
}

TEST_F(ClientConfiguration, AQueueManagerHasNoClientSettings) {
  work_.Flags = 0;
  std::memcpy(work_.Identity, "QM1  ", 5);
  EXPECT_EQ(kx::resultCode(0x20009243),
            kx::cprReadClientConfig(&work_, "QM1", &work_.Configuration, &work_.Error));
  EXPECT_STREQ("QM1", work_.Error.Texts[0]);
  EXPECT_EQ(0U, work_.Configuration.Read);

  for (const char* key : {"CCSID", "ServerConnectionParms", "DefRecon", "AdoptNewMCA", "Misspelt"}) {
    kx::Work work;
    kx::cprBrowseContext context{.work = &work, .error = &work.Error, .configuration = &work.Configuration};
    kx::Stanza stanza{"CHANNELS", {{key, "1", 1, 2}, {"MaxChannels", "5", 1, 3}}, 1};
    EXPECT_EQ(kx::stanzaDone, kx::cprChannelsHandler(&context, nullptr, stanza));
    EXPECT_EQ(kx::badConfigurationLine, work.Error.Code) << key;
    EXPECT_EQ(-1, work.Configuration.MaxChannels) << key;
  }
}

TEST_F(ClientConfiguration, SecretsStayOutOfTheTrace) {
  writeFile("SSL:\nSSLCryptoHardware=driver;token;pin1234\nSSLHTTPProxyName=http://user:word@proxy:80\n");
  const std::string trace = traceOf([&] { readClient(); });
  EXPECT_NE(std::string::npos, trace.find("SSLCryptoHardware")) << trace;
  EXPECT_NE(std::string::npos, trace.find("http://***@proxy:80"));
  EXPECT_EQ(std::string::npos, trace.find("pin1234"));
  EXPECT_EQ(std::string::npos, trace.find("word"));
  EXPECT_STREQ("http://user:word@proxy:80", work_.Configuration.SSLHTTPProxyName);
}

TEST_F(ClientConfiguration, GarbageIsReadWithoutHarm) {
  setenv("KXNOSTANZACACHE", "", 1);
  const std::string sound =
      "CHANNELS:\nMaxChannels=50\nAdoptNewMCA = svr, rcvr\nPipeLineDelay=250\nServerConnectionParms=A/TCP/b\n"
      "SSL:\nCertificateLabel=mine\nSSLKeyResetCount=500\nSSLHTTPProxyName=http://u:p@host/\n"
      "ApiExitLocal:\nName=First\nSequence=0x10\nFunction=start\nModule=one\n"
      "MessageBuffer:\nPurgeTime=5\nSecurity:\nDisableClientZEV=yes\n"
      "TCP:\nPort=1\nBlockingReceiveTimeout=x5\nLU62:\nTPName=a\nSPX:\nSocket=1f\nNETBIOS:\nLocalName=a\n";
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    std::string content = sound;
    for (int change = 0; change < 3; ++change) {
      const auto place = random() % content.size();
      switch (random() % 4) {
        case 0: content[place] = static_cast<char>(random()); break;
        case 1: content.erase(place, random() % 20); break;
        case 2: content.insert(place, content.substr(random() % content.size(), random() % 40)); break;
        default: content.insert(place, std::string(random() % 400, "=\n, 0"[random() % 5])); break;
      }
    }
    writeFile(content);
    kx::Work work;
    work.Flags = kx::workClientThread;
    kx::cprReadClientConfig(&work, "*", &work.Configuration, &work.Error);
    ASSERT_EQ(1U, work.Configuration.Read);
    kx::TransportConfig transport;
    transport.QMgrName[0] = '*';
    transport.TransportType = static_cast<kx::TransportKind>(1 + round % 4);
    kx::cprReadTransportConfig(&work, &transport, &work.Error);
  }
}

}  // namespace
