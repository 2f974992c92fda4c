#pragma once
#include "Shell.h"

constexpr u16 shellAllNodes = 0xFFFF;
