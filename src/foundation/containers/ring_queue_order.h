// Sorting, sorted sets and heaps on a ring queue: the second half of ring_queue.h, which includes it.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/random.h"

// A comparator's result: where its first argument belongs relative to the second.
enum class e_sort_compare_result : int32_t
{
    before,
    after,
    equivalent
};

template <class T> template <class comparator> void mm_ring_queue<T>::sort(comparator compare)
{
    if (element_count > 1)
        sort_range(0, element_count - 1, compare);
}

// Recurses into the shorter side only, so that the stack stays small whatever the comparator does.
template <class T>
template <class comparator>
void mm_ring_queue<T>::sort_range(uint32_t lo, uint32_t hi, comparator& compare)
{
    while (lo < hi)
    {
        const uint32_t p = partition(lo, hi, compare);
        if (p - lo < hi - p)
        {
            sort_range(lo, p, compare);
            lo = p + 1;
        }
        else
        {
            sort_range(p + 1, hi, compare);
            hi = p;
        }
    }
}

// Returns p with lo <= p < hi, such that no element up to p sorts after an element beyond p. The scans check the range
// bounds, so an inconsistent comparator can't cause an out-of-range access.
template <class T>
template <class comparator>
uint32_t mm_ring_queue<T>::partition(uint32_t lo, uint32_t hi, comparator& compare)
{
    static_assert(std::is_same_v<decltype(compare((*this)[lo], (*this)[hi])), e_sort_compare_result>);
    exchange(lo + static_cast<uint32_t>(mm_rand()) % (hi - lo + 1), lo);
    uint32_t left = lo;
    uint32_t right = hi;
    for (;;)
    {
        while (left < hi && compare((*this)[left], (*this)[lo]) == e_sort_compare_result::before)
            ++left;
        while (right > lo && compare((*this)[right], (*this)[lo]) == e_sort_compare_result::after)
            --right;
        if (left >= right)
            return right < hi ? right : hi - 1;
        exchange(left++, right--);
    }
}

template <class T>
template <class key_function>
void mm_ring_queue<T>::sort_by_key(uint32_t lo, uint32_t hi, key_function key)
{
    while (lo < hi)
    {
        const float pivot = key((*this)[lo + (hi - lo) / 2]);
        uint32_t i = lo;
        uint32_t j = hi;
        while (i <= j)
        {
            while (pivot > key((*this)[i]))
                ++i;
            while (j > 0 && key((*this)[j]) > pivot)
                --j;
            if (i > j)
                break;
            exchange(i++, j);
            if (j > 0)
                --j;
        }
        if (lo < j)
            sort_by_key(lo, j, key);
        lo = i;
    }
}

template <class T> bool mm_ring_queue<T>::find_sorted(const T& value, uint32_t& position) const
{
    uint32_t lo = 0;
    uint32_t hi = element_count;
    while (lo < hi)
    {
        const uint32_t middle = lo + (hi - lo) / 2;
        if ((*this)[middle] < value)
            lo = middle + 1;
        else
            hi = middle;
    }
    if (lo == element_count || value < (*this)[lo])
        return false;
    position = lo;
    return true;
}

template <class T> bool mm_ring_queue<T>::contains_sorted(const T& value) const
{
    uint32_t position;
    return find_sorted(value, position);
}

template <class T> void mm_ring_queue<T>::insert_sorted_unique(const T& value)
{
    if (contains_sorted(value))
        return;
    push_back(value);
    for (uint32_t i = element_count - 1; i > 0 && (*this)[i] < (*this)[i - 1]; --i)
        exchange(i, i - 1);
}

template <class T> template <class key_function> void mm_ring_queue<T>::heap_push(T element, key_function key)
{
    push_back(std::move(element));
    for (uint32_t i = element_count - 1; i > 0;)
    {
        const uint32_t parent = (i - 1) / 2;
        if (!(key((*this)[parent]) > key((*this)[i])))
            break;
        exchange(parent, i);
        i = parent;
    }
}

template <class T> template <class key_function> T mm_ring_queue<T>::heap_pop(key_function key)
{
    exchange(0, element_count - 1);
    T smallest = take_at(element_count - 1);
    for (uint32_t i = 0;;)
    {
        uint32_t child = 2 * i + 1;
        if (child >= element_count)
            break;
        if (child + 1 < element_count && key((*this)[child + 1]) <= key((*this)[child]))
            ++child;
        if (!(key((*this)[i]) > key((*this)[child])))
            break;
        exchange(i, child);
        i = child;
    }
    return smallest;
}

template <class T>
template <class key_function>
bool mm_ring_queue<T>::heap_fix(uint32_t parent, uint32_t child, key_function key)
{
    if (parent >= element_count || child >= element_count)
        return true;
    const auto exchanged = [&]
    {
        if (!(key((*this)[parent]) > key((*this)[child])))
            return false;
        exchange(parent, child);
        return true;
    };
    if (exchanged())
        return false;
    for (uint32_t grandchild = 2 * child + 1; grandchild <= 2 * child + 2; ++grandchild)
    {
        while (!heap_fix(child, grandchild, key))
        {
            if (exchanged())
                return false;
        }
    }
    return true;
}
