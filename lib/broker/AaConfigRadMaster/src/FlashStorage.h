// One of the master's two files: the persistent values, or those kept over one reset. The file is read once,
// when the master starts. The values for one reset are read from the copy that the CE has moved aside;
// changes go to the file itself and apply at the next start. A failed change changes nothing.
#pragma once
#include "Storage.h"

namespace AaConfig::Rad::Flash {

class Storage {
public:
    enum class Kind { Persistent, OneReset };
    Storage(Kind kind, const char* path) : kind_(kind), path_(path ? path : "") {}

    void loadValuesFromFile();
    // Call when a domain has come into the store. Sets its values from the file, beginning with index first.
    void getAllDomainLoadedValues(u32 domain, Runtime::Storage& store, u32 first = 0) const;

    bool setStoredValues(u32 domain, const Params& params);
    // A reset succeeds also if there is nothing to remove.
    bool resetStoredValues(u32 domain, const Params& params);
    bool resetStoredDomainValues(u32 domain);
    bool resetAllStoredValues();

private:
    using Domain = std::map<u32, u32>; // values by index

    const Kind kind_;
    const std::string path_;
    std::map<u32, Domain> loaded_; // the values for one reset that apply since this start
    std::map<u32, Domain> stored_; // what the file holds now
};

} // namespace AaConfig::Rad::Flash
