// The service's configuration and log domains as lines, for the log and for the shell.
#pragma once
#include "Node/Config.h"
#include <string>
#include <vector>

std::vector<std::string> aaSyslogDescribeConfiguration(const SAaSysLogConfigParameters& config,
                                                       char ipv6Bullet);
std::vector<std::string> aaSyslogDescribeDomains(const char* heading);
