// Prints from outside the library.
#pragma once
#include "AaBase.h"

constexpr u16 aaSyslogDumpPort = 4000; // UDP, for the lines of other nodes

struct CSyslogService;

bool startLinuxLogListener(); // for prints of Linux programs
void stopLinuxLogListener();
void aaSyslogDumpReceiverStart(CSyslogService* service); // for prints of other nodes; returns at once
void aaSyslogDumpReceiverStop();
