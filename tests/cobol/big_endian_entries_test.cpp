#include "lib/cobol/big_endian_entries.h"

#include <cstring>
#include <thread>
#include <tuple>
#include <vector>

#include "lib/cobol/byte_order.h"
#include "tests/client/verbs/application.h"

namespace kx {
namespace {

constexpr std::int32_t bigEndian = 1;

// A program whose integers are big-endian.
class BigEndianApplication : public VerbTest {
 protected:
  struct Words {
    std::int32_t compCode = -1, reason = -1;
  };
  Answer taken() {
    const Answer result{turned(answer_.compCode), turned(answer_.reason)};
    answer_ = {};
    return result;
  }

  Answer connect() {
    KXCD cd = inCallersOrder<KXCD>(KXCD_DEFAULT);
    cd.ChannelType = turned(KXCHT_CLIENT_CONNECTION);
    cd.TransportType = turned(KXTRANSPORT_TCP);
    std::string_view("APPLICATION").copy(cd.ChannelName, sizeof cd.ChannelName);
    queueManager_.address().copy(cd.ConnectionName, sizeof cd.ConnectionName);
    KXCNO cno = KXCNO_DEFAULT;
    cno.Version = turned(2);
    cno.Options = turned(KXCNO_HANDLE_SHARE_NONE);
    cno.ClientConnPtr = &cd;

    const KXCD cdBefore = cd;
    const KXCNO cnoBefore = cno;
    zsbKXCONNX("", &cno, &hconn_, bigEndian, nullptr, &answer_.compCode, &answer_.reason);
    EXPECT_EQ(std::memcmp(&cd, &cdBefore, sizeof cd), 0) << "fit for a second connect";
    EXPECT_EQ(std::memcmp(&cno, &cnoBefore, sizeof cno), 0);
    return taken();
  }
  Answer disconnect() {
    zsbKXDISC(&hconn_, bigEndian, &answer_.compCode, &answer_.reason);
    return taken();
  }
  Answer open(std::string_view queue, std::int32_t options) {
    KXOD od = queueNamed(queue);
    od.Version = turned(1);
    od.ObjectType = turned(KXOT_QUEUE);
    options = turned(options);
    zsbKXOPEN(&hconn_, &od, &options, &hobj_, bigEndian, &answer_.compCode, &answer_.reason);
    EXPECT_EQ(od.ObjectType, turned(KXOT_QUEUE));
    return taken();
  }
  Answer put(std::string_view data) {
    KXMD md = inCallersOrder<KXMD>(KXMD_DEFAULT);
    md.Priority = turned(7);
    KXPMO pmo = putOptions(turned(KXPMO_NO_SYNCPOINT));
    pmo.Version = turned(1);
    const std::int32_t length = turned(static_cast<std::int32_t>(data.size()));
    zsbKXPUT(&hconn_, &hobj_, &md, &pmo, &length, data.data(), bigEndian, &answer_.compCode, &answer_.reason);
    return taken();
  }
  Answer get(KXMD* md, KXGMO* gmo, std::string* data) {
    const std::int32_t room = turned(static_cast<std::int32_t>(data->size()));
    zsbKXGET(&hconn_, &hobj_, md, gmo, &room, data->data(), &dataLength_, bigEndian, &answer_.compCode,
             &answer_.reason);
    return taken();
  }

  template <typename Structure>
  static Structure inCallersOrder(Structure structure) {
    zsbSwap<Structure>(&structure, {.back = true});
    return structure;
  }

