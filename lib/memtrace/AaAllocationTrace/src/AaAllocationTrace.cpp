/*
 * Maps the public C calls and the snapshot callbacks to the control functions, which own the
 * tracer and its locks. For a snapshot, the callbacks stop tracing, write the raw report and
 * remove it, and translate each result into a code of the troubleshooting registry. None of them
 * starts tracing again; that takes another call with the enable status.
 */
#include "AaFile.h"
#include "AaTrbl.h"
#include "Config.h"
#include "Control.h"

using namespace aaallocationtrace;

// Hands the result through, so that an exit can log and return in one statement. Every result
// except Ok is logged as FAILED, even AlreadyRunning.
static EAaAllocationTraceRet leave(const char* function, EAaAllocationTraceRet result)
{
    print.dbg("%s() [EXIT]: %s", function, result == EAaAllocationTraceRet_Ok ? "SUCCESS" : "FAILED");
    return result;
}

EAaAllocationTraceRet AaAllocationTraceSetStatus(u32 status)
{
    print.dbg("%s() [ENTRY]: status = %u", __func__, status);
    switch (status) {
    case EAaAllocationTraceStatus_Enable:
        return leave(__func__, enableTracing());
    case EAaAllocationTraceStatus_Stop:
        return leave(__func__, stopTracing());
    case EAaAllocationTraceStatus_Disable:
        return leave(__func__, disableTracing());
    }
    print.err("%s(): requested wrong status %u, expected value %u-%u!", __func__, status,
              EAaAllocationTraceStatus_Enable, EAaAllocationTraceStatus_Disable);
    // A status above 2 changes nothing in the tracer.
    return leave(__func__, EAaAllocationTraceRet_Error);
}

EAaAllocationTraceRet AaAllocationTraceDumpReport(void)
{
    print.dbg("%s() [ENTRY]", __func__);
    return leave(__func__, dump(false));
}

EAaAllocationTraceRet AaAllocationTraceDumpDecodedReport(void)
{
    print.dbg("%s() [ENTRY]", __func__);
    return leave(__func__, dump(true));
}

int AllocationTracePrepareReport(const char*, const void*)
{
    // This succeeds only while tracing is enabled. If it was stopped before, the snapshot depends
    // on a report that already exists.
    const u32 result = stopTracing();
    // An operator may have paused tracing and requested a report.
    if (result != EAaAllocationTraceRet_Ok && !AaFileExists(reportPath().c_str())) {
        print.err("%s() Cannot stop service, ret = %u", __func__, result);
        return AATRBL_CB_NOT_READY;
    }
    print.dbg("%s(): Preparation was successful. ", __func__);
    return AATRBL_CB_OK;
}

int AllocationTraceStoreReport(const char*, const void*)
{
    // Also takes a report that an operator requested, because nothing else would remove it.
    const u32 result = dump(false);
    if (result != EAaAllocationTraceRet_Ok && result != EAaAllocationTraceRet_AlreadyDumped) {
        print.err("%s() Cannot dump, ret = %u", __func__, result);
        return AATRBL_CB_FAILED;
    }
    print.dbg("%s(): Storing was successful. ", __func__);
    return AATRBL_CB_OK;
}

int AllocationTraceDeleteReport(const char*, const void*)
{
    // Needs a tracer, so it fails once tracing has been disabled, and the report stays on disk.
    const u32 result = removeReport();
    if (result == EAaAllocationTraceRet_Ok)
        return AATRBL_CB_OK;
    print.err("%s() Failed to remove report with retVal = %u", __func__, result);
    return AATRBL_CB_FAILED;
}
