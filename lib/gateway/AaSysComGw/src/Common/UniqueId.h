// Numbers for connections, higher than all descriptors. A connection keeps its number when its socket is
// replaced.
#pragma once
#include <atomic>

namespace AaSysComGw::Common {

class UniqueId {
public:
    static UniqueId& getInstance();
    int getId();                   // any thread; starts again after a billion
    static int getMaxDescAmount(); // 0: failed

private:
    UniqueId();

    const int descMax_;
    std::atomic<unsigned> given_{0};
};

} // namespace AaSysComGw::Common
