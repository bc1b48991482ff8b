#include "physics/library/island_solver.h"

#include <algorithm>
#include <span>
#include <utility>

#include "foundation/clock.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "physics/joints/balanced_joint.h"
#include "physics/library/constraint_solver.h"

// A thread with a solver of its own. If it is late because other programs have the processor, there is nothing left for
// it to do, and nobody waits.
class mm_island_solver::helper final : public mm_thread_task
{
public:
    explicit helper(mm_island_solver& islands) : islands(islands) {}
    ~helper() override { wait_until_unused(); }

    void wake()
    {
        if (is_unused())
            thread.push_task(this);
    }
    void run() override
    {
        const uint64_t start = get_thread_time_nanoseconds();
        islands.solve_batches(solver);
        time += get_thread_time_nanoseconds() - start;
    }
    uint64_t take_time() { return time.exchange(0); }

private:
    mm_island_solver& islands;
    mm_constraint_solver solver;
    std::atomic<uint64_t> time = 0;
    mm_task_thread thread{"physics_solver"};
};

mm_island_solver::mm_island_solver(btConstraintSolver& solver, btDispatcher& dispatcher)
    : solver(solver), dispatcher(dispatcher)
{
}

mm_island_solver::~mm_island_solver() = default;

void mm_island_solver::begin(const btContactSolverInfo& solver_info,
                             const btAlignedObjectArray<btTypedConstraint*>& all_joints)
{
    info = &solver_info;
    sorted_joints.clear();
    for (int i = 0; i < all_joints.size(); ++i)
    {
        btTypedConstraint* const joint = all_joints[i];
        const int first = joint->getRigidBodyA().getIslandTag(), second = joint->getRigidBodyB().getIslandTag();
        sorted_joints.push_back({first >= 0 ? first : second, i, joint}); // a static body belongs to no island
    }
    std::ranges::sort(sorted_joints, {},
                      [](const island_joint& entry) { return std::pair(entry.island_id, entry.index); });
}

// Has a contact's force act on both bodies at the same point. Bullet applies it to each one at its own surface. Where a
// joint presses parts of a vehicle together, the opposite forces would turn it forever.
static void join_contact_points(btPersistentManifold& manifold)
{
    if (manifold.getBody0()->isStaticOrKinematicObject() || manifold.getBody1()->isStaticOrKinematicObject())
        return;
    for (int i = 0; i < manifold.getNumContacts(); ++i)
    {
        btManifoldPoint& point = manifold.getContactPoint(i);
        point.m_positionWorldOnA = point.m_positionWorldOnB = (point.m_positionWorldOnA + point.m_positionWorldOnB) / 2;
    }
}

// Returns whether the body belongs to no island, and Bullet nevertheless stores its place among the solver's bodies in
// it. Two solvers would overwrite each other's.
static bool is_anchor(const btCollisionObject& object)
{
    if (!object.isStaticOrKinematicObject())
        return false;
    const btRigidBody* const body = btRigidBody::upcast(&object);
    return body && (body->isKinematicObject() || body->getInvMass() != 0);
}

void mm_island_solver::processIsland(btCollisionObject** island_bodies, int body_count,
                                     btPersistentManifold** island_manifolds, int manifold_count, int island_id)
{
    const std::span contacts(island_manifolds, manifold_count);
    const auto first_joint = std::ranges::lower_bound(sorted_joints, island_id, {}, &island_joint::island_id);
    const auto last_joint =
        std::ranges::upper_bound(first_joint, sorted_joints.end(), island_id, {}, &island_joint::island_id);
    const std::span island_joints(first_joint, last_joint);
    const bool is_anchored =
        std::ranges::any_of(contacts, [](const btPersistentManifold* each)
                            { return is_anchor(*each->getBody0()) || is_anchor(*each->getBody1()); }) ||
        std::ranges::any_of(island_joints,
                            [](const island_joint& each) {
                                return is_anchor(each.joint->getRigidBodyA()) || is_anchor(each.joint->getRigidBodyB());
                            });

    if (batch_count == static_cast<int>(batches.size()))
        batches.emplace_back();
    auto& [bodies, manifolds, joints] = is_anchored ? anchored : batches[batch_count];
    bodies.insert(bodies.end(), island_bodies, island_bodies + body_count);
    manifolds.insert(manifolds.end(), contacts.begin(), contacts.end());
    bool is_pressed = false;
    for (const island_joint& each : island_joints)
    {
        joints.push_back(each.joint);
        is_pressed |= each.joint->getUserConstraintType() == balanced_joint_type;
    }
    if (is_pressed)
        std::ranges::for_each(contacts, [](btPersistentManifold* each) { join_contact_points(*each); });
    if (!is_anchored && static_cast<int>(joints.size() + manifolds.size()) > info->m_minimumSolverBatchSize)
        ++batch_count;
}

void mm_island_solver::solve(batch& islands, btConstraintSolver& used_solver)
{
    auto& [bodies, manifolds, joints] = islands;
    used_solver.solveGroup(bodies.data(), static_cast<int>(bodies.size()), manifolds.data(),
                           static_cast<int>(manifolds.size()), joints.data(), static_cast<int>(joints.size()), *info,
                           nullptr, &dispatcher);
    bodies.clear();
    manifolds.clear();
    joints.clear();
}

void mm_island_solver::solve_batches(btConstraintSolver& used_solver)
{
    for (int i; (i = --unsolved) >= 0;)
    {
        solve(batches[i], used_solver);
        ++solved;
        solved.notify_one();
    }
}

void mm_island_solver::solve_all()
{
    batch_count += batch_count < static_cast<int>(batches.size()) && !batches[batch_count].bodies.empty();
    const int count = std::exchange(batch_count, 0);
    solved = 0;
    unsolved = count; // from now on, the helper may take some
    const bool has_anchored = !anchored.bodies.empty();
    if (count + has_anchored > 1)
    {
        if (!second)
            second = std::make_unique<helper>(*this);
        second->wake();
    }
    if (has_anchored)
        solve(anchored, solver);
    solve_batches(solver);
    for (int done; (done = solved) < count;)
        solved.wait(done);
}

uint64_t mm_island_solver::take_helper_time()
{
    return second ? second->take_time() : 0;
}
