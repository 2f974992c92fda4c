/* A small typed store for the parameters of a daemon's start code. One thread uses it at a time. */
#ifndef AA_STARTUP_STORAGE_H
#define AA_STARTUP_STORAGE_H

#include "AaBase.h"

#ifdef __cplusplus
#include <map>
#include <memory>
#include <string>

namespace AaStartup::Utils {

enum EDaemonParameterType : u32 {
    EDaemonParameterType_U16 = 0,
    EDaemonParameterType_U32 = 1,
    EDaemonParameterType_String = 2
};

class AA_CLASS IValue {
public:
    explicit IValue(EDaemonParameterType type) : type_(type) {}
    virtual ~IValue() = default;
    EDaemonParameterType getType() const { return type_; }

private:
    EDaemonParameterType type_;
};

template <class T, EDaemonParameterType Type>
class AA_CLASS Value : public IValue {
public:
    static constexpr EDaemonParameterType type = Type;
    explicit Value(const T& value) : IValue(Type), value_(value) {}
    const T& getValue() const { return value_; }
    bool setValue(const T& value)
    {
        value_ = value;
        return true;
    }

private:
    T value_;
};
using ValueU16 = Value<u16, EDaemonParameterType_U16>;
using ValueU32 = Value<u32, EDaemonParameterType_U32>;
using ValueString = Value<std::string, EDaemonParameterType_String>;

/* A name keeps the type of its first value. Values belong to the store. */
class AA_CLASS Storage {
public:
    bool empty() const { return values_.empty(); }
    size_t size() const { return values_.size(); }
    void clear() { values_.clear(); }

    /* Returns NULL if the name is missing or has a value of another type. */
    template <class V>
    V* getValue(const std::string& name)
    {
        const auto found = values_.find(name);
        return found != values_.end() && found->second->getType() == V::type
                   ? static_cast<V*>(found->second.get())
                   : nullptr;
    }
    /* Return the value of the name. A missing name is first inserted with this value. */
    ValueU16* getWithDefault(const std::string& name, u16 value) { return get<ValueU16>(name, value); }
    ValueU32* getWithDefault(const std::string& name, u32 value) { return get<ValueU32>(name, value); }
    ValueString* getWithDefault(const std::string& name, const std::string& value)
    {
        return get<ValueString>(name, value);
    }
    /* Return false if the name has a value of another type. */
    bool insertValue(const std::string& name, u16 value) { return insert<ValueU16>(name, value); }
    bool insertValue(const std::string& name, u32 value) { return insert<ValueU32>(name, value); }
    bool insertValue(const std::string& name, const std::string& value)
    {
        return insert<ValueString>(name, value);
    }

private:
    template <class V, class T>
    V* get(const std::string& name, const T& value)
    {
        values_.try_emplace(name, std::make_unique<V>(value));
        return getValue<V>(name);
    }
    template <class V, class T>
    bool insert(const std::string& name, const T& value)
    {
        V* stored = get<V>(name, value);
        return stored && stored->setValue(value);
    }
    std::map<std::string, std::unique_ptr<IValue>> values_;
};

} // namespace AaStartup::Utils
#endif

#endif
