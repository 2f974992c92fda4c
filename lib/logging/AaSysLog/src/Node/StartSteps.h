#pragma once
#include "Config.h"

void aaSyslogInitEarlyLogging();
// At CE start: the folder in which every process started later keeps its early log.
void aaSyslogCollectEarlyLogs();