  KXHCONN hconn_ = turned(KXHCONN_NONE);
  KXHOBJ hobj_ = turned(KXHOBJ_NONE);
  std::int32_t dataLength_ = 0;
  Words answer_;
};

TEST_F(BigEndianApplication, PutsAndGetsMessages) {
  // On a thread that has not called anything yet.
  std::thread([&] {
    ASSERT_EQ(connect(), done);
    ASSERT_EQ(open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT), done);
    ASSERT_EQ(put("message"), done);

    KXMD md = inCallersOrder<KXMD>(KXMD_DEFAULT);
    KXGMO gmo = inCallersOrder(getOptions(KXGMO_NO_SYNCPOINT));
    std::string data(20, '\0');
    EXPECT_EQ(get(&md, &gmo, &data), done);
    EXPECT_EQ(dataLength_, turned(7));
    EXPECT_STREQ(data.c_str(), "message");
    EXPECT_EQ(md.Priority, turned(7));
    EXPECT_EQ(md.Version, turned(1));

    const KXGMO gmoBefore = gmo;
    const KXMD mdBefore = md;
    EXPECT_EQ(get(&md, &gmo, &data), failed(KXRC_NO_MSG_AVAILABLE));
    EXPECT_EQ(std::memcmp(&gmo, &gmoBefore, sizeof gmo), 0);
    EXPECT_EQ(std::memcmp(&md, &mdBefore, sizeof md), 0);

    std::int32_t options = KXCO_NONE;
    zsbKXCLOSE(&hconn_, &hobj_, &options, bigEndian, &answer_.compCode, &answer_.reason);
    EXPECT_EQ(taken(), done);
    EXPECT_EQ(disconnect(), done);
    EXPECT_EQ(hconn_, turned(KXHCONN_NONE));
  }).join();
}

TEST_F(BigEndianApplication, ConnectsByNameAndEndsItsUnitsOfWork) {
  setenv("KXSERVER", ("ANY/TCP/" + queueManager_.address()).c_str(), 1);
  std::int32_t *compCode = &answer_.compCode, *reason = &answer_.reason;
  application_.disconnect();
  zsbKXCONN("", &hconn_, bigEndian, nullptr, compCode, reason);
  ASSERT_EQ(taken(), done);
  unsetenv("KXSERVER");

  const auto putOne = [&](const char* queue) {
    KXOD od = inCallersOrder(queueNamed(queue));
    KXMD md = inCallersOrder<KXMD>(KXMD_DEFAULT);
    md.Persistence = turned(KXPER_NOT_PERSISTENT);
    KXPMO pmo = inCallersOrder(putOptions(KXPMO_SYNCPOINT | KXPMO_ASYNC_RESPONSE));
    const std::int32_t length = turned(4);
    zsbKXPUT1(&hconn_, &od, &md, &pmo, &length, "data", bigEndian, compCode, reason);
    return taken();
  };
  EXPECT_EQ(putOne("Q"), done);
  EXPECT_EQ(putOne("Q"), done);
  zsbKXCMIT(&hconn_, bigEndian, compCode, reason);
  EXPECT_EQ(taken(), done);
  EXPECT_EQ(putOne("Q"), done);
  zsbKXBACK(&hconn_, bigEndian, compCode, reason);
  EXPECT_EQ(taken(), done);
  EXPECT_EQ(queueManager_.messages("Q").size(), 2U);

  KXSTS status = inCallersOrder<KXSTS>(KXSTS_DEFAULT);
  const std::int32_t type = turned(KXSTAT_QUEUE_MANAGER);
  zsbKXSTAT(&hconn_, &type, &status, bigEndian, compCode, reason);
  EXPECT_EQ(taken(), done);
  EXPECT_EQ(status.Counter1, turned(3));
  KXCTLO control = inCallersOrder<KXCTLO>(KXCTLO_DEFAULT);
  const std::int32_t operation = turned(KXOP_STOP);
  zsbKXCTL(&hconn_, &operation, &control, bigEndian, compCode, reason);
  EXPECT_EQ(taken(), done);
  EXPECT_EQ(disconnect(), done);
}

// As programs do that put a message to a list at once.
TEST_F(BigEndianApplication, MayHaveOneArrayForTheAnswersOfBothStructures) {
  hconn_ = turned(application_.hconn);
  queueManager_.failNext(standin::Step::putOne,
                         {.result = standin::Result{KXCC_WARNING, KXRC_MULTIPLE_REASONS}});
  KXObjectRecord names[2]{{"Q", ""}, {"NOWHERE", ""}};
  KXResponseRecord responses[2]{{}, {KXCC_FAILED, KXRC_OBJECT_NAME_UNKNOWN}};  // come back as they are
  KXOD od = queueNamed("");
  KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
  od.Version = pmo.Version = 2;
  od.RecsPresent = pmo.RecsPresent = 2;
  od.ObjectRecPtr = names;
  od.ResponseRecPtr = pmo.ResponseRecPtr = responses;
  od = inCallersOrder(od);
  pmo = inCallersOrder(pmo);
  KXMD md = inCallersOrder<KXMD>(KXMD_DEFAULT);
  const std::int32_t length = turned(4);
  zsbKXPUT1(&hconn_, &od, &md, &pmo, &length, "data", bigEndian, &answer_.compCode, &answer_.reason);
  EXPECT_EQ(taken(), warned(KXRC_MULTIPLE_REASONS));
  EXPECT_EQ(responses[1].CompCode, turned(KXCC_FAILED));
  EXPECT_EQ(responses[1].Reason, turned(KXRC_OBJECT_NAME_UNKNOWN));
}

// ---- Arrays of attributes. They are just as long as they must be, so that a sanitizer sees more. ----

class BigEndianAttributes : public BigEndianApplication {
 protected:
  void SetUp() override {
    VerbTest::SetUp();
    queueManager_.defineQueue("A", {.attributes = {{{inhibitPut, 0}, {maxDepth, 5000}}, {}}});
    ASSERT_EQ(application_.open("A", KXOO_INQUIRE | KXOO_SET, &hobj_), done);
    hconn_ = turned(application_.hconn);
    hobj_ = turned(hobj_);
  }

