// Bullet's world, extended with driven and passive bodies. Include from source files only.
#pragma once

#include <vector>

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>

#include "physics/library/island_solver.h"

// The solver leaves contacts as deep as this, in meters.
inline constexpr btScalar tolerated_penetration = 0.05f;

// The Bullet user index of characters' bodies. It lets the physics thread recognize them without reading game records.
inline constexpr int physics_character_body_index = 2;

// Returns true for the body of another player's character, which follows the positions that their client reports.
bool is_driven_character(const btCollisionObject& object);

// Has the next step look again for what is near the object. The Bullet user index 3 counts these calls.
inline void mark_as_moved(btCollisionObject& object)
{
    object.setUserIndex3(object.getUserIndex3() + 1);
}

// Rules out pairs of objects before Bullet stores them. Many objects in one place would otherwise cost the square of
// their number in each step.
struct mm_pair_filter final : btOverlapFilterCallback
{
    bool needBroadphaseCollision(btBroadphaseProxy* a, btBroadphaseProxy* b) const override;
};

// Bullet searches all pairs of the world twice for each object that it removes. This does the same, in the same order,
// without two calls per pair: a vehicle may consist of hundreds of bodies.
struct mm_pair_cache final : btHashedOverlappingPairCache
{
    void cleanProxyFromPairs(btBroadphaseProxy* proxy, btDispatcher* dispatcher) override;
    void removeOverlappingPairsContainingProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher) override;
};

struct mm_broadphase final : btDbvtBroadphase
{
    mm_broadphase();
    btBroadphaseProxy* createProxy(const btVector3& min, const btVector3& max, int shape_type, void* object, int group,
                                   int mask, btDispatcher* dispatcher) override;
    void destroyProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher) override;
    void calculateOverlappingPairs(btDispatcher* dispatcher) override;
    // Leaves room for motion around ropes, because each change of an object's bounds searches for new neighbors. Ropes
    // collide with nothing; being a neighbor only keeps a body awake.
    void setAabb(btBroadphaseProxy* proxy, const btVector3& min, const btVector3& max,
                 btDispatcher* dispatcher) override;
    // Finds the same objects in the same order as Bullet's counterpart, but is faster for the short rays of wheels and
    // characters. Rays that follow each other are often neighbors, so it keeps what is near the last one.
    void rayTest(const btVector3& from, const btVector3& to, btBroadphaseRayCallback& callback,
                 const btVector3& shape_min, const btVector3& shape_max) override;

    // Returns the number of changes when the bounds of an object last changed near the box. An object may still have
    // moved within its bounds, unless it is static.
    uint64_t get_last_change(const btVector3& min, const btVector3& max) const;
    uint64_t get_change_count() const { return change_count; }
    void note_change(const btVector3& min, const btVector3& max);

private:
    struct box
    {
        // Without branches, since the processor would often mispredict them.
        bool overlaps(const btDbvtVolume& other) const
        {
            const btVector3 &low = other.Mins(), &high = other.Maxs();
            return (min.x() <= high.x()) & (max.x() >= low.x()) & (min.y() <= high.y()) & (max.y() >= low.y()) &
                   (min.z() <= high.z()) & (max.z() >= low.z());
        }
        btVector3 min, max;
    };
    struct leaf
    {
        btDbvtVolume volume;
        btDbvtProxy* proxy;
    };

    void find_leaves(const box& bounds);
    template <class function> static bool visit_cells(const btVector3& min, const btVector3& max, function visit);

    std::vector<const btDbvtNode*> unvisited = std::vector<const btDbvtNode*>(64); // by the current find_leaves
    std::vector<leaf> leaves;                                                      // in `searched`
    std::optional<box> searched; // until an object appears, moves or disappears

    // When something last changed in each square of the map. The pattern of squares repeats.
    static constexpr int cells_per_side = 128;
    static constexpr btScalar cell_size = 2; // meters
    std::vector<uint64_t> cell_changes = std::vector<uint64_t>(cells_per_side * cells_per_side);
    uint64_t change_count = 0, last_wide_change = 0;
};

// Lets pairs of large shapes take turns if they are too slow for one substep, such as hundreds of bodies that reach
// through each other. In between, a pair keeps the contacts that it has.
class mm_collision_dispatcher final : public btCollisionDispatcher
{
public:
    using btCollisionDispatcher::btCollisionDispatcher;

    void dispatchAllCollisionPairs(btOverlappingPairCache* pairs, const btDispatcherInfo& info,
                                   btDispatcher* dispatcher) override;
    // Tests a pair of large shapes, or keeps its contacts up to date.
    void collide_large_pair(btBroadphasePair& pair, const btDispatcherInfo& info);
    // Returns whether one more pair may begin to collide in this substep. A new pair takes about 10 us, and a crowd
    // that appears has tens of thousands of them.
    bool can_add_pair() { return ++new_pairs <= max_new_pairs; }

    bool is_last_substep = true; // of the step; only then are the contacts of ghosts needed

private:
    static constexpr uint32_t max_new_pairs = 1000;

    uint32_t substep = 0;
    uint32_t new_pairs = 0;
    uint64_t period = 1;            // each pair gets one of this many substeps, on average
    uint64_t wanted = 0, spent = 0; // nanoseconds of CPU time, of all pairs and of those that had their turn
};

// Moves bodies that have physics_flag_driven to their target during each step, at constant velocity and regardless of
// collisions. Other bodies collide with them as with bodies of their mass, and characters push them no harder than a
// person can.
//
// Bodies that have physics_flag_passive keep their velocity and take no part in the simulation.
class mm_physics_world final : public btSoftRigidDynamicsWorld
{
public:
    using btSoftRigidDynamicsWorld::btSoftRigidDynamicsWorld;

    void applyGravity() override;
    void solveConstraints(btContactSolverInfo& solver_info) override;
    void updateAabbs() override;
    // Keeps the broadphase's bounds of a body around its shape. They leave room for its motion in the next ticks, since
    // each change searches for new neighbors.
    void update_bounds(btRigidBody& body);

    // Has the next refresh_pairs drop the body's contacts, and the pairs that no longer touch or may not collide.
    // Bullet walks through all pairs of the world to find those of one body, so many bodies are handled together.
    void mark_pairs_of(btRigidBody& body) { marked.push_back(body.getBroadphaseHandle()); }
    void refresh_pairs();

    // Returns the CPU time that other threads have spent on steps since the last call, in nanoseconds.
    uint64_t take_helper_time() { return island_solver.take_helper_time(); }

protected:
    void saveKinematicState(btScalar interval) override;
    void predictUnconstraintMotion(btScalar substep) override;
    void createPredictiveContacts(btScalar substep) override;
    void internalSingleStepSimulation(btScalar substep) override;
    void integrateTransforms(btScalar substep) override;

private:
    struct driven_body
    {
        btRigidBody* body;
        btTransform target;
        btTransform transform; // saved before the current solver pass or integration
        btVector3 linear_velocity;
        btVector3 angular_velocity;

        void restore_velocities() const;
    };

    void move_passive_bodies(btScalar interval);
    void solve_islands(btContactSolverInfo& solver_info);

    std::vector<const btBroadphaseProxy*> marked;
    mm_island_solver island_solver{*m_constraintSolver, *m_dispatcher1};
    btAlignedObjectArray<driven_body> driven_bodies; // of the current step
    btAlignedObjectArray<btRigidBody*> fast_bodies;  // with continuous collision detection, in the current substep
    int substeps_left = 0;
};
