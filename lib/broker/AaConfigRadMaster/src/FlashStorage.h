// One of the master's two files: the persistent values, or those kept over one reset. It is read once, when
// the master starts; the one-shot file from the copy that the CE moved aside, while changes go to the file
// itself and so hold at the next start. A failed change leaves the file and this picture of it as they were.
#pragma once
#include "Storage.h"

namespace AaConfig::Rad::Flash {

class Storage {
public:
    enum class Kind { Persistent, OneReset };
    Storage(Kind kind, const char* path) : kind_(kind), path_(path ? path : "") {}

    void loadValuesFromFile();
    // Sets the file's values of a domain that has just come into the store, from this index on.
    void getAllDomainLoadedValues(u32 domain, Runtime::Storage& store, u32 first = 0) const;

    // Nothing to take out is no failure.
    bool setStoredValues(u32 domain, const Params& params);
    bool resetStoredValues(u32 domain, const Params& params);
    bool resetStoredDomainValues(u32 domain);
    bool resetAllStoredValues();

private:
    using Domain = std::map<u32, u32>; // values by index

    const Kind kind_;
    const std::string path_;
    std::map<u32, Domain> loaded_; // what was read at the start
    std::map<u32, Domain> stored_; // what the file holds now
};

} // namespace AaConfig::Rad::Flash
