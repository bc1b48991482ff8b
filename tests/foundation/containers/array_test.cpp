#include "foundation/containers/array.h"
#include "foundation/containers/block_pool.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/string.h"

#include <gtest/gtest.h>

TEST(array, another_size_gives_new_elements_and_the_same_size_keeps_them)
{
    const mm_shared_ptr<int> counted(new int(1));
    mm_array<mm_shared_ptr<int>> array(3);
    for (mm_shared_ptr<int>& element : array)
        element = counted;
    array.resize(3);
    EXPECT_EQ(counted.owner_count(), 4);
    const mm_array<mm_shared_ptr<int>> copy = array;
    EXPECT_EQ(counted.owner_count(), 7);
    array.resize(5);
    EXPECT_EQ(counted.owner_count(), 4);
    EXPECT_EQ(array, (mm_array<mm_shared_ptr<int>>(5)));
    array.resize(0);
    EXPECT_EQ(array.data(), nullptr);

    mm_array<int> numbers(1000);
    numbers[999] = 1;
    numbers.resize(1001);
    EXPECT_EQ(std::count(numbers.begin(), numbers.end(), 0), 1001);
}

namespace
{
struct tracked
{
    explicit tracked(int& counter) : alive(counter) { ++alive; }
    ~tracked() { --alive; }
    int& alive;
};
} // namespace

TEST(shared_ptr, last_pointer_destroys_the_object)
{
    int alive = 0;
    mm_shared_ptr<tracked> first(new tracked(alive));
    {
        mm_shared_ptr<tracked> second = first;
        second = second;
        second.assign(first);
        EXPECT_EQ(first.owner_count(), 2);
        first.release();
        EXPECT_EQ(alive, 1);
        EXPECT_FALSE(first);
        first.acquire(second.holder());
        first.acquire(second.holder());
        EXPECT_EQ(second.owner_count(), 2);
        second.reset(new tracked(alive));
        EXPECT_EQ(alive, 2);
        EXPECT_EQ(second.owner_count(), 1);
    }
    EXPECT_EQ(alive, 1);
    first.acquire(nullptr);
    EXPECT_EQ(alive, 0);
    first.reset(nullptr);
    EXPECT_EQ(first.get(), nullptr);
}

TEST(shared_ptr, can_be_assigned_from_a_member_of_its_own_object)
{
    struct link
    {
        mm_shared_ptr<link> next;
    };
    mm_shared_ptr<link> head(new link);
    head->next = mm_shared_ptr<link>(new link);
    head = head->next; // destroys the object that holds the right-hand side
    EXPECT_EQ(head.owner_count(), 1);
    EXPECT_FALSE(head->next);
}

TEST(block_pool, records_stay_in_place_until_all_are_cleared)
{
    struct node
    {
        double cost;
        int steps = 7;
    };
    mm_block_pool<node> pool;
    for (int round = 0; round < 2; ++round)
    {
        std::vector<node*> nodes;
        for (int i = 0; i < 33 * 32; ++i)
        {
            nodes.push_back(pool.allocate());
            nodes.back()->cost = i;
        }
        for (int i = 0; i < 33 * 32; ++i)
            ASSERT_TRUE(nodes[i]->cost == i && nodes[i]->steps == 7) << i;
        EXPECT_EQ(pool.block_count(), 33u);
        EXPECT_EQ(pool.live_count(), 33u * 32);
        pool.clear();
        EXPECT_EQ(pool.block_count() + pool.live_count(), 0u);
    }
}
