// Messages and selections as the tests, the benchmark and kxselect write them.
#pragma once

#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "base/src/selection/selection.h"
#include "platform/common/thread_context.h"
#include "platform/utilities/property_block.h"

namespace kx {

// Lets tests write messages and selections as plain C++ values. A Value turns a C++ value into a
// property type with its raw bytes, Message packs such values into a property block beside a
// descriptor, and Selector compiles a text and evaluates it against that block. Selector owns the
// compiled handle and frees it.
struct Value {
  std::int32_t type;
  std::string bytes;
  std::int32_t ccsid = KXCCSID_UTF8;

  template <typename Number>
  static Value of(std::int32_t type, Number number) {
    return {type, std::string(reinterpret_cast<const char*>(&number), sizeof number)};
  }

  Value(std::int32_t ofType, std::string ofBytes) : type(ofType), bytes(std::move(ofBytes)) {}
  // Without this overload a string literal would turn into bool, as that conversion ranks before
  // the one to std::string.
  Value(const char* text) : Value(KXTYPE_STRING, text) {}
  Value(const std::string& text) : Value(KXTYPE_STRING, text) {}
  // A boolean property takes four bytes, so the truth value is widened first.
  Value(bool truth) : Value(of(KXTYPE_BOOLEAN, std::int32_t{truth})) {}
  Value(std::int32_t number) : Value(of(KXTYPE_INT32, number)) {}
  Value(std::int64_t number) : Value(of(KXTYPE_INT64, number)) {}
  Value(double number) : Value(of(KXTYPE_FLOAT64, number)) {}
};

class Message {
 public:
  struct Named {
    std::string name;
    Value value;
  };

  Message() = default;
  Message(std::initializer_list<Named> properties) {
    for (const Named& property : properties) set(property.name, property.value);
  }

  // Rebuilds the block: the properties already there are copied into a fresh area, and the new one
  // follows. The old block is read throughout, so it may be replaced only at the end.
  void set(std::string_view name, const Value& value) {
    PropertyArea area;
    const std::string_view entries = propertyEntries(block.data(), length());
    Property kept;
    for (std::size_t position = 0; readProperty(entries, &position, &kept);) setProperty(&area, kept);
    setProperty(&area, {name, value.type, value.bytes, value.ccsid});
    block.assign(area.Data, propertyBlockLength(area));
    // The block holds its own copy by now, and the area would otherwise leak.
    xcsFreeMemFn(0, 0, 0, area.Data);
  }
  std::uint32_t length() const { return static_cast<std::uint32_t>(block.size()); }

  KXMD descriptor = KXMD_DEFAULT;
  std::string block;
};

class Selector {
 public:
  // The text lies at an odd address, and is gone when the constructor returns.
  explicit Selector(std::string_view text, std::int32_t ccsid = KXCCSID_UTF8, bool stringOrdering = false) {
    // The text ends with the last byte of the allocation, so no terminator follows it.
    const auto copy = std::make_unique<char[]>(text.size() + 1);
    text.copy(copy.get() + 1, text.size());
    const KXCHARV given{copy.get() + 1, 0, 0, static_cast<std::int32_t>(text.size()), ccsid};
    handle_.reset(ksiParseSelector(given, stringOrdering, Precedence::standardFirst, &code_));
  }

  ResultCode code() const { return code_; }
  const ksiSelection* handle() const { return handle_.get(); }
  bool matches(const Message& message) const {
    return ksiEvaluateSelector(&message.descriptor, message.block.data(), message.length(), nullptr, 0,
                               handle());
  }

 private:
  ResultCode code_ = rcOk;
  std::unique_ptr<ksiSelection, void (*)(ksiSelection*)> handle_{nullptr, ksiFreeSelector};
};

}  // namespace kx
