// The engine's string (mm_string) and byte buffer (mm_buffer).
#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <iterator>
#include <string>
#include <string_view>

#include "foundation/containers/aligned_memory.h"

template <class T> class mm_ring_queue;

// UTF-16 text, for the few interfaces that ask for it.
using mm_wstring = std::u16string;

template <class T>
concept mm_text = std::is_convertible_v<const T&, std::string_view>;

// The smallest power of two that is at least 32 and at least `size`.
uint32_t mm_string_capacity_for(uint32_t size);

// A byte string, UTF-8 by convention, that owns a heap block and ends in a zero byte. The block is as large as
// mm_string_capacity_for(length + 1) says, so it also shrinks. Positions and counts must lie within the string.
// Arguments may be parts of the string itself.
class mm_string
{
public:
    mm_string() { set_length(0); }
    mm_string(const char* text); // null gives the empty string
    template <mm_text text>
    requires(!std::is_convertible_v<const text&, const char*> && !std::is_same_v<text, mm_string>)
        mm_string(const text& other)
        : mm_string(std::string_view(other), 0)
    {
    }
    mm_string(const mm_string& other) : mm_string(other.view(), 0) {}
    mm_string(mm_string&& other) noexcept { swap(other); }
    mm_string& operator=(const mm_string& other) { return assign(other), *this; }
    mm_string& operator=(mm_string&& other) noexcept { return swap(other), *this; }
    mm_string& operator=(const char* text) { return assign(text), *this; }
    ~mm_string() { mm_aligned_free(block); }

    void assign(const mm_string& other); // also copies a capacity set with reserve
    void assign(const char* text) { assign(std::string_view(text)); }
    void assign(std::string_view text);

    const char* c_str() const { return block ? block : ""; }
    char* data() { return block; }
    const char* data() const { return c_str(); }
    uint32_t length() const { return text_length; }
    uint32_t size() const { return text_length; }
    uint32_t capacity() const { return block_size; }
    bool empty() const { return text_length == 0; }
    std::string_view view() const { return {c_str(), text_length}; }
    operator std::string_view() const { return view(); }
    char& operator[](uint32_t i) { return block[i]; }
    char operator[](uint32_t i) const { return block[i]; }
    char* begin() { return block; }
    char* end() { return block + text_length; }
    const char* begin() const { return c_str(); }
    const char* end() const { return c_str() + text_length; }

    void resize(uint32_t n) { set_length(n); } // new bytes are left unset
    void reserve(uint32_t size);               // `size` includes the terminator; lasts until the next change

    bool equals(std::string_view other) const { return view() == other; }
    bool equals(const char* other) const { return std::strcmp(c_str(), other) == 0; }

    // These return a new string.
    mm_string concat(std::string_view rhs) const;
    mm_string substr(uint32_t start, int32_t count = -1) const; // -1: up to the end
    mm_string replace_all(std::string_view find, std::string_view replacement) const;
    mm_string keep_chars(std::string_view allowed) const;
    mm_string remove_chars(std::string_view removed) const;
    mm_string to_lower() const; // ASCII letters only, as to_upper
    mm_string to_upper() const;
    mm_string trim_right() const; // spaces only

    // These change the string.
    void append(std::string_view rhs);
    void append_char(char c)
    {
        set_length(text_length + 1);
        block[text_length - 1] = c;
    }
    void append_utf8(uint32_t code_point); // nothing for one above 0x1FFFFF
    void insert_char(char c, uint32_t position);
    void erase_char(uint32_t position);
    void pop_back() { set_length(text_length - 1); }
    mm_string& operator+=(std::string_view rhs) { return append(rhs), *this; }
    mm_string& operator+=(char c) { return append_char(c), *this; }

    // Appends the pieces between the delimiters to `out`, empty ones too: one more than there are delimiters.
    void split(std::string_view delimiter, mm_ring_queue<mm_string>& out) const;

    // Position of the last `needle` that lies within all but the last `from_end` bytes, or -1.
    int32_t find_last(std::string_view needle, uint32_t from_end = 0) const;

    // A printf format with one conversion. Integers are passed as 32 bits, for "%d" and "%u" alike.
    static mm_string from_float(float value, const char* format);
    static mm_string from_int(int32_t value, const char* format);

