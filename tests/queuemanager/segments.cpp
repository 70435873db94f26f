#include "tests/queuemanager/segments.h"

#include <algorithm>

namespace standin {

std::span<const std::uint8_t> FlowReader::bytes(std::size_t length) {
  if (length > flow_.bytes.size() - at_) {
    throw ProtocolError("the request ends " + std::to_string(length - (flow_.bytes.size() - at_)) +
                        " bytes early at offset " + std::to_string(at_));
  }
  auto taken = flow_.bytes.subspan(at_, length);
  at_ += length;
  return taken;
}

// Fill is counted from the start of the segment, and a segment that is full ends without it. An empty text
// has none.
std::string FlowReader::text(const StringDescriptor& text, std::size_t structure) {
  expect(text.pointer == 0, "a string descriptor holds an address");
  expect(text.length >= 0, "a text has a negative length");
  if (text.length == 0) return {};
  expect(!flow_.cuts.empty() || structure + static_cast<std::size_t>(text.offset) == at_,
         "a text does not lie at the offset that its descriptor gives");
  auto taken = bytes(static_cast<std::size_t>(text.length));
  std::string value(taken.begin(), taken.end());
  auto next = std::upper_bound(flow_.cuts.begin(), flow_.cuts.end(), at_);
  std::size_t segmentEnd = next == flow_.cuts.end() ? flow_.bytes.size() : *next;
  fill(std::min(fillAfter(at_ - segmentStart()), segmentEnd - at_));
  return value;
}

void FlowReader::fill(std::size_t length) {
  for (std::uint8_t byte : bytes(length)) expect(byte == 0, "the fill after a text or a request is not zero");
}

std::size_t FlowReader::segmentStart() const {
  auto next = std::upper_bound(flow_.cuts.begin(), flow_.cuts.end(), at_);
  return next == flow_.cuts.begin() ? 0 : *std::prev(next);
}

void FlowReader::expectUncut(std::size_t length) const {
  auto next = std::upper_bound(flow_.cuts.begin(), flow_.cuts.end(), at_);
  if (next != flow_.cuts.end() && *next < at_ + length) {
    throw ProtocolError("a structure at offset " + std::to_string(at_) + " is cut");
  }
}

std::int32_t FlowReader::versionAhead() const {
  FlowReader ahead(flow_, at_);
  ahead.number();
  return ahead.number();
}

void FlowReader::expectEnd() {
  if (flow_.isFilled) fill(fillAfter(at_ - segmentStart()));
  if (at_ != flow_.bytes.size()) {
    throw ProtocolError(std::to_string(flow_.bytes.size() - at_) +
                        " bytes too many at the end of the request");
  }
}

ReplyWriter::ReplyWriter(std::uint8_t type, std::uint16_t ccsid, std::size_t segmentSize)
    : segmentSize_(segmentSize) {
  header_.type = type;
  header_.ccsid = ccsid;
  out_.reserve(1024);
  nextSegment();
}

void ReplyWriter::nextSegment() {
  starts_.push_back(out_.size());
  auto header = reinterpret_cast<const std::uint8_t*>(&header_);
  out_.insert(out_.end(), header, header + sizeof header_);
}

void ReplyWriter::bytes(const void* data, std::size_t length) {
  std::size_t segments = length / (segmentSize_ - sizeof(SegmentHeader)) + 1;
  if (segments > 1) out_.reserve(out_.size() + length + (segments + 1) * sizeof(SegmentHeader));
  auto from = static_cast<const std::uint8_t*>(data);
  while (length > 0) {
    if (room() == 0) nextSegment();
    std::size_t taken = std::min(length, room());
    out_.insert(out_.end(), from, from + taken);
    from += taken;
    length -= taken;
  }
}

void ReplyWriter::text(std::string_view value) {
  if (value.empty()) return;
  bytes(value.data(), value.size());
  out_.resize(out_.size() + std::min(fillAfter(out_.size() - starts_.back()), room()));
}

ReplyWriter::Place ReplyWriter::uncut(const void* data, std::size_t length) {
  if (room() < length) nextSegment();
  Place place{out_.size(), offset()};
  bytes(data, length);
  return place;
}

void ReplyWriter::returnText(Place structure, std::size_t descriptorOffset, std::int32_t room,
                             std::string_view value, const Fault& fault) {
  std::string_view sent = value.substr(0, static_cast<std::size_t>(std::max(room, 0)));
  auto textOffset = static_cast<std::int32_t>(sent.empty() ? 0 : offset() - structure.offset);
  std::size_t descriptor = structure.at + descriptorOffset;
  change(descriptor + offsetof(StringDescriptor, offset),
         numberOr(fault, Field::resolvedTextOffset, textOffset));
  change(descriptor + offsetof(StringDescriptor, length),
         numberOr(fault, Field::resolvedTextLength, static_cast<std::int32_t>(value.size())));
  text(sent);
}

std::size_t ReplyWriter::offset() const {
  return out_.size() - (starts_.size() - 1) * sizeof(SegmentHeader);
}

void ReplyWriter::change(std::size_t at, std::int32_t value) {
  std::memcpy(out_.data() + at, &value, sizeof value);
}

Bytes ReplyWriter::finish() {
  for (std::size_t i = 0; i < starts_.size(); ++i) {
    std::size_t end = i + 1 < starts_.size() ? starts_[i + 1] : out_.size();
    SegmentHeader header = header_;
    header.length = bigEndian(static_cast<std::uint32_t>(end - starts_[i]));
    if (i == 0) header.flags |= FlagFirst;
    if (i + 1 == starts_.size()) header.flags |= FlagLast;
    std::memcpy(out_.data() + starts_[i], &header, sizeof header);
  }
  return std::move(out_);
}

Bytes singleSegment(std::uint8_t type, std::uint8_t flags, std::uint16_t ccsid, const void* data,
                    std::size_t length) {
  SegmentHeader header;
  header.length = bigEndian(static_cast<std::uint32_t>(sizeof header + length));
  header.type = type;
  header.flags = flags;
  header.ccsid = ccsid;
  Bytes segment(sizeof header + length);
  std::memcpy(segment.data(), &header, sizeof header);
  if (length > 0) std::memcpy(segment.data() + sizeof header, data, length);
  return segment;
}

}  // namespace standin
