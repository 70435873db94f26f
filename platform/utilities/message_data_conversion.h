// Conversion of texts, and of messages by their format.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

// The CCSID of the process where an application gives none of its own (0 or -3).
std::int32_t ccsidOrProcess(std::int32_t ccsid);

// Converts a text. The encodings tell the byte order of texts in UTF-16: a whole encoding such as 546, or its
// low four bits. *dataLength: the length written, or the length needed when the target is too small.
// Completion code 2 with 2111 or 2115 for a source or target that cannot be converted, 2190 when the target
// is too small.
void vxtConvertCharsFn(std::int32_t sourceCcsid, std::int32_t sourceEncoding, std::int32_t sourceLength,
                       const void* source, std::int32_t targetCcsid, std::int32_t targetEncoding,
                       std::int32_t targetLength, void* target, std::int32_t* dataLength,
                       std::int32_t* compCode, std::int32_t* reason);

// The same into a text that grows. False when the text cannot be converted.
bool convertWholeText(std::int32_t sourceCcsid, std::int32_t sourceEncoding, std::string_view text,
                      std::int32_t targetCcsid, std::int32_t targetEncoding, std::string* converted);

// Converts a message in place from what its descriptor says to the given encoding and CCSID. *dataLength is
// the length of the message, which the buffer may hold only the start of; afterwards it is the length of the
// converted data in the buffer. The descriptor then tells the new encoding and CCSID.
//
// A message that cannot be converted stays as it is, with completion code 1: 2119 for its format, 2111 or
// 2115 for its character set or the wanted one, 2120 when the buffer is too small. With acceptTruncated the
// data are cut to the buffer instead, with 2079.
void vpiConvertData(std::int32_t encoding, std::int32_t ccsid, bool acceptTruncated, KXMD* descriptor,
                    void* buffer, std::int32_t bufferSize, std::int32_t* dataLength, std::int32_t* compCode,
                    std::int32_t* reason);

}  // namespace kx
