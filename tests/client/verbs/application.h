// An application at work: it calls the verbs as any program does, through kxi.h.
#pragma once

#include <gtest/gtest.h>
#include <kxclient/kxi.h>
#include <stdlib.h>

#include <algorithm>
#include <ostream>
#include <string>
#include <string_view>

#include "tests/queuemanager/queue_manager.h"
#include "tests/temporary_directory.h"

// Both numbers begin at -1, so a verb that sets neither shows up as "-1, -1".
struct Answer {
  std::int32_t compCode = -1;
  std::int32_t reason = -1;
  bool operator==(const Answer&) const = default;
};
// Lets a failed comparison print both numbers.
inline std::ostream& operator<<(std::ostream& out, const Answer& answer) {
  return out << answer.compCode << ", " << answer.reason;
}
constexpr Answer done{KXCC_OK, KXRC_NONE};
constexpr Answer warned(std::int32_t reason) {
  return {KXCC_WARNING, reason};
}
constexpr Answer failed(std::int32_t reason) {
  return {KXCC_FAILED, reason};
}

// The copy stops at the size of the field and adds no terminating zero: a longer name is cut, and
// behind a shorter one the default remains.
inline KXOD queueNamed(std::string_view name) {
  KXOD descriptor = KXOD_DEFAULT;
  name.copy(descriptor.ObjectName, sizeof descriptor.ObjectName);
  return descriptor;
}

inline KXPMO putOptions(std::int32_t options) {
  KXPMO pmo = KXPMO_DEFAULT;
  pmo.Options = options;
  return pmo;
}

// Sets the match options itself, in place of those in the default.
inline KXGMO getOptions(std::int32_t options, std::int32_t waitInterval = 0) {
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Options = options;
  gmo.WaitInterval = waitInterval;
  gmo.MatchOptions = KXMO_NONE;
  return gmo;
}

// Wraps the verbs around one connection. Each wrapper returns its answer and also keeps it in a
// member, so one object serves one thread at a time. There is no destructor that disconnects;
// whoever connects has to call disconnect.
class Application {
 public:
  // Only fills in the channel definition; nothing is connected yet. The address is asked for here,
  // so the queue manager must exist before the application.
  explicit Application(const standin::QueueManager& queueManager) {
    definition.ChannelType = KXCHT_CLIENT_CONNECTION;
    definition.TransportType = KXTRANSPORT_TCP;
    definition.MaxMsgLength = 104857600;
    std::string_view("APPLICATION").copy(definition.ChannelName, sizeof definition.ChannelName);
    queueManager.address().copy(definition.ConnectionName, sizeof definition.ConnectionName);
  }

  // From the next connect on. The texts stay where they are.
  void logOnAs(std::string_view user, std::string_view password) {
    // connect looks at this type to decide whether it passes the security parameters at all.
    security.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
    security.UserIdPtr = user.data();
    security.UserIdLength = static_cast<std::int32_t>(user.size());
    security.PasswordPtr = password.data();
    security.PasswordLength = static_cast<std::int32_t>(password.size());
  }

  // Through its own channel definition.
  Answer connect(std::int32_t options = KXCNO_HANDLE_SHARE_NONE) {
    KXCNO cno = KXCNO_DEFAULT;
    cno.Version = 5;
    cno.Options = options;
    // Points to the member, so changes a test makes to the definition count from the next connect
    // on.
    cno.ClientConnPtr = &definition;
    if (security.AuthenticationType != KXAUTH_NONE) cno.SecurityParmsPtr = &security;
    KXCONNX("", &cno, &hconn, &answer.compCode, &answer.reason);
    return answer;
  }
  Answer disconnect() {
    // The verb gets the address of the handle. VerbTest::TearDown compares the handle with
    // KXHCONN_NONE to tell whether there is still something to disconnect.
    KXDISC(&hconn, &answer.compCode, &answer.reason);
    return answer;
  }

  Answer open(std::string_view queue, std::int32_t options, KXHOBJ* hobj) {
    KXOD descriptor = queueNamed(queue);
    KXOPEN(hconn, &descriptor, options, hobj, &answer.compCode, &answer.reason);
    return answer;
  }
  Answer close(KXHOBJ* hobj) {
    KXCLOSE(hconn, hobj, KXCO_NONE, &answer.compCode, &answer.reason);
    return answer;
  }

