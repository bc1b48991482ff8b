// The engine's one sequence container: dynamic array, first-in first-out queue and stack in one.
//
// Element i lies in slot (head + i) modulo the capacity. An append to a full queue doubles the capacity, to 32 at
// least. A removal that takes the last element releases the storage; one that leaves fewer than half of more than 32
// slots in use halves it. Every append and every removal may therefore move all elements.
// Nothing here checks an index or emptiness in release builds: test size() first. There is no lock.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <iterator>

#include "foundation/assert.h"
#include "foundation/containers/aligned_memory.h"

template <class T> class mm_ring_queue_iterator;
enum class e_sort_compare_result : int32_t;

template <class T> class mm_ring_queue
{
public:
    using value_type = T;
    using iterator = mm_ring_queue_iterator<T>;
    using const_iterator = mm_ring_queue_iterator<const T>;

    mm_ring_queue() = default;
    mm_ring_queue(std::initializer_list<T> elements);
    mm_ring_queue(const mm_ring_queue& other);
    mm_ring_queue(mm_ring_queue&& other) noexcept { swap(other); }
    mm_ring_queue& operator=(const mm_ring_queue& other);
    mm_ring_queue& operator=(mm_ring_queue&& other) noexcept;
    ~mm_ring_queue() { clear(); }

    bool empty() const { return element_count == 0; }
    uint32_t size() const { return element_count; }
    uint32_t count() const { return element_count; }
    uint32_t capacity() const { return slot_count; }

    T& operator[](uint32_t i) { return *slot_at(i); }
    const T& operator[](uint32_t i) const { return *slot_at(i); }
    T& at(uint32_t i) { return *slot_at(i); }
    const T& at(uint32_t i) const { return *slot_at(i); }
    T& front() { return *first_slot(); }
    const T& front() const { return *first_slot(); }
    T& back() { return *slot_at(element_count - 1); }
    const T& back() const { return *slot_at(element_count - 1); }
    iterator begin() { return {this, 0}; }
    iterator end() { return {this, element_count}; }
    const_iterator begin() const { return {this, 0}; }
    const_iterator end() const { return {this, element_count}; }

    // Appends return the new element. Their arguments may refer to elements of this queue.
    T& push_back(const T& value) { return emplace_back(value); }
    T& push_back(T&& value) { return emplace_back(std::move(value)); }
    template <class... arguments> T& emplace_back(arguments&&... values);
    T& append_slot(); // leaves a trivial element uninitialized
    T& push_front(const T& value) { return emplace_front(value); }
    T& push_front(T&& value) { return emplace_front(std::move(value)); }
    T& push_front() { return emplace_front(); }
    template <class... arguments> T& emplace_front(arguments&&... values);

    T pop_front();
    void pop_back();
    void remove_at(uint32_t i) { take_at(i); } // the others keep their order
    T take_at(uint32_t i);
    void remove_at_swap(uint32_t i);                          // moves the last element into the gap
    template <class value> bool remove_value(const value& v); // removes the first match; false if there is none

    // For queues of owning raw pointers: these also delete the pointee.
    void delete_all();
    void delete_at(uint32_t i) { delete_pointee(take_at(i)); }
    void delete_front() { delete_pointee(pop_front()); }
    void delete_back() { delete_at(element_count - 1); }
    void delete_at_swap(uint32_t i);

    void clear();                                    // destroys all elements and releases the storage
    [[gnu::noinline]] void set_capacity(uint32_t n); // n is at least size()
    void swap(mm_ring_queue& other) noexcept;

    // Sorting and sorted use: see ring_queue_order.h.

    // Sorts so that the comparator returns `after` for no adjacent pair. The sort is not stable.
    template <class comparator> void sort(comparator compare);
    // Sorts positions lo to hi by the f32 that key(element) returns, ascending.
    template <class key_function> void sort_by_key(uint32_t lo, uint32_t hi, key_function key);

    // Sorted-set operations: ascending, without duplicates. Don't mix them with other modifications.
    void insert_sorted_unique(const T& value);
    bool contains_sorted(const T& value) const;
    bool find_sorted(const T& value, uint32_t& position) const;

    // Min-heap operations, ordered by the f32 key(element). Don't mix them with other modifications.
    template <class key_function> void heap_push(T element, key_function key);
    template <class key_function> T heap_pop(key_function key);
    // Restores the heap after keys below `parent` were lowered. Returns false if it swapped the two; then call it
    // again.
    template <class key_function> bool heap_fix(uint32_t parent, uint32_t child, key_function key);

    friend bool operator==(const mm_ring_queue& a, const mm_ring_queue& b)
    {
        bool equal = a.element_count == b.element_count;
        for (uint32_t i = 0; equal && i < a.element_count; ++i)
            equal = a[i] == b[i];
        return equal;
    }

private:
    uint32_t slot_of(uint32_t i) const // i may be size(), the slot after the last element
    {
        const uint32_t slot = head + i;
        return slot < slot_count ? slot : slot - slot_count;
    }
    T* first_slot() const
    {
        mm_assert(element_count);
        return slots + head;
    }
    T* slot_at(uint32_t i) const
    {
        mm_assert(i < element_count);
        return slots + slot_of(i);
    }
    uint32_t grown_capacity() const { return slot_count < 16 ? 32 : slot_count * 2; }
    template <class... arguments> static T* construct(void* slot, arguments&&... values);
    template <class... arguments> [[gnu::noinline]] T& grow_and_construct(bool in_front, arguments&&... values);
    void close_gap(uint32_t i);
    void shrink();
    void exchange(uint32_t i, uint32_t j);
    static void delete_pointee(const T& element);
    template <class comparator> uint32_t partition(uint32_t lo, uint32_t hi, comparator& compare);
    template <class comparator> void sort_range(uint32_t lo, uint32_t hi, comparator& compare);

    T* slots = nullptr;
    uint32_t slot_count = 0;
    uint32_t head = 0;
    uint32_t element_count = 0;
};

