/* Start and stop of an application of the node, for its main function. The daemon must be up. */
#ifndef QOX_APPLICATION_H
#define QOX_APPLICATION_H

#include "AaConfig.h"
#include "AaStartup.h"

static inline void qoxApplicationStart(void)
{
    AaConfigEarlyStartup();
    QoxEarlyConfiguration();
    QoxEePreConfiguration();
    AaStartupEeStartup();
    QoxEePostConfiguration();
}

/* Runs the functions registered with AaStartupAtEeShutdown and stops the services; then main may return. A
   SIGTERM does the same and ends the process. */
static inline void qoxApplicationStop(void)
{
    AaStartupEeShutdown();
    QoxEeShutdown();
}

#endif
