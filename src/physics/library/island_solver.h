// Gathers islands (bodies that are connected by contacts and joints), and solves many small ones together.
//
// No two islands share a body that the solver moves, so a second thread takes over some of them if there are many. The
// results don't depend on who solves an island. An island's joints are found by a binary search, where Bullet's
// counterpart walks through all joints for each island.
#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include <BulletCollision/CollisionDispatch/btSimulationIslandManager.h>
#include <BulletCollision/NarrowPhaseCollision/btPersistentManifold.h>
#include <BulletDynamics/ConstraintSolver/btConstraintSolver.h>
#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>

class mm_island_solver final : public btSimulationIslandManager::IslandCallback
{
public:
    mm_island_solver(btConstraintSolver& solver, btDispatcher& dispatcher);
    ~mm_island_solver() override;

    // Call begin, then processIsland for each island, then solve_all.
    void begin(const btContactSolverInfo& solver_info, const btAlignedObjectArray<btTypedConstraint*>& all_joints);
    void processIsland(btCollisionObject** island_bodies, int body_count, btPersistentManifold** island_manifolds,
                       int manifold_count, int island_id) override;
    void solve_all();

    uint64_t take_helper_time(); // nanoseconds of CPU time

private:
    class helper;

    struct island_joint
    {
        int island_id;
        int index; // among all joints
        btTypedConstraint* joint;
    };
    struct batch
    {
        std::vector<btCollisionObject*> bodies;
        std::vector<btPersistentManifold*> manifolds;
        std::vector<btTypedConstraint*> joints;
    };

    void solve(batch& islands, btConstraintSolver& used_solver); // and empties the batch
    void solve_batches(btConstraintSolver& used_solver);         // until none is left

    btConstraintSolver& solver;
    btDispatcher& dispatcher;
    const btContactSolverInfo* info = nullptr;
    std::vector<island_joint> sorted_joints;
    batch anchored;             // islands that touch a kinematic body, which other islands may touch, too
    std::vector<batch> batches; // the first batch_count are in use
    int batch_count = 0;
    std::atomic<int> unsolved = 0; // batches that nobody has taken; 0 or less between calls of solve_all
    std::atomic<int> solved = 0;
    std::unique_ptr<helper> second; // created when it is first needed
};
