// A reference-counted pointer. The count isn't atomic, so all pointers to one object must be used by one thread or
// under one lock.
#pragma once

#include <cstddef>
#include <cstdint>

#include "foundation/containers/aligned_memory.h"

template <class T> struct mm_shared_ptr_holder
{
    T* object;
    int32_t count;
};

template <class T> class mm_shared_ptr
{
public:
    mm_shared_ptr() = default;
    mm_shared_ptr(std::nullptr_t) {}
    explicit mm_shared_ptr(T* object) { reset(object); }
    mm_shared_ptr(const mm_shared_ptr& other) { acquire(other.shared); }
    mm_shared_ptr(mm_shared_ptr&& other) noexcept : shared(std::exchange(other.shared, nullptr)) {}
    mm_shared_ptr& operator=(const mm_shared_ptr& other) { return assign(other), *this; }
    mm_shared_ptr& operator=(mm_shared_ptr&& other) noexcept
    {
        mm_shared_ptr taken(std::move(other));
        std::swap(shared, taken.shared);
        return *this;
    }
    ~mm_shared_ptr() { release(); }

    // Releases the current object and takes ownership of the new one, if any.
    void reset(T* object = nullptr) { replace(object ? new mm_shared_ptr_holder<T>{object, 1} : nullptr); }
    void assign(const mm_shared_ptr& other) { acquire(other.shared); }
    void acquire(mm_shared_ptr_holder<T>* holder)
    {
        if (holder == shared)
            return;
        if (holder)
            ++holder->count;
        replace(holder);
    }
    void release() { replace(nullptr); }

    T* get() const { return shared ? shared->object : nullptr; }
    T& deref() const { return *shared->object; }
    T& operator*() const { return deref(); }
    T* operator->() const { return shared->object; }
    explicit operator bool() const { return shared != nullptr; }
    mm_shared_ptr_holder<T>* holder() const { return shared; }
    int32_t owner_count() const { return shared ? shared->count : 0; }

    friend bool operator==(const mm_shared_ptr& a, const mm_shared_ptr& b) { return a.get() == b.get(); }
    friend bool operator==(const mm_shared_ptr& a, const T* b) { return a.get() == b; }

private:
    // Updates the pointer before it destroys the old object, whose destructor may use this pointer.
    void replace(mm_shared_ptr_holder<T>* holder)
    {
        static_assert(sizeof(T) > 0, "the object's type must be complete here");
        mm_shared_ptr_holder<T>* old = std::exchange(shared, holder);
        if (old && --old->count == 0)
        {
            delete old->object;
            delete old;
        }
    }

    mm_shared_ptr_holder<T>* shared = nullptr;
};

template <class T> inline constexpr bool mm_is_relocatable<mm_shared_ptr<T>> = true;
