#pragma once
#include "AaBase.h"

namespace AaRtos {

// A word that changes under a lock and is also read without it.
template <class T>
class Word {
public:
    Word() = default;
    Word(const Word&) = default;
    operator T() const { return __atomic_load_n(&value_, __ATOMIC_RELAXED); }
    void operator=(T value) { __atomic_store_n(&value_, value, __ATOMIC_RELAXED); }
    void operator=(const Word& other) { *this = T(other); }
    void operator+=(T by) { *this = T(*this + by); }
    void operator-=(T by) { *this = T(*this - by); }
    T operator++()
    {
        *this += 1;
        return *this;
    }
    T operator--()
    {
        *this -= 1;
        return *this;
    }

private:
    T value_;
};

} // namespace AaRtos
