#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/random.h"
#include "foundation/string.h"

#include <gtest/gtest.h>

#include <deque>

static mm_ring_queue<int> numbers(int first, int count)
{
    mm_ring_queue<int> queue;
    for (int i = first; i < first + count; ++i)
        queue.push_back(i);
    return queue;
}

// A full queue of 32 whose elements 0 to 31 begin at slot 20 of the storage.
template <class T> static mm_ring_queue<T> wrapped(T (*make)(int))
{
    mm_ring_queue<T> queue;
    for (int i = 0; i < 20; ++i)
        queue.push_back(make(-1));
    for (int i = 0; i < 12; ++i)
        queue.push_back(make(i));
    for (int i = 12; i < 32; ++i)
    {
        queue.pop_front();
        queue.push_back(make(i));
    }
    return queue;
}

TEST(ring_queue, capacity_doubles_when_full_and_halves_below_half)
{
    mm_ring_queue<int> queue = numbers(0, 1);
    EXPECT_EQ(queue.capacity(), 32u);
    queue = numbers(0, 33);
    EXPECT_EQ(queue.capacity(), 64u);
    queue.pop_back();
    EXPECT_EQ(queue.capacity(), 64u); // 32 left are not below half
    queue.pop_front();
    EXPECT_EQ(queue.capacity(), 32u);
    EXPECT_EQ(queue, numbers(1, 31));
    while (queue.size() > 1)
        queue.pop_front();
    EXPECT_EQ(queue.capacity(), 32u);
    queue.pop_front();
    EXPECT_EQ(queue.capacity(), 0u);

    queue = numbers(0, 16);
    queue.set_capacity(125);
    for (uint32_t capacity : {62u, 31u, 31u})
    {
        queue.pop_front();
        EXPECT_EQ(queue.capacity(), capacity);
    }
    EXPECT_EQ(queue, numbers(3, 13));
}

TEST(ring_queue, keeps_its_order_when_a_wrapped_one_grows)
{
    mm_ring_queue<int> plain = wrapped<int>([](int i) { return i; });
    plain.push_back(32);
    EXPECT_EQ(plain, numbers(0, 33));

    // These point into themselves, so their bytes alone must not be moved.
    mm_ring_queue<std::string> strings = wrapped<std::string>([](int i) { return std::to_string(i); });
    strings.push_back("32");
    for (int i = 0; i <= 32; ++i)
        EXPECT_EQ(strings[i], std::to_string(i));
}

TEST(ring_queue, arguments_may_be_elements_of_the_queue)
{
    mm_ring_queue<std::string> queue;
    for (int i = 0; i < 32; ++i)
        queue.push_back(std::string(40, 'a' + i));
    queue.push_back(queue[5]);
    EXPECT_EQ(queue.back(), queue[5]);
    queue.set_capacity(33);
    queue.push_front(queue[6]);
    EXPECT_EQ(queue.front(), queue[7]);
    EXPECT_TRUE(queue.remove_value(queue[1]));
    EXPECT_EQ(queue.size(), 33u);
}

