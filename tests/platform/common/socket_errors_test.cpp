/*
 * Maps two system error numbers to kx socket codes: one produced by a real failed call, one
 * without a socket counterpart.
 */
#include "platform/common/socket_errors.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>

namespace {

TEST(SocketErrors, WhatTheSystemReportsForAClosedDescriptorIsNotASocket) {
  const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
  ASSERT_GE(descriptor, 0);
  // The variable keeps the number, so recv fails on a descriptor that is gone.
  close(descriptor);
  char byte = 0;
  ASSERT_EQ(-1, recv(descriptor, &byte, 1, 0));
  EXPECT_EQ(kx::socketNotASocket, kx::socketErrorFromSystem(errno));
}

TEST(SocketErrors, AnUnknownSystemErrorIsAnInvalidArgument) {
  EXPECT_EQ(kx::socketInvalidArgument, kx::socketErrorFromSystem(ENOSPC));
}

}  // namespace
