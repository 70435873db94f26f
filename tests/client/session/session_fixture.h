// A session that a test starts and ends by itself, as a connect would.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/session_end.h"
#include "lib/client/session/session_start.h"
#include "lib/client/session/session_storage.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "tests/client/session/scripted_partner.h"
#include "tests/temporary_directory.h"

using kx::setField;

class SessionTest : public testing::Test {
 protected:
  SessionTest() {
    dataDirectory();
    kx::xcsInitialize(kx::initialiseBlockOnly, 9, 0, nullptr, nullptr);
    kx::cccAllocWork("", &work);
    work->Flags |= kx::workClientThread;
    setField(work->Identity, "STANDIN");
    definition.Cd.ChannelType = KXCHT_CLIENT_CONNECTION;
    definition.Cd.TransportType = KXTRANSPORT_TCP;
    setField(definition.Cd.ChannelName, "TO.STANDIN");
  }
  ~SessionTest() override {
    end();
    kx::cccFreeWork(&work);
  }

  std::int32_t start(std::string_view address) {
    setField(definition.Cd.ConnectionName, address);
    agreed = definition;
    work->Error = {};
    if (work->pSess == nullptr) work->pSess = kx::newSession();
    kx::ChannelDefinition* used = &agreed;
    return kx::rmsStartSession(work, &used);
  }
  std::int32_t end() {
    const kx::RSES* ended = work->pSess;
    if (ended == nullptr || ended->PrimarySession == nullptr) return kx::rmsEndSession("", work);
    kx::rccReleaseSession(work, work->pSess);
    return 0;
  }

  const kx::RSES& session() const { return *work->pSess; }

  // The pending error with its inserts.
  std::string errorText() const {
    const auto& error = work->Error;
    char text[1024];
    std::snprintf(text, sizeof text, "%08X %d %d [%s][%s][%s]", static_cast<unsigned>(error.Code),
                  error.Numbers[0], error.Numbers[1], error.Texts[0], error.Texts[1], error.Texts[2]);
    return text;
  }

  kx::Work* work = nullptr;
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  kx::ChannelDefinition agreed = definition;  // what the last start made of it
};

// The same with a partner that follows a script, which is written for a socket of one conversation.
class ScriptedSession : public SessionTest {
 protected:
  ScriptedSession() { definition.Cd.SharingConversations = 0; }
  ~ScriptedSession() override { end(); }

  std::int32_t startWith(ScriptedPartner::Script script) {
    end();
    partner.reset();
    partner.emplace(std::move(script));
    return start(partner->address());
  }
  // Answers the first proposal in this way and accepts the second one as it is.
  std::int32_t startAfter(std::uint8_t flags, const InitialDataEdit& firstAnswer) {
    return startWith([=, answers = 0](const std::string& segment) mutable {
      if (typeOf(segment) != 1) return std::string();
      return ++answers == 1 ? answerTo(segment, flags, firstAnswer) : answerTo(segment);
    });
  }

  std::optional<ScriptedPartner> partner;
};
