// Every transfer of the server runs in an EU and on a socket of its own.
#pragma once
#include "AaPro.h"
#include "Table.h"

namespace tftp {

constexpr TAaProEuPriority controlPriority = 12, taskPriority = 27;

void startTask(const std::shared_ptr<Transfer>& transfer);

} // namespace tftp
