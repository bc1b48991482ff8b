// Compares a tick of the physics world against Bullet stepping the same scene directly.
#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>
#include <BulletCollision/CollisionDispatch/btDefaultCollisionConfiguration.h>
#include <BulletCollision/CollisionShapes/btBoxShape.h>
#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

#include <memory>
#include <vector>

#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "ratio.h"

namespace
{

size_t allocations = 0;

struct scene
{
    const char* name;
    int boxes;
    double height; // of the lowest boxes; the floor's top is at 0
    bool keep_awake;

    mm_vec3d position(int i) const { return {i % 100 * 1.5, height, i / 100 * 1.5}; }
};

constexpr float mass = 1;
constexpr mm_vec3 half_extents = {0.5f, 0.5f, 0.5f};
constexpr mm_vec3 floor_half_extents = {500, 0.5f, 500};
constexpr float tick = 1 / 60.0f;
constexpr float substep = 1 / 180.0f;
constexpr size_t max_allocations = 3; // each substep hands a part of its work to the solver's thread

struct our_world
{
    explicit our_world(const scene& scene)
    {
        physics.init(nullptr, nullptr);
        physics.create_box({0, -0.5, 0}, floor_half_extents, 0, 0, 0, false, false);
        for (int i = 0; i < scene.boxes; ++i)
            first = physics.create_box(scene.position(i), half_extents, mass, 0, 0, false, scene.keep_awake);
    }

    void run()
    {
        physics.apply_commands();
        physics.step(tick, substep);
        physics.sync_from_world();
    }

    double height() const { return first->transform.columns[3].xyz.y; }

    mm_physics_scene physics;
    const mm_physics_scene_object_box* first = nullptr;
};

struct bare_world
{
    explicit bare_world(const scene& scene)
    {
        world.setGravity({0, -10, 0});
        world.setForceUpdateAllAabbs(false);
        world.getSolverInfo().m_linearSlop = 0.05f;
        add({0, 0, 0}, half_extents, 0, false);
        add({0, -0.5, 0}, floor_half_extents, 0, false);
        for (int i = 0; i < scene.boxes; ++i)
            add(scene.position(i), half_extents, mass, scene.keep_awake);
    }

    ~bare_world()
    {
        for (const auto& body : bodies)
            world.removeRigidBody(body.get());
    }

    void add(const mm_vec3d& position, const mm_vec3& half, float body_mass, bool keep_awake)
    {
        shapes.push_back(std::make_unique<btBoxShape>(btVector3(half.x, half.y, half.z)));
        btVector3 inertia(0, 0, 0);
        if (body_mass > 0)
            shapes.back()->calculateLocalInertia(body_mass, inertia);
        btRigidBody::btRigidBodyConstructionInfo info(body_mass, nullptr, shapes.back().get(), inertia);
        info.m_startWorldTransform.setOrigin({position.x, position.y, position.z});
        bodies.push_back(std::make_unique<btRigidBody>(info));
        bodies.back()->setSleepingThresholds(0.4, 0.5);
        if (keep_awake)
            bodies.back()->setActivationState(DISABLE_DEACTIVATION);
        world.addRigidBody(bodies.back().get(), body_mass > 0 ? 1 : 2, body_mass > 0 ? 127 : 125);
    }

    void run() { world.stepSimulation(tick, 1000, substep); }

    double height() const { return bodies.back()->getWorldTransform().getOrigin().y(); }

    btDefaultCollisionConfiguration configuration;
    btCollisionDispatcher dispatcher{&configuration};
    btDbvtBroadphase broadphase;
    btSequentialImpulseConstraintSolver solver;
    btSoftRigidDynamicsWorld world{&dispatcher, &broadphase, &solver, &configuration};
    std::vector<std::unique_ptr<btBoxShape>> shapes;
    std::vector<std::unique_ptr<btRigidBody>> bodies;
};

// Counts all allocations in the process, including Bullet's.
template <class world> size_t allocations_of_a_tick(world& simulated)
{
    const size_t before = allocations;
    simulated.run();
    return allocations - before;
}

} // namespace

extern "C" void* __libc_malloc(size_t size);
extern "C" void* malloc(size_t size)
{
    ++allocations;
    return __libc_malloc(size);
}

extern "C" void* __libc_realloc(void* block, size_t size);
extern "C" void* realloc(void* block, size_t size) // the engine's containers grow this way
{
    ++allocations;
    return __libc_realloc(block, size);
}

int main()
{
    const scene scenes[] = {
        {"1,000 boxes asleep", 1000, 0.5, false},  {"10,000 boxes asleep", 10000, 0.5, false},
        {"1,000 boxes resting", 1000, 0.5, true},  {"10,000 boxes resting", 10000, 0.5, true},
        {"1,000 boxes falling", 1000, 1e7, false}, {"10,000 boxes falling", 10000, 1e7, false},
    };
    ratio_report report;
    bool failed = false;
    for (const scene& scene : scenes)
    {
        our_world ours(scene);
        bare_world theirs(scene);
        if (allocations_of_a_tick(ours) < static_cast<size_t>(scene.boxes))
        {
            std::printf("%s: Bullet's allocations aren't counted  WRONG\n", scene.name);
            failed = true;
        }
        theirs.run();
        for (int i = 0; i < 180; ++i)
        {
            ours.run();
            theirs.run();
        }
        const size_t our_allocations = allocations_of_a_tick(ours);
        const size_t their_allocations = allocations_of_a_tick(theirs);
        if (our_allocations > max_allocations || ours.height() != theirs.height())
        {
            std::printf("%s: %zu allocations (Bullet alone: %zu), height %.17g (%.17g)  WRONG\n", scene.name,
                        our_allocations, their_allocations, ours.height(), theirs.height());
            failed = true;
        }
        report.compare(
            scene.name, 1.05, [&] { ours.run(); }, [&] { theirs.run(); });
    }
    return failed ? 1 : report.exit_code();
}
