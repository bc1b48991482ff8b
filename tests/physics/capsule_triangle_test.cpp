#include "physics/library/capsule_triangle.h"

#include <random>

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/CollisionDispatch/btCollisionDispatcher.h>
#include <BulletCollision/CollisionDispatch/btCollisionObjectWrapper.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionDispatch/btManifoldResult.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btTriangleShape.h>

#include <gtest/gtest.h>

TEST(capsule_triangle, finds_the_same_contacts_as_the_search_for_any_shapes)
{
    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher(&configuration);
    btCollisionAlgorithmCreateFunc& general =
        *configuration.getCollisionAlgorithmCreateFunc(CAPSULE_SHAPE_PROXYTYPE, TRIANGLE_SHAPE_PROXYTYPE);
    mm_capsule_triangle_create_func exact(general);
    std::mt19937 random(5);
    const auto draw = [&](btScalar limit) { return std::uniform_real_distribution<btScalar>(-limit, limit)(random); };
    const auto draw_vector = [&](btScalar limit) { return btVector3(draw(limit), draw(limit), draw(limit)); };

    btCapsuleShape upright(0.3, 1.1);
    btCapsuleShapeZ lying(0.5, 2);
    int found = 0;
    for (int i = 0; i < 20000; ++i)
    {
        btCollisionObject body, mesh;
        body.setCollisionShape(i % 2 ? &upright : &lying);
        const btVector3 place(5000, 20, -3000); // far from the origin, as islands are
        body.setWorldTransform(btTransform(btQuaternion(draw(3), draw(0.5), draw(0.5)), place + draw_vector(2)));
        mesh.setWorldTransform(btTransform(btQuaternion(draw(3), draw(3), draw(3)), place));
        btTriangleShape triangle(draw_vector(3), draw_vector(3), draw_vector(3));
        triangle.setMargin(0.04);
        mesh.setCollisionShape(&triangle);
        const btCollisionObjectWrapper first(nullptr, body.getCollisionShape(), &body, body.getWorldTransform(), -1,
                                             -1),
            second(nullptr, &triangle, &mesh, mesh.getWorldTransform(), 0, 0);
        const auto collide = [&](btCollisionAlgorithmCreateFunc& method)
        {
            btCollisionAlgorithmConstructionInfo info(&dispatcher, 1);
            info.m_manifold = dispatcher.getNewManifold(&body, &mesh);
            btManifoldResult result(&first, &second);
            btCollisionAlgorithm* const algorithm = method.CreateCollisionAlgorithm(info, &first, &second);
            algorithm->processCollision(&first, &second, {}, &result);
            algorithm->~btCollisionAlgorithm();
            dispatcher.freeCollisionAlgorithm(algorithm);
            std::vector<btManifoldPoint> points;
            for (int j = 0; j < info.m_manifold->getNumContacts(); ++j)
                points.push_back(info.m_manifold->getContactPoint(j));
            dispatcher.releaseManifold(info.m_manifold);
            return points;
        };
        const std::vector<btManifoldPoint> expected = collide(general), actual = collide(exact);
        ASSERT_EQ(actual.size(), expected.size()) << i;
        found += static_cast<int>(actual.size());
        for (size_t j = 0; j < actual.size(); ++j)
        {
            ASSERT_NEAR(actual[j].getDistance(), expected[j].getDistance(), 1e-5) << i;
            ASSERT_NEAR((actual[j].m_normalWorldOnB - expected[j].m_normalWorldOnB).length(), 0, 1e-3) << i;
            ASSERT_NEAR((actual[j].getPositionWorldOnB() - expected[j].getPositionWorldOnB()).length(), 0, 1e-3) << i;
        }
    }
    EXPECT_GT(found, 1000);
}