    // Malformed sequences become U+FFFD. Both stop at the first zero.
    mm_wstring to_wstring() const;
    void assign_wstring(const mm_wstring& text);

    // Accepts overlong forms; rejects surrogates, stray bytes and truncated sequences.
    bool is_valid_utf8() const;
    void remove_malformed_utf8(); // overlong forms too, since other programs reject them

    template <mm_text text> friend bool operator==(const mm_string& a, const text& b) { return a.equals(b); }
    template <mm_text text> friend std::strong_ordering operator<=>(const mm_string& a, const text& b)
    {
        return a.view() <=> std::string_view(b);
    }

private:
    mm_string(std::string_view text, int) { assign(text); }
    void set_length(uint32_t n)
    {
        const uint32_t wanted = mm_string_capacity_for(n + 1);
        if (wanted != block_size)
            set_capacity(wanted);
        text_length = n;
        block[n] = 0;
    }
    void set_capacity(uint32_t n);
    void swap(mm_string& other) noexcept
    {
        std::swap(block, other.block);
        std::swap(text_length, other.text_length);
        std::swap(block_size, other.block_size);
    }

    // Only a string that was moved from has no block.
    char* block = nullptr;
    uint32_t text_length = 0;
    uint32_t block_size = 0;
};

template <> inline constexpr bool mm_is_relocatable<mm_string> = true;

inline uint32_t mm_string_capacity_for(uint32_t size)
{
    return size <= 32 ? 32 : 1u << (32 - __builtin_clz(size - 1));
}

template <mm_text left, mm_text right>
requires(std::is_same_v<left, mm_string> || std::is_same_v<right, mm_string>) mm_string operator+(const left& a,
                                                                                                  const right& b)
{
    mm_string sum(a);
    sum.append(b);
    return sum;
}

template <> struct std::hash<mm_string>
{
    size_t operator()(const mm_string& text) const noexcept { return std::hash<std::string_view>()(text.view()); }
};

// A position in a UTF-8 string.
struct mm_utf8_iterator
{
    const mm_string* text;
    uint32_t index;

    // Decodes the code point that starts at the index. Bytes past the end count as 0.
    uint32_t get_code_point() const;
};

// An output iterator that appends to a string.
class mm_string_inserter
{
public:
    using iterator_category = std::output_iterator_tag;
    using value_type = void;
    using difference_type = std::ptrdiff_t;
    using pointer = void;
    using reference = void;

    explicit mm_string_inserter(mm_string& text) : target(&text) {}

    void put(char c) { target->append_char(c); }

    mm_string_inserter& operator=(char c) { return put(c), *this; }
    mm_string_inserter& operator*() { return *this; }
    mm_string_inserter& operator++() { return *this; }
    mm_string_inserter& operator++(int) { return *this; }

private:
    mm_string* target;
};

// An owned block of bytes.
struct mm_buffer
{
    uint8_t* data = nullptr; // null when size is 0
    uint32_t size = 0;

    mm_buffer() = default;
    mm_buffer(const void* bytes, uint32_t count) { assign(bytes, count); }
    mm_buffer(const mm_buffer& other) { assign(other); }
    mm_buffer(mm_buffer&& other) noexcept { swap(other); }
    mm_buffer& operator=(const mm_buffer& other) { return assign(other), *this; }
    mm_buffer& operator=(mm_buffer&& other) noexcept;
    ~mm_buffer() { free(); }

    void free();
    void assign(const mm_buffer& source) { assign(source.data, source.size); }
    void assign(const void* bytes, uint32_t count);
    void resize(uint32_t count); // keeps the bytes that fit; new ones are 0
    void swap(mm_buffer& other) noexcept;

    bool empty() const { return size == 0; }
    uint8_t* begin() { return data; }
    uint8_t* end() { return data + size; }
    const uint8_t* begin() const { return data; }
    const uint8_t* end() const { return data + size; }

    friend bool operator==(const mm_buffer& a, const mm_buffer& b)
    {
        return a.size == b.size && (a.size == 0 || std::memcmp(a.data, b.data, a.size) == 0);
    }
};

template <> inline constexpr bool mm_is_relocatable<mm_buffer> = true;