  Answer call(auto* verb, std::int32_t selectorCount, std::int32_t intAttrCount) {
    selectorCount = turned(selectorCount);
    intAttrCount = turned(intAttrCount);
    const std::int32_t noCharacters = 0;
    verb(&hconn_, &hobj_, &selectorCount, selectors_.data(), &intAttrCount, integers_.data(), &noCharacters,
         nullptr, bigEndian, &answer_.compCode, &answer_.reason);
    return taken();
  }
  Answer inquire(std::int32_t selectorCount, std::int32_t intAttrCount) {
    return call(zsbKXINQ, selectorCount, intAttrCount);
  }

  static constexpr std::int32_t inhibitPut = 10, maxDepth = 15;
  std::vector<std::int32_t> selectors_{turned(maxDepth), turned(inhibitPut)};
  std::vector<std::int32_t> integers_{7, 7};
};

TEST_F(BigEndianAttributes, AreReadAndChanged) {
  const std::vector<std::int32_t> selectors = selectors_;
  EXPECT_EQ(inquire(2, 2), done);
  EXPECT_EQ(integers_, (std::vector{turned(5000), turned(0)}));
  integers_ = {turned(6000), turned(1)};
  EXPECT_EQ(call(zsbKXSET, 2, 2), done);
  integers_ = {7, 7};
  EXPECT_EQ(inquire(1, 2), done);
  EXPECT_EQ(integers_, (std::vector{turned(6000), 7})) << "one was asked for";
  EXPECT_EQ(selectors_, selectors);
}

TEST_F(BigEndianAttributes, OfImpossibleNumberAreLeftToTheVerb) {
  const std::vector<std::int32_t> selectors = selectors_, integers = integers_;
  for (const auto& [selectorCount, intAttrCount, reason] : {std::tuple{257, 2, KXRC_SELECTOR_COUNT_TOO_LARGE},
                                                            {-1, 2, KXRC_SELECTOR_COUNT_NEGATIVE},
                                                            {0x7FFFFFFF, 2, KXRC_SELECTOR_COUNT_TOO_LARGE},
                                                            {2, 257, KXRC_INT_ATTR_COUNT_INVALID},
                                                            {2, -1, KXRC_INT_ATTR_COUNT_INVALID}}) {
    EXPECT_EQ(inquire(selectorCount, intAttrCount), failed(reason));
    EXPECT_EQ(call(zsbKXSET, selectorCount, intAttrCount), failed(reason));
  }
  EXPECT_EQ(selectors_, selectors);
  EXPECT_EQ(integers_, integers);
}

// Where a verb has something optional, and where an address is wrong.
TEST_F(BigEndianApplication, NullIsLeftToTheVerb) {
  hconn_ = turned(application_.hconn);
  hobj_ = turned(queue_);
  const std::int32_t zero = 0;
  std::int32_t *compCode = &answer_.compCode, *reason = &answer_.reason;

  zsbKXBEGIN(&hconn_, nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken(), failed(KXRC_NOT_ALLOWED_HERE));
  zsbKXGET(&hconn_, &hobj_, nullptr, nullptr, &zero, nullptr, nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken().compCode, KXCC_FAILED);
  zsbKXPUT(&hconn_, &hobj_, nullptr, nullptr, &zero, nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken().compCode, KXCC_FAILED);
  zsbKXCB(&hconn_, &zero, nullptr, &hobj_, nullptr, nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken().compCode, KXCC_FAILED);
  zsbKXSUB(&hconn_, nullptr, nullptr, nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken().compCode, KXCC_FAILED);
  zsbKXSUBRQ(&hconn_, &hobj_, &zero, nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken().compCode, KXCC_FAILED);
  KXHCONN other = KXHCONN_NONE;
  zsbKXCONNX("", nullptr, &other, bigEndian, nullptr, compCode, reason);
  EXPECT_EQ(taken(), failed(KXRC_CONNECT_OPTIONS_INVALID));
  zsbKXDISC(nullptr, bigEndian, compCode, reason);
  EXPECT_EQ(taken(), failed(KXRC_CONNECTION_HANDLE_INVALID));
}

TEST_F(BigEndianApplication, MayAlsoHaveTheLibrarysOrder) {
  constexpr std::int32_t asItIs = 0;
  KXMD md = KXMD_DEFAULT;
  KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
  const std::int32_t length = 1;
  Answer answer;
  zsbKXPUT(&application_.hconn, &queue_, &md, &pmo, &length, "x", asItIs, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
  EXPECT_EQ(md.Version, 1);
  zsbKXGET(&application_.hconn, &queue_, nullptr, nullptr, &length, nullptr, nullptr, asItIs,
           &answer.compCode, &answer.reason);
  EXPECT_EQ(answer.compCode, KXCC_FAILED);
}

}  // namespace
}  // namespace kx
