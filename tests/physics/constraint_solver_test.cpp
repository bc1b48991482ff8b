#include "physics/library/constraint_solver.h"
#include "physics/library/physics_world.h"

#include <memory>
#include <random>
#include <vector>

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletDynamics/ConstraintSolver/btHingeConstraint.h>
#include <BulletDynamics/ConstraintSolver/btSliderConstraint.h>
#include <BulletDynamics/Dynamics/btDiscreteDynamicsWorld.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

#include <gtest/gtest.h>

namespace
{
// Piles of boxes on the ground, of which many are joined, some of them to the ground or with a motor.
class heap
{
public:
    explicit heap(btConstraintSolver& solver) : world(&dispatcher, &broadphase, &solver, &configuration)
    {
        std::mt19937 random(3);
        const auto draw = [&](btScalar limit)
        { return std::uniform_real_distribution<btScalar>(-limit, limit)(random); };
        add({0, -1, 0}, ground_shape, 0);
        for (int i = 0; i < 120; ++i)
        {
            const btVector3 pile(i / 6 * 5.0, 1 + i % 6 * 1.3, 0);
            add(pile + btVector3(draw(0.3), draw(0.1), draw(0.3)), box, 1 + std::abs(draw(100)));
            btRigidBody &last = *bodies.back(), &other = **(bodies.end() - 2);
            last.setAngularVelocity({draw(2), draw(2), draw(2)});
            btTransform frame = btTransform::getIdentity();
            frame.setOrigin({draw(0.5), draw(0.5), draw(0.5)});
            btTransform other_frame = frame;
            other_frame.setOrigin(other.getWorldTransform().inverse() * (last.getWorldTransform() * frame.getOrigin()));
            if (i % 6 != 0 && i % 3 == 1)
            {
                auto hinge = std::make_unique<btHingeConstraint>(last, other, frame, other_frame);
                hinge->setLimit(-0.2, 0.3);
                hinge->enableAngularMotor(i % 2 == 0, 3, 0.5);
                joints.push_back(std::move(hinge));
            }
            else if (i % 5 == 0)
                joints.push_back(std::make_unique<btSliderConstraint>(last, i % 2 ? other : *bodies[0], frame,
                                                                      i % 2 ? other_frame : frame, true));
        }
        for (const auto& joint : joints)
            world.addConstraint(joint.get());
    }
    ~heap()
    {
        for (const auto& joint : joints)
            world.removeConstraint(joint.get());
        for (const auto& body : bodies)
            world.removeRigidBody(body.get());
    }

    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btDiscreteDynamicsWorld world;
    btBoxShape ground_shape{btVector3(500, 1, 500)}, box{btVector3(0.5, 0.5, 0.5)};
    std::vector<std::unique_ptr<btRigidBody>> bodies;
    std::vector<std::unique_ptr<btTypedConstraint>> joints;

private:
    void add(const btVector3& place, btBoxShape& shape, btScalar mass)
    {
        btVector3 inertia(0, 0, 0);
        shape.calculateLocalInertia(mass, inertia);
        bodies.push_back(std::make_unique<btRigidBody>(mass, nullptr, &shape, inertia));
        bodies.back()->setWorldTransform(btTransform(btQuaternion::getIdentity(), place));
        world.addRigidBody(bodies.back().get());
    }
};
} // namespace

TEST(constraint_solver, moves_bodies_exactly_as_bullet_does)
{
    btSequentialImpulseConstraintSolver original;
    mm_constraint_solver faster;
    heap expected(original), actual(faster);
    for (int step = 0; step < 300; ++step)
    {
        expected.world.stepSimulation(1.0 / 180, 1, 1.0 / 180);
        actual.world.stepSimulation(1.0 / 180, 1, 1.0 / 180);
        for (size_t i = 0; i < expected.bodies.size(); ++i)
            ASSERT_EQ(actual.bodies[i]->getWorldTransform(), expected.bodies[i]->getWorldTransform())
                << "body " << i << " in step " << step;
        for (size_t i = 0; i < expected.joints.size(); ++i)
            ASSERT_EQ(actual.joints[i]->getAppliedImpulse(), expected.joints[i]->getAppliedImpulse()) << i;
    }
    EXPECT_GT(expected.dispatcher.getNumManifolds(), 50);
}

TEST(constraint_solver, keeps_a_broken_body_from_breaking_others)
{
    mm_constraint_solver solver;
    heap piles(solver);
    piles.bodies[1]->setLinearVelocity({NAN, 0, 0});
    for (int step = 0; step < 10; ++step)
        piles.world.stepSimulation(1.0 / 180, 1, 1.0 / 180);
    EXPECT_FALSE(std::isnan(piles.bodies[100]->getLinearVelocity().length()));
}

TEST(island_solver, moves_equal_islands_alike_on_both_threads)
{
    btDefaultCollisionConfiguration configuration;
    mm_collision_dispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    mm_constraint_solver solver;
    btBoxShape box{btVector3(0.5, 0.5, 0.5)};
    mm_physics_world world(&dispatcher, &broadphase, &solver, &configuration);
    constexpr int chain_count = 60, length = 10;
    btRigidBody anchor(0, nullptr, &box); // of every second chain; a solver writes to kinematic bodies, too
    anchor.setCollisionFlags(btCollisionObject::CF_KINEMATIC_OBJECT);
    world.addRigidBody(&anchor, /*group*/ 1, /*mask*/ 0);
    std::vector<std::unique_ptr<btRigidBody>> bodies;
    std::vector<std::unique_ptr<btTypedConstraint>> joints;
    for (int i = 0; i < chain_count * length; ++i) // the chains hang in the same place and don't collide
    {
        btVector3 inertia;
        box.calculateLocalInertia(1 + i % length, inertia);
        bodies.push_back(std::make_unique<btRigidBody>(1 + i % length, nullptr, &box, inertia));
        btRigidBody& body = *bodies.back();
        body.setWorldTransform(btTransform(btQuaternion::getIdentity(), btVector3(i % length, 0, 0)));
        world.addRigidBody(&body, /*group*/ 1, /*mask*/ 0);
        const btVector3 left(-0.5, 0, 0), right(0.5, 0, 0), axis(0, 0, 1);
        joints.push_back(i % (2 * length) == 0 ? std::make_unique<btHingeConstraint>(body, left, axis)
                         : i % length == 0
                             ? std::make_unique<btHingeConstraint>(anchor, body, left, left, axis, axis)
                             : std::make_unique<btHingeConstraint>(*bodies[i - 1], body, right, left, axis, axis));
        world.addConstraint(joints.back().get());
    }
    uint64_t helper_time = 0;
    for (int step = 0; step < 60 || (helper_time == 0 && step < 10000); ++step)
    {
        world.stepSimulation(1.0 / 180, 1, 1.0 / 180);
        helper_time += world.take_helper_time();
    }
    for (int i = 2 * length; i < chain_count * length; ++i)
        ASSERT_EQ(bodies[i]->getWorldTransform(), bodies[i % (2 * length)]->getWorldTransform()) << "body " << i;
    for (const int end : {length - 1, 2 * length - 1})
        EXPECT_LT(bodies[end]->getWorldTransform().getOrigin().y(), -0.1);
    EXPECT_GT(helper_time, 0u);

    for (const auto& joint : joints)
        world.removeConstraint(joint.get());
    for (const auto& body : bodies)
        world.removeRigidBody(body.get());
    world.removeRigidBody(&anchor);
}
