// Carries data between nodes with a delay and with losses that nobody reports, as a station's network does.
//
//     wire tap NEAR FAR     makes two network interfaces and passes frames between them
//     wire FILE TARGET      passes datagrams from a new socket at FILE to the one at TARGET
//
// Prints "up". Each line of the input sets the one-way delay in microseconds and how many of 100000 frames or
// datagrams get lost, and is answered with the number of those lost until then.
#include <algorithm>
#include <chrono>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <poll.h>
#include <random>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

struct Packet {
    Clock::time_point due;
    int to; // the other interface, or -1 for the target
    std::vector<char> data;
};

int need(int result, const char* what)
{
    if (result < 0) {
        perror(what);
        exit(1);
    }
    return result;
}

int openTap(const char* name)
{
    const int tap = need(open("/dev/net/tun", O_RDWR | O_NONBLOCK), "/dev/net/tun");
    ifreq request{};
    strncpy(request.ifr_name, name, IFNAMSIZ - 1);
    request.ifr_flags = IFF_TAP | IFF_NO_PI;
    need(ioctl(tap, TUNSETIFF, &request), name);
    return tap;
}

sockaddr_un at(const char* path)
{
    sockaddr_un address{AF_UNIX, {}};
    strncpy(address.sun_path, path, sizeof address.sun_path - 1);
    return address;
}

} // namespace

int main(int count, char** words)
{
    const bool isNetwork = count == 4;
    const sockaddr_un own = at(words[1]), target = at(words[2]);
    pollfd ready[3] = {{STDIN_FILENO, POLLIN, 0}, {-1, POLLIN, 0}, {-1, POLLIN, 0}};
    if (isNetwork) {
        ready[1].fd = openTap(words[2]);
        ready[2].fd = openTap(words[3]);
    } else {
        ready[1].fd = need(socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0), "socket");
        need(bind(ready[1].fd, reinterpret_cast<const sockaddr*>(&own), sizeof own), words[1]);
    }
    // True unless the target's queue is full. Data for an absent node is lost.
    const auto pass = [&](const Packet& packet) {
        const auto& [due, to, data] = packet;
        const ssize_t sent = to >= 0 ? write(to, data.data(), data.size())
                                     : sendto(ready[1].fd, data.data(), data.size(), 0,
                                              reinterpret_cast<const sockaddr*>(&target), sizeof target);
        return sent >= 0 || errno != EAGAIN;
    };
    const sched_param first{1};
    sched_setscheduler(0, SCHED_RR, &first); // may be refused; then delays are longer on a busy machine
    prctl(PR_SET_TIMERSLACK, 1);
    puts("up");
    fflush(stdout);

    std::minstd_rand chance;
    std::deque<Packet> underway;
    std::vector<char> buffer(1 << 17);
    int delayUs = 0, losses = 0, lost = 0;
    for (;;) {
        while (!underway.empty() && underway.front().due <= Clock::now() && pass(underway.front()))
            underway.pop_front();
        // While the target's queue is full, the sender's queue fills as well.
        const bool isBlocked = !underway.empty() && underway.front().due <= Clock::now();
        const auto pause = underway.empty() ? std::chrono::seconds(1)
                           : isBlocked      ? std::chrono::milliseconds(1)
                                       : std::max(underway.front().due - Clock::now(), Clock::duration(0));
        const timespec time{pause / std::chrono::seconds(1),
                            pause % std::chrono::seconds(1) / std::chrono::nanoseconds(1)};
        if (ppoll(ready, isBlocked ? 1 : 3, &time, nullptr) <= 0)
            continue;
        if (ready[0].revents) {
            char line[80];
            if (!fgets(line, sizeof line, stdin))
                return 0;
            sscanf(line, "%d %d", &delayUs, &losses);
            printf("%d\n", lost);
            fflush(stdout);
        }
        for (int i = 1; i <= 2 && !isBlocked; ++i)
            for (int most = 16; ready[i].revents && most > 0; --most) {
                const ssize_t size = read(ready[i].fd, buffer.data(), buffer.size());
                if (size < 0)
                    break;
                if (int(chance() % 100000) < losses)
                    ++lost;
                else
                    underway.push_back({Clock::now() + std::chrono::microseconds(delayUs),
                                        isNetwork ? ready[3 - i].fd : -1,
                                        {buffer.data(), buffer.data() + size}});
            }
    }
}
