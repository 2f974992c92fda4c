// Each transfer of the server has its own EU and socket.
#pragma once
#include "AaPro.h"
#include "Table.h"

namespace tftp {

constexpr TAaProEuPriority controlPriority = 12, taskPriority = 27;

void startTask(const std::shared_ptr<Transfer>& transfer);

} // namespace tftp
