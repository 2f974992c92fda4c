#include "AaPEXO.h"

EAaPEXORet AaPEXOCeStartup()
{
    return EAaPEXORet_Ok;
}
EAaPEXORet AaPEXOCeShutdown()
{
    return EAaPEXORet_Ok;
}
EAaPEXORet AaPEXOEeStartup()
{
    return EAaPEXORet_Ok;
}
EAaPEXORet AaPEXOEeShutdown()
{
    return EAaPEXORet_Ok;
}
EAaPEXORet AaPEXO_watchdog_isSupported()
{
    return EAaPEXORet_Ok;
}
EAaPEXORet AaPEXO_system_notifyReady()
{
    return EAaPEXORet_Ok;
}

i32 AaPEXO_syscom_af()
{
    return 19;
}
u32 AaPEXO_syscom_addr_any()
{
    return 0xFFFF;
}
u32 AaPEXO_syscom_addr_orphans()
{
    return 0xFFFE;
}
i32 AaPEXO_syscom_so_stats()
{
    return 3;
}
i32 AaPEXO_syscom_so_recv_fullhdr()
{
    return 4;
}
i32 AaPEXO_syscom_so_send_fullhdr()
{
    return 5;
}

u32 AaPEXO_cma_getState()
{
    return 0;
}
EAaPEXORet AaPEXO_cma_processInit()
{
    return EAaPEXORet_NotSupported;
}

EAaPEXORet AaPEXO_cma_alloc(u32, u64* virtualAddress, u64* physicalAddress)
{
    if (virtualAddress)
        *virtualAddress = 0;
    if (physicalAddress)
        *physicalAddress = 0;
    return EAaPEXORet_NotSupported;
}

EAaPEXORet AaPEXO_cma_getVirtAddress(u64, u64* virtualAddress)
{
    if (virtualAddress)
        *virtualAddress = 0;
    return EAaPEXORet_NotSupported;
}

EAaPEXORet AaPEXO_cpu_getCounter(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_cpu_getFrequency(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_start(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_getStatistics(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_resetStatistics(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_sync(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_create(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_initialize(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_udpcp_initializeHeader(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_rtc_set_date(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_rtc_set_time(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_rtc_get(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_boot_get_current_hugepage_count(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_boot_set_current_hugepage_count(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_id_getSlotId(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_id_getSocketName(...)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_ethernet_mac_get(const char*, u8*)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_ethernet_ipv4_get(const char*, void*, size_t*)
{
    return EAaPEXORet_NotSupported;
}
EAaPEXORet AaPEXO_ethernet_ipv6_get(const char*, void*, size_t*)
{
    return EAaPEXORet_NotSupported;
}
