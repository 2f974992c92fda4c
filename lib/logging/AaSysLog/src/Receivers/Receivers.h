// Prints from outside the library.
#pragma once

struct CSyslogService;

bool startLinuxLogListener(); // of Linux programs
void stopLinuxLogListener();
void aaSyslogDumpReceiverStart(CSyslogService* service); // of other nodes; returns at once
void aaSyslogDumpReceiverStop();
