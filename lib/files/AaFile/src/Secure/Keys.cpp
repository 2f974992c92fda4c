/*
 * Connects to the crypto engine once per process and hands out the board's private keys.
 * aaFileConnectEngine() must have succeeded first, otherwise aaFilePrivateKey() returns null. A
 * key is loaded on first use under the mutex and then kept in its slot, and exceptions from
 * loading end here as a logged null.
 */
#include "AaFileKeys.h"
#include "AaFilePrint.h"
#include "AaGuards.h"
#include <atomic>

namespace {

struct Slot {
    const char* keyChain;
    const valmora::PrivateKey* key = nullptr;
};

constinit std::mutex mutex;
std::atomic<const KIV::Engine::Connection*> connection{nullptr};
Slot slots[] = {{"/etc/keys.d/private/sok.kvk&enc.kvk"}, {"/etc/keys.d/private/sok.kvk&sig.kvk"}};

const valmora::PrivateKey* load(Slot& slot)
{
    const AaMutexLock lock(mutex);
    // A failed load leaves the slot empty, so the next call tries again. The copy on the heap is
    // not deleted, so returned pointers stay valid.
    if (valmora::PrivateKey key; !slot.key && connection.load()->loadPrivateKeyChain(key, slot.keyChain) >= 0)
        slot.key = new valmora::PrivateKey(key);
    return slot.key;
}

} // namespace

void aaFileConnectEngine()
{
    const AaMutexLock lock(mutex);
    if (!connection)
        connection = new KIV::Engine::Connection(KIV::Engine::Connection::get());
}

bool aaFileHasEngine()
{
    return connection != nullptr;
}

const valmora::PrivateKey* aaFilePrivateKey(const char* function, AaFileKey which)
{
    if (!connection)
        return nullptr;
    Slot& slot = slots[size_t(which)];
    try {
        if (const valmora::PrivateKey* key = load(slot))
            return key;
        print.err("%s(): failed to load private key from file %s!", function, slot.keyChain);
    } catch (const Except& except) {
        print.err("%s(): caught exception when trying to load private key! (Exception: %s)", function,
                  except.Text());
    }
    return nullptr;
}