template <class T> inline constexpr bool mm_is_relocatable<mm_ring_queue<T>> = true;

// An index-based iterator. It stays valid, at the same index, when the queue changes.
template <class T> class mm_ring_queue_iterator
{
public:
    using queue_type =
        std::conditional_t<std::is_const_v<T>, const mm_ring_queue<std::remove_const_t<T>>, mm_ring_queue<T>>;
    using iterator_category = std::random_access_iterator_tag;
    using value_type = std::remove_const_t<T>;
    using difference_type = std::ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    mm_ring_queue_iterator() = default;
    mm_ring_queue_iterator(queue_type* source, uint32_t position) : queue(source), index(position) {}

    void next() { ++index; }
    bool not_equal(const mm_ring_queue_iterator& other) const { return !(*this == other); }
    T& get() const { return (*queue)[index]; }

    T& operator*() const { return get(); }
    T* operator->() const { return &get(); }
    T& operator[](difference_type n) const { return *(*this + n); }
    mm_ring_queue_iterator& operator++() { return ++index, *this; }
    mm_ring_queue_iterator& operator--() { return --index, *this; }
    mm_ring_queue_iterator operator++(int) { return {queue, index++}; }
    mm_ring_queue_iterator operator--(int) { return {queue, index--}; }
    mm_ring_queue_iterator& operator+=(difference_type n) { return index += static_cast<uint32_t>(n), *this; }
    mm_ring_queue_iterator& operator-=(difference_type n) { return index -= static_cast<uint32_t>(n), *this; }
    friend mm_ring_queue_iterator operator+(mm_ring_queue_iterator a, difference_type n) { return a += n; }
    friend mm_ring_queue_iterator operator+(difference_type n, mm_ring_queue_iterator a) { return a += n; }
    friend mm_ring_queue_iterator operator-(mm_ring_queue_iterator a, difference_type n) { return a -= n; }
    friend difference_type operator-(const mm_ring_queue_iterator& a, const mm_ring_queue_iterator& b)
    {
        return static_cast<difference_type>(a.index) - static_cast<difference_type>(b.index);
    }
    friend bool operator==(const mm_ring_queue_iterator&, const mm_ring_queue_iterator&) = default;
    friend auto operator<=>(const mm_ring_queue_iterator& a, const mm_ring_queue_iterator& b)
    {
        return a.index <=> b.index;
    }

private:
    queue_type* queue = nullptr;
    uint32_t index = 0;
};

