/*
 * Turns a word of a channel filter into a number. The table ofAllWithWords is searched first and
 * ofWordAttributes second, each from the top down, and the first row that fits both the word and
 * the attribute gives the value. An attribute without any words of its own gets none.
 */
#include "lib/kxsc/language/channel_filter_words.h"

namespace kx {
namespace {

// The first row that fits counts.
struct FilterWord {
  Word word;
  std::int32_t value;
  // 0 lets the row fit any attribute.
  std::int32_t onlyFor = 0;
};

// A row for one attribute must stand above the general row of the same word: YES is 2 for
// idUseDeadLetterQueue and 1 elsewhere.
constexpr FilterWord ofWordAttributes[] = {
    {kwNORMAL, 1},
    {kwYES, 2, idUseDeadLetterQueue},
    {kwYES, 1},
    {kwQMGR, 2, idDefaultReconnect},
    {kwQMGR, -3},
    {kwPREFERRED, 1},
    {kwDISABLED, 3, idDefaultReconnect},
    {kwSDR, 1},
    {kwSVR, 2},
    {kwRCVR, 3},
    {kwRQSTR, 4},
    {kwCLNTCONN, 6},
    {kwSVRCONN, 7},
    {kwCLUSRCVR, 8},
    {kwCLUSSDR, 9},
    {kwMQTT, 10},
    {kwAMQP, 11, idChannelType},
    {kwNONE, 0, idConnectionAffinity},
    {kwNONE, 0, idHeaderCompression},
    {kwNONE, 0, idMessageCompression},
    {kwNONE, -1, idChannelMonitoring},
    {kwNONE, 1, idPropertyControl},
    {kwLOW, 17},
    {kwMEDIUM, 33},
    {kwHIGH, 65},
    {kwOFF, 0},
    {kwANY, 268435455},
    {kwFAST, 2},
    {kwSYSTEM, 8},
    {kwRLE, 1},
    {kwZLIBFAST, 2},
    {kwZLIBHIGH, 4},
};

// Also of the numbers that have a word for one of their values.
constexpr FilterWord ofAllWithWords[] = {
    {kwLU62, 1},
    {kwTCP, 2},
    {kwNETBIOS, 3},
    {kwSPX, 4},
    {kwUDP, 6},
    {kwAUTO, -1},
    {kwCOMPAT, 0},
    {kwNO, 0, idDataConversion},
    {kwNO, 0, idDefaultReconnect},
    {kwNO, 0, idResetSequence},
    {kwNO, 0, idUseClientId},
    {kwNO, 1, idUseDeadLetterQueue},
    {kwCTX, 2},
    {kwDEF, 1},
    {kwOPTIONAL, 1},
    {kwREQUIRED, 0},
    {kwPROCESS, 1},
    {kwTHREAD, 2},
    {kwALL, 2},
};

std::optional<std::int32_t> valueIn(std::span<const FilterWord> rows, std::int32_t id, Word word) {
  for (const auto& row : rows)
    if (row.word == word && (row.onlyFor == 0 || row.onlyFor == id)) return row.value;
  return std::nullopt;
}

}  // namespace

std::optional<std::int32_t> channelFilterValue(const Attribute& attribute, Word word) {
  if (attribute.values.empty()) return std::nullopt;
  if (const auto value = valueIn(ofAllWithWords, attribute.id, word)) return value;
  // A number that has some words gets no further than the first table: AUTO gives -1, but HIGH
  // gives none instead of 65.
  return attribute.kind == Kind::number ? std::nullopt : valueIn(ofWordAttributes, attribute.id, word);
}

}  // namespace kx
