// printf into a string of any length.
#pragma once
#include "AaBase.h"
#include <cstdarg>
#include <string>

std::string aaFormat(const char* format, ...) AA_PRINTF(1, 2);
std::string aaFormatV(const char* format, va_list arguments) AA_PRINTF(1, 0);
