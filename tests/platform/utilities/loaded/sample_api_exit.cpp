// An API exit as an application's administrator would write it. Its data in the configuration is one digit;
// see the functions for what it does with messages.
#include <kxclient/kxi_exits.h>

#include <algorithm>
#include <cctype>
#include <string>

namespace {

void putBefore(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXPMO**, int32_t* length, void** data,
               int32_t*, int32_t*) {
  auto* text = static_cast<std::string*>(parameters->UserArea);
  text->assign(static_cast<const char*>(*data), *length);
  if (*text == "last") parameters->Response = KXAXR_SUPPRESS_EXIT;
  if (*text == "bad") parameters->Response = KXAXR_FAILED;
  *text += parameters->ExitData[0];
  *data = text->data();
  *length = static_cast<int32_t>(text->size());
}

// Leaves its digit where the application sees it.
void putAfter(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXPMO**, int32_t*, void**, int32_t*,
              int32_t* reason) {
  *reason = 10 * *reason + parameters->ExitData[0] - '0';
}

// Nobody may wait for messages, or get any without options.
void getBefore(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO** options, int32_t*, void**,
               int32_t**, int32_t* compCode, int32_t* reason) {
  if (*options != nullptr && ((*options)->Options & KXGMO_WAIT) == 0) return;
  parameters->Response = KXAXR_SUPPRESS_CALL;
  *compCode = KXCC_FAILED;
  *reason = KXRC_GET_INHIBITED;
}

// Converts to capitals.
void getConversion(KXAXP* parameters, KXAXC*, KXHCONN*, KXHOBJ*, KXMD**, KXGMO**, int32_t*, void** buffer,
                   int32_t** dataLength, int32_t*, int32_t*) {
  auto* text = static_cast<char*>(*buffer);
  std::transform(text, text + **dataLength, text, [](unsigned char c) { return std::toupper(c); });
  parameters->Response = KXAXR_SUPPRESS_CALL;
}

void registerFunction(const KXAXP* parameters, int32_t phase, int32_t verb, void (*function)(),
                      int32_t* compCode, int32_t* reason) {
  if (*compCode == KXCC_OK) KXXEP(parameters->ConfigHandle, phase, verb, function, compCode, reason);
}

}  // namespace

extern "C" void sampleApiExit(KXAXP* parameters, KXAXC*, int32_t* compCode, int32_t* reason) {
  if (parameters->Phase == KXAXPH_END) {
    delete static_cast<std::string*>(parameters->UserArea);
    return;
  }
  if (parameters->ExitData[0] == '0') {
    parameters->Response = KXAXR_FAILED;
    *reason = KXRC_RESOURCE_UNAVAILABLE;
    return;
  }
  const auto entry = [](auto* function) { return reinterpret_cast<KXEntryPoint>(function); };
  registerFunction(parameters, KXAXPH_BEFORE, KXAXV_PUT, entry(putBefore), compCode, reason);
  registerFunction(parameters, KXAXPH_AFTER, KXAXV_PUT, entry(putAfter), compCode, reason);
  registerFunction(parameters, KXAXPH_BEFORE, KXAXV_GET, entry(getBefore), compCode, reason);
  registerFunction(parameters, KXAXPH_BEFORE, KXAXV_GET_DATA_CONVERSION, entry(getConversion), compCode,
                   reason);
  // An exit may work with messages of its own.
  KXHCONN connection = KXHCONN_NONE;
  parameters->ConfigHandle->KXCONN("", &connection, compCode, reason);
  parameters->UserArea = new std::string;
}
