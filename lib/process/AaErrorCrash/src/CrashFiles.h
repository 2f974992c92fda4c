// Publishes the core dumps that were written, and adds them to snapshots as "dumps.tar".
#pragma once
#include "AaErrorParameters.h"
#include "AaFile.h"
#include "AaSysComMsg.h"

constexpr u16 aaErrorCpid = 0x642;
constexpr u16 aaErrorPublisherCpid = 0x65C;
// These addresses can be used even before the node has its id.
constexpr TAaSysComSicad aaErrorAddress = aaSysComAddress(aaErrorCpid, AASYSCOM_NODE_LOCAL);
constexpr TAaSysComSicad aaErrorPublisher = aaSysComAddress(aaErrorPublisherCpid, AASYSCOM_NODE_LOCAL);

static_assert(sizeof(SAaErrorCoreDumpInfo) == 532 && offsetof(SAaErrorCoreDumpInfo, pid) == 260 &&
              offsetof(SAaErrorCoreDumpInfo, path) == 272 && offsetof(SAaErrorCoreDumpInfo, valid) == 528);

// Reads the information from the name of a core file. Returns 0 if the name has the right form.
u32 AaErrorBuildCoreDumpMsg(const SAaFileDirNode* entry, SAaErrorCoreDumpInfo* info);

bool aaErrorIsCrashFile(const char* name);

void AaErrorRegisterWithAaTrbl(SAaErrorParameters* parameters);

u32 AaErrorStartAaErrorMsgRecThread(SAaErrorParameters* parameters);
u32 AaErrorCoreNotifierListenerStart();

void AaErrorPrintConfiguration(SAaErrorParameters* parameters, u32 output); // 1: to the shell, 0: to the log
