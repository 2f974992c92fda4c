// Numbers for connections that outlive their sockets. They lie above all descriptors.
#pragma once
#include <atomic>

namespace AaSysComGw::Common {

class UniqueId {
public:
    static UniqueId& getInstance();
    int getId();                   // any thread; begins anew after a billion
    static int getMaxDescAmount(); // 0 failed

private:
    UniqueId();

    const int descMax_;
    std::atomic<unsigned> given_{0};
};

} // namespace AaSysComGw::Common