// Compares random operations against std::deque, with a relocatable, a non-relocatable and an instance-counting element
// type.
template <class T> static void compare_with_deque(T (*make)(int))
{
    uint32_t seed = 1;
    mm_ring_queue<T> queue;
    std::deque<T> expected;
    for (int step = 0; step < 20'000; ++step)
    {
        const bool filling = step / 500 % 2 == 0;
        const uint32_t position = expected.empty() ? 0 : random_lcg_next(seed) % expected.size();
        const int action = random_lcg_next(seed) % 10;
        const T value = make(step);
        if (expected.empty() || action < (filling ? 6 : 3))
        {
            if (action % 2)
            {
                EXPECT_EQ(queue.push_back(value), value);
                expected.push_back(value);
            }
            else
            {
                EXPECT_EQ(queue.push_front(value), value);
                expected.push_front(value);
            }
        }
        else if (action == 6)
        {
            EXPECT_EQ(queue.pop_front(), expected.front());
            expected.pop_front();
        }
        else if (action == 7)
        {
            queue.pop_back();
            expected.pop_back();
        }
        else if (action == 8)
        {
            queue.remove_at_swap(position);
            expected[position] = expected.back();
            expected.pop_back();
        }
        else
        {
            EXPECT_EQ(queue.take_at(position), expected[position]);
            expected.erase(expected.begin() + position);
        }
        ASSERT_EQ(queue.size(), expected.size());
        ASSERT_TRUE(std::equal(queue.begin(), queue.end(), expected.begin())) << "step " << step;
    }
}

TEST(ring_queue, matches_std_deque)
{
    compare_with_deque<int>([](int i) { return i; });
    compare_with_deque<mm_string>([](int i) { return mm_string::from_int(i, "%d"); });
    compare_with_deque<std::string>([](int i) { return std::to_string(i); });
}

TEST(ring_queue, destroys_each_element_once)
{
    const mm_shared_ptr<int> counted(new int(1));
    {
        mm_ring_queue<mm_shared_ptr<int>> queue;
        for (int i = 0; i < 100; ++i)
            queue.push_back(counted);
        queue.remove_at(3);
        queue.pop_back();
        queue.pop_front();
        queue.remove_at_swap(0);
        const mm_ring_queue<mm_shared_ptr<int>> copy = queue;
        EXPECT_EQ(counted.owner_count(), 1 + 2 * 96);
        queue.clear();
        EXPECT_EQ(counted.owner_count(), 1 + 96);
    }
    EXPECT_EQ(counted.owner_count(), 1);
}

TEST(ring_queue, a_value_that_is_not_there_changes_nothing)
{
    mm_ring_queue<int> queue = numbers(0, 3);
    queue.set_capacity(1000);
    EXPECT_FALSE(queue.remove_value(7));
    EXPECT_EQ(queue.capacity(), 1000u);
    EXPECT_TRUE(queue.remove_value(1));
    EXPECT_EQ(queue, (mm_ring_queue<int>{0, 2}));
}

TEST(ring_queue, deletes_owned_pointers)
{
    struct record
    {
        explicit record(int& counter) : alive(counter) { ++alive; }
        ~record() { --alive; }
        int& alive;
    };
    int alive = 0;
    mm_ring_queue<record*> queue;
    for (int i = 0; i < 10; ++i)
        queue.push_back(new record(alive));
    record* last = queue.back();
    queue.delete_at_swap(4);
    EXPECT_EQ(queue[4], last);
    queue.delete_at(2);
    queue.delete_front();
    queue.delete_back();
    EXPECT_EQ(alive, 6);
    queue.push_back(nullptr);
    queue.delete_all();
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(queue.capacity(), 0u);
}

static e_sort_compare_result ascending(int a, int b)
{
    return a < b   ? e_sort_compare_result::before
           : a > b ? e_sort_compare_result::after
                   : e_sort_compare_result::equivalent;
}

TEST(ring_queue, sorts_the_logical_sequence)
{
    uint32_t seed = 5;
    for (int count : {0, 1, 2, 3, 31, 1000, 70'000})
    {
        mm_ring_queue<int> queue = count == 31 ? wrapped<int>([](int i) { return i * 7 % 32; }) : mm_ring_queue<int>();
        while (static_cast<int>(queue.size()) < count)
            queue.push_back(random_lcg_next(seed) % (count / 2 + 1));
        std::vector<int> expected(queue.begin(), queue.end());
        std::sort(expected.begin(), expected.end());
        queue.sort(ascending);
        EXPECT_TRUE(std::equal(queue.begin(), queue.end(), expected.begin(), expected.end())) << count;
    }
}

TEST(ring_queue, sorting_ends_in_bounds_whatever_the_comparator_says)
{
    for (e_sort_compare_result always :
         {e_sort_compare_result::before, e_sort_compare_result::after, e_sort_compare_result::equivalent})
    {
        mm_ring_queue<int> queue = numbers(0, 2000);
        queue.sort([=](int, int) { return always; });
        queue.sort(ascending);
        EXPECT_EQ(queue, numbers(0, 2000));
    }
}

TEST(ring_queue, sorts_a_range_by_a_key)
{
    uint32_t seed = 5;
    mm_ring_queue<float> queue;
    for (int i = 0; i < 1000; ++i)
        queue.push_back(static_cast<float>(random_lcg_next(seed) % 100));
    std::vector<float> expected(queue.begin(), queue.end());
    std::sort(expected.begin() + 1, expected.end() - 1, std::greater<float>());
    queue.sort_by_key(1, 998, [](float value) { return -value; });
    EXPECT_TRUE(std::equal(queue.begin(), queue.end(), expected.begin()));
}

TEST(ring_queue, sorted_set_has_no_duplicates)
{
    mm_ring_queue<int> queue;
    uint32_t position = 0;
    EXPECT_FALSE(queue.find_sorted(5, position));
    for (int value : {5, 1, 9, 5, 3, 1, 9})
        queue.insert_sorted_unique(value);
    EXPECT_EQ(queue, (mm_ring_queue<int>{1, 3, 5, 9}));
    for (int value : {0, 2, 4, 6, 10})
        EXPECT_FALSE(queue.contains_sorted(value)) << value;
    for (uint32_t i = 0; i < 4; ++i)
        EXPECT_TRUE(queue.find_sorted(queue[i], position) && position == i);
}

TEST(ring_queue, heap_gives_the_smallest_first_also_after_a_key_was_lowered)
{
    const auto key = [](const float* cost) { return *cost; };
    uint32_t seed = 3;
    std::vector<float> costs(500);
    mm_ring_queue<float*> heap;
    for (float& cost : costs)
    {
        cost = static_cast<float>(random_lcg_next(seed));
        heap.heap_push(&cost, key);
    }
    for (int i = 0; i < 20; ++i)
    {
        costs[i * 25] /= 100;
        for (uint32_t child : {1, 2})
            while (!heap.heap_fix(0, child, key))
            {
            }
    }
    std::vector<float> popped;
    while (!heap.empty())
        popped.push_back(*heap.heap_pop(key));
    std::sort(costs.begin(), costs.end());
    EXPECT_EQ(popped, costs);
}
