// Messages that contain a password or its hash. All processes can read the pool, so these messages are
// overwritten when they are freed. Traces contain only their header, and the recorder skips them.
#pragma once
#include "AaBase.h"

constexpr bool aaIsSecretMessage(u16 id)
{
    switch (id) { // AaTrace/src/Secrets.h asserts that the services use the same ids
    case 0x1087:  // a new FTP account
    case 0x10E4:  // a new password
    case 0x134D:  // an FTP session that another node opens
    case 0x1668:  // a password's hash
        return true;
    default:
        return false;
    }
}
