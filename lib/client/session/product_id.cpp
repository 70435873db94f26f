/*
 * Keeps the product ID of the process; one mutex guards both reading and replacing it, so a reader
 * cannot get a mixture of an old and a new one.
 */
#include "lib/client/session/product_id.h"

#include <cstring>
#include <mutex>

namespace kx {
namespace {

constinit std::mutex productIdMutex;
char currentProductId[] = "KXCC09000002";  // version 9.0.0.2

}  // namespace

void rmsGetProductId(char productId[12]) {
  const std::lock_guard lock(productIdMutex);
  std::memcpy(productId, currentProductId, 12);
}

void replaceProductId(const char productId[12]) {
  const std::lock_guard lock(productIdMutex);
  std::memcpy(currentProductId, productId, 12);
}

}  // namespace kx
