#pragma once
#include <string>

std::string aaApplicationName();
