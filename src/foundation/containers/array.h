// A heap array without spare capacity, for tables whose length is known when they are filled.
#pragma once

#include <cstdint>

#include "foundation/assert.h"
#include "foundation/containers/aligned_memory.h"

template <class T> class mm_array
{
public:
    using value_type = T;

    mm_array() = default;
    explicit mm_array(uint32_t n) { resize(n); }
    mm_array(const mm_array& other) : mm_array(other.element_count)
    {
        for (uint32_t i = 0; i < element_count; ++i)
            elements[i] = other.elements[i];
    }
    mm_array(mm_array&& other) noexcept { swap(other); }
    mm_array& operator=(mm_array other) noexcept { return swap(other), *this; }
    ~mm_array() { resize(0); }

    // Replaces all elements with n new ones. Does nothing if the size is already n.
    void resize(uint32_t n)
    {
        static_assert(alignof(T) <= 16);
        if (n == element_count)
            return;
        for (T& element : *this)
            element.~T();
        mm_aligned_free(elements);
        elements = n ? static_cast<T*>(mm_aligned_alloc(n * sizeof(T))) : nullptr;
        element_count = n;
        for (uint32_t i = 0; i < n; ++i)
            ::new (static_cast<void*>(elements + i)) T();
    }

    bool empty() const { return element_count == 0; }
    uint32_t size() const { return element_count; }
    uint32_t count() const { return element_count; }
    T* data() { return elements; }
    const T* data() const { return elements; }
    T& operator[](uint32_t i) { return mm_assert(i < element_count), elements[i]; }
    const T& operator[](uint32_t i) const { return mm_assert(i < element_count), elements[i]; }
    T& at(uint32_t i) { return (*this)[i]; }
    const T& at(uint32_t i) const { return (*this)[i]; }
    T* begin() { return elements; }
    T* end() { return elements + element_count; }
    const T* begin() const { return elements; }
    const T* end() const { return elements + element_count; }

    void swap(mm_array& other) noexcept
    {
        std::swap(elements, other.elements);
        std::swap(element_count, other.element_count);
    }

    friend bool operator==(const mm_array& a, const mm_array& b)
    {
        bool equal = a.element_count == b.element_count;
        for (uint32_t i = 0; equal && i < a.element_count; ++i)
            equal = a[i] == b[i];
        return equal;
    }

private:
    T* elements = nullptr;
    uint32_t element_count = 0;
};

template <class T> inline constexpr bool mm_is_relocatable<mm_array<T>> = true;