template <class T> mm_ring_queue<T>::mm_ring_queue(std::initializer_list<T> elements)
{
    for (const T& element : elements)
        push_back(element);
}

template <class T> mm_ring_queue<T>::mm_ring_queue(const mm_ring_queue& other)
{
    for (const T& element : other)
        push_back(element);
}

template <class T> mm_ring_queue<T>& mm_ring_queue<T>::operator=(const mm_ring_queue& other)
{
    if (this != &other)
        *this = mm_ring_queue(other);
    return *this;
}

template <class T> mm_ring_queue<T>& mm_ring_queue<T>::operator=(mm_ring_queue&& other) noexcept
{
    mm_ring_queue taken(std::move(other));
    swap(taken);
    return *this;
}

template <class T> void mm_ring_queue<T>::swap(mm_ring_queue& other) noexcept
{
    std::swap(slots, other.slots);
    std::swap(slot_count, other.slot_count);
    std::swap(head, other.head);
    std::swap(element_count, other.element_count);
}

template <class T> template <class... arguments> T* mm_ring_queue<T>::construct(void* slot, arguments&&... values)
{
    if constexpr (std::is_constructible_v<T, arguments...>)
        return ::new (slot) T(std::forward<arguments>(values)...);
    else
        return ::new (slot) T{std::forward<arguments>(values)...};
}

template <class T> template <class... arguments> T& mm_ring_queue<T>::emplace_back(arguments&&... values)
{
    if (element_count == slot_count) [[unlikely]]
        return grow_and_construct(false, std::forward<arguments>(values)...);
    T* element = construct(slots + slot_of(element_count), std::forward<arguments>(values)...);
    ++element_count;
    return *element;
}

template <class T> template <class... arguments> T& mm_ring_queue<T>::emplace_front(arguments&&... values)
{
    if (element_count == slot_count) [[unlikely]]
        return grow_and_construct(true, std::forward<arguments>(values)...);
    const uint32_t slot = (head ? head : slot_count) - 1;
    T* element = construct(slots + slot, std::forward<arguments>(values)...);
    head = slot;
    ++element_count;
    return *element;
}

template <class T> T& mm_ring_queue<T>::append_slot()
{
    if (element_count == slot_count)
        set_capacity(grown_capacity());
    T* element = ::new (static_cast<void*>(slots + slot_of(element_count))) T;
    ++element_count;
    return *element;
}

// The new element is built before the old ones move, since the arguments may refer to one of them.
template <class T>
template <class... arguments>
T& mm_ring_queue<T>::grow_and_construct(bool in_front, arguments&&... values)
{
    alignas(T) unsigned char place[sizeof(T)];
    T* element = construct(place, std::forward<arguments>(values)...);
    set_capacity(grown_capacity());
    if (in_front)
        head = slot_count - 1;
    T* slot = slots + (in_front ? head : element_count);
    mm_relocate(slot, element);
    ++element_count;
    return *slot;
}

