// The commands that the client runs itself. Each is one step on the channel table, which is locked meanwhile.
//
// False: the command has failed, the table is as it was, and error responses have said why. A success is
// answered only by the two that inquire.
#pragma once

#include <string_view>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

bool pcfCreateChannel(CommandServerContext* context, std::string_view message);
bool pcfChangeChannel(CommandServerContext* context, std::string_view message);
bool pcfDeleteChannel(CommandServerContext* context, std::string_view message);
bool pcfInquireChannel(CommandServerContext* context, std::string_view message);

bool pcfCreateAuthInfo(CommandServerContext* context, std::string_view message);
bool pcfChangeAuthInfo(CommandServerContext* context, std::string_view message);
bool pcfDeleteAuthInfo(CommandServerContext* context, std::string_view message);
bool pcfInquireAuthInfo(CommandServerContext* context, std::string_view message);

}  // namespace kx
