#include "Status.h"
#include <cerrno>

static constinit thread_local i32 lastError = 0;

i32 AaPEXOGetLastError()
{
    return lastError;
}

EAaPEXORet AaPEXOConvertStatus(i32 status)
{
    lastError = status;
    switch (status) {
    case 0:
        return EAaPEXORet_Ok;
    case PEXO_ENOUSER:
        return EAaPEXORet_UserUnknown;
    case PEXO_EREFUSED:
        return EAaPEXORet_PasswordRefused;
    case -EOPNOTSUPP:
        return EAaPEXORet_NotSupported;
    case -EAGAIN:
        return EAaPEXORet_TryAgain;
    case -ETIMEDOUT:
        return EAaPEXORet_TimedOut;
    case -EINVAL:
        return EAaPEXORet_InvalidValue;
    case -EIO:
        return EAaPEXORet_IoError;
    case -ENODATA:
        return EAaPEXORet_NoData;
    case -EBADMSG:
        return EAaPEXORet_BadMessage;
    case -EEXIST:
        return EAaPEXORet_Exists;
    case -ENODEV:
        return EAaPEXORet_NoDevice;
    case -ENOENT:
        return EAaPEXORet_NotFound;
    case -ENOMEM:
        return EAaPEXORet_NoMemory;
    case -ERANGE:
        return EAaPEXORet_Range;
    case -EMSGSIZE:
        return EAaPEXORet_MessageSize;
    case -ECONNREFUSED:
        return EAaPEXORet_ConnectionRefused;
    case -EISCONN:
        return EAaPEXORet_AlreadyConnected;
    case -EADDRINUSE:
        return EAaPEXORet_AddressInUse;
    case -EADDRNOTAVAIL:
        return EAaPEXORet_AddressNotAvailable;
    case -EINPROGRESS:
        return EAaPEXORet_InProgress;
    case -ENOSYS:
        return EAaPEXORet_NotImplemented;
    }
    return EAaPEXORet_Failure;
}