// Afterwards the elements begin at slot 0.
template <class T> void mm_ring_queue<T>::set_capacity(uint32_t n)
{
    static_assert(alignof(T) <= 16);
    mm_assert(n >= element_count);
    if (n == slot_count)
        return;
    if (mm_is_relocatable<T> && element_count <= slot_count - head)
    {
        // Resize in place with realloc, which avoids copying large blocks.
        if (head && element_count)
            std::memmove(static_cast<void*>(slots), static_cast<const void*>(slots + head), element_count * sizeof(T));
        slots = static_cast<T*>(mm_aligned_realloc(slots, n * sizeof(T)));
    }
    else
    {
        T* storage = static_cast<T*>(mm_aligned_alloc(n * sizeof(T)));
        for (uint32_t i = 0; i < element_count; ++i)
            mm_relocate(storage + i, slots + slot_of(i));
        mm_aligned_free(slots);
        slots = storage;
    }
    slot_count = n;
    head = 0;
}

template <class T> void mm_ring_queue<T>::shrink()
{
    const uint32_t enough = slot_count > 32 ? slot_count / 2 : 1;
    if (element_count < enough) [[unlikely]]
        set_capacity(element_count ? enough : 0);
}

template <class T> void mm_ring_queue<T>::close_gap(uint32_t i)
{
    const uint32_t last = element_count - 1;
    if constexpr (mm_is_relocatable<T>)
    {
        const uint32_t gap = slot_of(i);
        if (gap + (last - i) < slot_count)
        {
            std::memmove(static_cast<void*>(slots + gap), static_cast<const void*>(slots + gap + 1),
                         (last - i) * sizeof(T));
            return;
        }
    }
    for (; i < last; ++i)
        mm_relocate(slots + slot_of(i), slots + slot_of(i + 1));
}

// Removals make the queue consistent before they destroy the element, because its destructor may use the queue.
template <class T> T mm_ring_queue<T>::pop_front()
{
    T* slot = first_slot();
    T element(std::move(*slot));
    slot->~T();
    if (++head == slot_count)
        head = 0;
    --element_count;
    shrink();
    return element;
}

template <class T> void mm_ring_queue<T>::pop_back()
{
    take_at(element_count - 1);
}

template <class T> T mm_ring_queue<T>::take_at(uint32_t i)
{
    T* slot = slot_at(i);
    T element(std::move(*slot));
    slot->~T();
    close_gap(i);
    --element_count;
    shrink();
    return element;
}

template <class T> void mm_ring_queue<T>::remove_at_swap(uint32_t i)
{
    exchange(i, element_count - 1);
    pop_back();
}

template <class T> void mm_ring_queue<T>::exchange(uint32_t i, uint32_t j)
{
    if (i == j)
        return;
    alignas(T) unsigned char place[sizeof(T)];
    T* held = reinterpret_cast<T*>(place);
    mm_relocate(held, slots + slot_of(i));
    mm_relocate(slots + slot_of(i), slots + slot_of(j));
    mm_relocate(slots + slot_of(j), held);
}

template <class T> template <class value> bool mm_ring_queue<T>::remove_value(const value& v)
{
    for (uint32_t i = 0; i < element_count; ++i)
    {
        if ((*this)[i] == v)
        {
            remove_at(i);
            return true;
        }
    }
    return false;
}

template <class T> void mm_ring_queue<T>::delete_pointee(const T& element)
{
    static_assert(std::is_pointer_v<T>, "other elements release what they own by themselves");
    static_assert(sizeof(*element) > 0);
    delete element;
}

template <class T> void mm_ring_queue<T>::delete_all()
{
    for (const T& element : *this)
        delete_pointee(element);
    clear();
}

template <class T> void mm_ring_queue<T>::delete_at_swap(uint32_t i)
{
    exchange(i, element_count - 1);
    delete_back();
}

template <class T> void mm_ring_queue<T>::clear()
{
    if constexpr (!std::is_trivially_destructible_v<T>)
    {
        for (uint32_t i = 0; i < element_count; ++i)
            (*this)[i].~T();
    }
    element_count = 0;
    set_capacity(0);
}

#include "foundation/containers/ring_queue_order.h"
