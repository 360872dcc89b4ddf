#pragma once

#include <cstddef>
#include <pthread.h>

/// While this lives no thread can be started, since its stack would exceed the address space.
class NoThreads {
public:
    NoThreads()
    {
        ::pthread_getattr_default_np(&attributes_);
        ::pthread_attr_getstacksize(&attributes_, &usualSize_);
        setStackSize(std::size_t{1} << 60);
    }
    ~NoThreads()
    {
        setStackSize(usualSize_);
        ::pthread_attr_destroy(&attributes_);
    }
    NoThreads(const NoThreads&) = delete;
    NoThreads& operator=(const NoThreads&) = delete;

private:
    void setStackSize(std::size_t size)
    {
        ::pthread_attr_setstacksize(&attributes_, size);
        ::pthread_setattr_default_np(&attributes_);
    }

    pthread_attr_t attributes_;
    std::size_t usualSize_ = 0;
};
