// A listing that releases itself.
#pragma once
#include "AaFile.h"
#include <span>

class DirectoryList {
public:
    DirectoryList(const char* path, bool recursive)
        : result_(AaFileListDir(&array_, &count_, path, recursive))
    {
    }
    ~DirectoryList()
    {
        if (array_)
            AaFileFreeListDirArray(&array_);
    }
    // A copy would free the same array a second time.
    DirectoryList(const DirectoryList&) = delete;
    DirectoryList& operator=(const DirectoryList&) = delete;
    EAaFileRet result() const { return result_; }
    // Empty after a failed listing, whatever the call left in count_.
    std::span<SAaFileDirNode* const> entries() const
    {
        return {array_, array_ && result_ == EAaFileRet_Ok ? count_ : 0};
    }

private:
    // array_ and count_ must stay declared before result_. Members are initialized in this order,
    // and the listing that initializes result_ writes to both.
    SAaFileDirNode** array_ = nullptr;
    u32 count_ = 0;
    EAaFileRet result_;
};