  Answer put(KXHOBJ hobj, std::string_view data, std::int32_t options = KXPMO_NO_SYNCPOINT) {
    // A new descriptor for each put, so nothing that an earlier verb wrote into one is sent again.
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(options);
    KXPUT(hconn, hobj, &md, &pmo, static_cast<std::int32_t>(data.size()), data.data(), &answer.compCode,
          &answer.reason);
    return answer;
  }
  Answer put1(std::string_view queue, std::string_view data, std::int32_t options = KXPMO_NO_SYNCPOINT) {
    KXOD od = queueNamed(queue);
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(options);
    KXPUT1(hconn, &od, &md, &pmo, static_cast<std::int32_t>(data.size()), data.data(), &answer.compCode,
           &answer.reason);
    return answer;
  }
  // The data keep their size, as the room for the message, and are cut to what came.
  Answer get(KXHOBJ hobj, std::string* data, std::int32_t options = KXGMO_NO_SYNCPOINT,
             std::int32_t waitInterval = 0) {
    KXMD md = KXMD_DEFAULT;
    KXGMO gmo = getOptions(options, waitInterval);
    // Lets a test see whether the verb reported a length at all.
    length = -1;
    KXGET(hconn, hobj, &md, &gmo, static_cast<std::int32_t>(data->size()), data->data(), &length,
          &answer.compCode, &answer.reason);
    // With room for 10 bytes, a message of 3 cuts the data to 3, and one of 25 leaves all 10. A
    // length still at -1 turns into a huge unsigned number and leaves the size as it was, too.
    data->resize(std::clamp<std::size_t>(length, 0, data->size()));
    return answer;
  }

  Answer commit() {
    KXCMIT(hconn, &answer.compCode, &answer.reason);
    return answer;
  }
  Answer backOut() {
    KXBACK(hconn, &answer.compCode, &answer.reason);
    return answer;
  }

  KXCD definition = KXCD_DEFAULT;
  KXCSP security = KXCSP_DEFAULT;
  KXHCONN hconn = KXHCONN_NONE;
  std::int32_t length = -1;  // of the message that was got last
  Answer answer;             // of the last verb
};

// A queue manager with the queue Q, and a connected application with the queue open. Nothing may be left
// behind, and nothing sent that the protocol does not allow.
class VerbTest : public testing::Test {
 protected:
  // Tests pass options here to change how the queue manager behaves from its start.
  explicit VerbTest(standin::Options options = {}) : queueManager_(std::move(options)) {}

  // Configuration and records are the test's own.
  void SetUp() override {
    // The variables point into the temporary directory and replace values from outside. They are
    // set before the connect, so that it already finds them.
    setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1);
    setenv("HOME", directory_.path().c_str(), 1);
    setenv("KXCLNTCF", directory_.file("client.ini").c_str(), 1);
    queueManager_.defineQueue("Q");
    // The queue exists by now and the connection does not, so an override can still change the
    // definition, the files or the queue manager.
    prepare();
    ASSERT_EQ(application_.connect(), done);
    // A fatal failure here or in the connect keeps the test body from running; TearDown still
    // follows.
    ASSERT_EQ(application_.open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT | KXOO_BROWSE, &queue_), done);
  }
  // Comes before the connect.
  virtual void prepare() {}

  void TearDown() override {
    // A test may have disconnected already.
    if (application_.hconn != KXHCONN_NONE) application_.disconnect();
    // Waits for the counters instead of reading them once, since the queue manager may notice the
    // end of a connection a little later. A handle or socket that stays fails the test.
    EXPECT_TRUE(queueManager_.waitUntil(
        [](const standin::Counters& now) { return now.sockets == 0 && now.handles == 0; }));
    EXPECT_EQ(queueManager_.problems(), "");
  }

  TemporaryDirectory directory_;
  // Stands before the application, whose initialiser uses it, and so also outlives it.
  standin::QueueManager queueManager_;
  Application application_{queueManager_};
  KXHOBJ queue_ = KXHOBJ_NONE;
};
