#include "physics/library/physics_world.h"

#include <random>
#include <vector>

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <gtest/gtest.h>

namespace
{
struct logged_algorithm final : btCollisionAlgorithm
{
    logged_algorithm(int id, std::vector<int>& freed) : id(id), freed(freed) {}
    ~logged_algorithm() override { freed.push_back(id); }

    void processCollision(const btCollisionObjectWrapper*, const btCollisionObjectWrapper*, const btDispatcherInfo&,
                          btManifoldResult*) override
    {
    }
    btScalar calculateTimeOfImpact(btCollisionObject*, btCollisionObject*, const btDispatcherInfo&,
                                   btManifoldResult*) override
    {
        return 1;
    }
    void getAllContactManifolds(btManifoldArray&) override {}

    const int id;
    std::vector<int>& freed;
};
} // namespace

// The order of the pairs and of their contacts decides the order in which the solver handles them.
TEST(pair_cache, removes_objects_in_the_same_order_as_the_library)
{
    constexpr int object_count = 40, rounds = 200, pairs_per_round = 60;
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btBroadphaseProxy objects[object_count];
    for (int i = 0; i < object_count; ++i)
    {
        objects[i].m_uniqueId = i + 1;
        objects[i].m_collisionFilterGroup = objects[i].m_collisionFilterMask = 1;
    }
    mm_pair_cache ours;
    btHashedOverlappingPairCache theirs;
    btHashedOverlappingPairCache* const caches[] = {&ours, &theirs};
    std::vector<int> freed[2];
    std::mt19937 random(7);
    const auto pick = [&] { return static_cast<int>(random() % object_count); };
    for (int round = 0; round < rounds; ++round)
    {
        for (int i = 0; i < pairs_per_round; ++i)
        {
            const int a = pick(), b = pick();
            if (a == b || ours.findPair(&objects[a], &objects[b]))
                continue;
            for (btHashedOverlappingPairCache* const cache : caches)
                cache->addOverlappingPair(&objects[a], &objects[b])->m_algorithm =
                    new (dispatcher.allocateCollisionAlgorithm(sizeof(logged_algorithm)))
                        logged_algorithm(round * pairs_per_round + i, freed[cache == &theirs]);
        }
        btBroadphaseProxy* const removed = &objects[pick()];
        for (btOverlappingPairCache* const cache : caches)
        {
            if (round % 2)
                cache->cleanProxyFromPairs(removed, &dispatcher);
            cache->removeOverlappingPairsContainingProxy(removed, &dispatcher);
        }
        ASSERT_EQ(freed[0], freed[1]);
        ASSERT_EQ(ours.getNumOverlappingPairs(), theirs.getNumOverlappingPairs());
        for (int i = 0; i < ours.getNumOverlappingPairs(); ++i)
        {
            const btBroadphasePair &own = ours.getOverlappingPairArray()[i],
                                   &other = theirs.getOverlappingPairArray()[i];
            ASSERT_TRUE(own.m_pProxy0 == other.m_pProxy0 && own.m_pProxy1 == other.m_pProxy1);
        }
    }
    EXPECT_GT(freed[0].size(), 1000u);
    for (int i = 0; i < object_count; ++i)
        for (btOverlappingPairCache* const cache : caches)
            cache->removeOverlappingPairsContainingProxy(&objects[i], &dispatcher);
}
