// The system's zone database, and the programs that write and read it. Failures are printed.
#pragma once
#include "AaSysTime.h"
#include <optional>
#include <string>
#include <string_view>

namespace zone {

constexpr char fixedZone[] = "QOXZone";

// Whether it can be nothing but a file below the folder of the zones.
bool isLegalName(std::string_view name);
bool compileFixedZone(i32 offsetMinutes);
bool makeLocal(const char* name); // points /etc/localtime at it
// Minutes that the standard time of /etc/localtime is ahead of UTC, whatever TZ says.
std::optional<i32> standardOffset();

// The changes of this year and the next, as lines of zdump.
std::optional<std::string> listChanges(const char* name, const char* function);
// The last second before the next one, in UTC.
std::optional<SAaTime> nextChange(const std::string& changes);

} // namespace zone
