// A node for a test of the transport: this process is its CE.
#pragma once
#include "IPC.h"
#include "TestProcess.h"
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

inline u32 self()
{
    return u32(gettid());
}

struct Node {
    TestNodeName name;
    Node()
    {
        IPC_InitCe();
        IPC_InitEe("QOX");
    }
    ~Node() { IPC_msgQueueDestroy(); }
};

// A thread with a queue. The constructor returns when its EU id is known.
class Eu {
public:
    template <class Body>
    explicit Eu(Body body)
        : thread_([this, body] {
              EXPECT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
              id_ = self();
              body();
              IPC_msgQueueDestroy();
          })
    {
        EXPECT_TRUE(waitFor([this] { return id_ != 0; }));
    }
    ~Eu() { join(); }
    u32 id() const { return id_; }
    pthread_t handle() { return thread_.native_handle(); }
    void join()
    {
        if (thread_.joinable())
            thread_.join();
    }

private:
    std::atomic<u32> id_ = 0;
    std::thread thread_;
};
