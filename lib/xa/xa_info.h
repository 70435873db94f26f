// The string with which a transaction manager opens the client:
// "qmname=QM1,channel=ORDERS,conname=host(1414)".
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "lib/xa/xa_verbs.h"
#include "platform/common/host_services.h"

namespace kx {

struct Work;

// An xa_info or a part of one, cut to what can travel. It may hold a password, and leaves nothing behind.
class XaText {
 public:
  static constexpr std::size_t longest = 255;

  XaText() = default;
  explicit XaText(std::string_view text) { append(text); }
  explicit XaText(const char* text) { append({text, strnlen(text, longest)}); }
  XaText(const XaText&) = default;
  XaText& operator=(const XaText&) = default;
  ~XaText() { explicit_bzero(text_, sizeof text_); }

  void append(std::string_view text) {
    isCut_ = isCut_ || text.size() > longest - length_;
    length_ += text.copy(text_ + length_, longest - length_);
  }
  bool isCut() const { return isCut_; }
  const char* c_str() const { return text_; }
  std::string_view view() const { return {text_, length_}; }

  XaText lowered() const;
  friend void rcxaMaskPassword(XaText* text);

 private:
  char text_[longest + 1]{};
  std::size_t length_ = 0;
  bool isCut_ = false;
};

// Stars for whatever follows "pwd" and its next character, up to the next comma.
void rcxaMaskPassword(XaText* text);
XaText masked(XaText text);

// Bits of rcxaXaInfo::TxnModel.
constexpr std::uint32_t modelImplicitEnd = 1;
constexpr std::uint32_t modelTmf = 2;
constexpr std::uint32_t modelNotSupported = 4;

struct rcxaXaInfo {
  char QMgrName[48]{};
  XaRelay* Relay = nullptr;   // given before the parse; none: static registration
  LibraryHandle AxLibrary{};  // unloaded with the record, unless a connection has taken it
  void* AxReg = nullptr;
  void* AxUnreg = nullptr;
  std::uint32_t TxnModel = 0;
  XaText UserId{};
  XaText Password{};

  rcxaXaInfo() = default;
  rcxaXaInfo(const rcxaXaInfo&) = delete;
  rcxaXaInfo& operator=(const rcxaXaInfo&) = delete;
  ~rcxaXaInfo();
};

// XA_OK, or XAER_INVAL or XAER_RMERR with the reason in the error log. Where the string names a channel, that
// goes into the definition.
std::int32_t rcxaParseXaInfo(const Work* work, const XaText& xaInfo, rcxaXaInfo* parsed, bool* namesChannel,
                             KXCD* definition);

// The string as the queue manager gets it. XAER_INVAL when that is too long.
std::int32_t rebuildXaInfo(const XaText& xaInfo, const rcxaXaInfo& parsed, XaText* rebuilt);

// Without a name, from the installation's default library.
std::int32_t rcxaLoadAxFunctions(const Work* work, const char* library, rcxaXaInfo* parsed);

}  // namespace kx
