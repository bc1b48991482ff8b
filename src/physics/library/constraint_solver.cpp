#include "physics/library/constraint_solver.h"

#include <algorithm>
#include <span>

#include <BulletCollision/CollisionShapes/btCollisionShape.h>
#include <BulletCollision/NarrowPhaseCollision/btPersistentManifold.h>

#include "foundation/assert.h"
#include "physics/joints/physics_constraint.h"
#include "physics/library/physics_world.h"
#include "physics/physics_scene_object.h"

static bool is_vehicle(const btCollisionObject& object)
{
    return object.getCollisionShape()->isCompound() && !object.isStaticObject();
}

// Returns whether the object is a vehicle's body that a joint connects with another such body.
static bool is_coupled_vehicle(const btCollisionObject& object)
{
    const auto* const body = static_cast<const mm_physics_scene_object*>(object.getUserPointer());
    return body &&
           std::ranges::any_of(body->constraints, [](const mm_physics_joint* joint)
                               { return is_vehicle(*joint->object_a->body) && is_vehicle(*joint->object_b->body); });
}

// Wheels are spheres, and apply their friction themselves.
static bool is_load_on(const btCollisionObject& load, const btCollisionObject& vehicle)
{
    return !load.isStaticObject() && load.getCollisionShape()->getShapeType() != SPHERE_SHAPE_PROXYTYPE &&
           is_coupled_vehicle(vehicle);
}

static bool is_character(const btCollisionObject& object)
{
    return object.getUserIndex() == physics_character_body_index;
}

static bool is_steep(const btSolverConstraint& contact)
{
    return std::abs(contact.m_contactNormal1.y()) > btScalar(0.7);
}

// Bullet's friction acts only along the velocity that two bodies would have without their joints. Where a coupling
// changes that, as it does when it pulls a wagon, a load would creep sideways. So a load's friction acts in the second
// direction, too.
void mm_constraint_solver::convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info)
{
    btContactSolverInfo both_directions = info;
    both_directions.m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;
    for (btPersistentManifold* const manifold : std::span(manifolds, static_cast<size_t>(count)))
    {
        const btCollisionObject &a = *manifold->getBody0(), &b = *manifold->getBody1();
        const int first_row = m_tmpSolverContactConstraintPool.size();
        convertContact(manifold, is_load_on(a, b) || is_load_on(b, a) ? both_directions : info);
        if (!is_driven_character(a) && !is_driven_character(b))
            continue;
        const bool are_people = is_character(a) && is_character(b);
        for (int row = first_row; row < m_tmpSolverContactConstraintPool.size(); ++row)
            if (!are_people || !is_steep(m_tmpSolverContactConstraintPool[row])) // one may stand on the other
                pushes.push_back({is_driven_character(a) ? &a : &b, row, are_people});
    }
    limit_pushes(info.m_timeStep);
}

// A driven character moves on whatever is in its way. Without a limit, players whose clients report positions to and
// fro would push others' vehicles away.
void mm_constraint_solver::limit_pushes(btScalar substep)
{
    constexpr btScalar strength = 500;       // N, of a person who stands firmly
    constexpr btScalar jostling_force = 100; // N, among people; it hardly moves somebody who stands
    std::ranges::sort(pushes, std::less(), &push::character);
    for (std::span<const push> rest = pushes; !rest.empty();)
    {
        const auto end =
            std::ranges::find_if_not(rest, [&](const push& each) { return each.character == rest.front().character; });
        const auto count = static_cast<size_t>(end - rest.begin());
        for (const push& each : rest.first(count))
            m_tmpSolverContactConstraintPool[each.row].m_upperLimit =
                (each.is_at_person ? jostling_force : strength) * substep / static_cast<btScalar>(count);
        rest = rest.subspan(count);
    }
    pushes.clear();
}

// Gives each row the first turn after those of the earlier rows that act on the same bodies, and sorts the rows by
// their turns. So they have the same effect as in Bullet's order.
void mm_constraint_solver::order_joint_rows()
{
    const int count = m_tmpSolverNonContactConstraintPool.size();
    next_turns.assign(m_tmpSolverBodyPool.size(), 0);
    places.assign(1, 0);
    turns.resize(count);
    for (int i = 0; i < count; ++i)
    {
        const btSolverConstraint& row = m_tmpSolverNonContactConstraintPool[i];
        int& turn = turns[i] = 0;
        for (const int body : {row.m_solverBodyIdA, row.m_solverBodyIdB})
            if (body != m_fixedBodyId)
                turn = std::max(turn, next_turns[body]);
        next_turns[row.m_solverBodyIdA] = next_turns[row.m_solverBodyIdB] = turn + 1;
        if (static_cast<size_t>(turn) + 1 == places.size())
            places.push_back(0);
        ++places[turn + 1];
    }
    for (size_t turn = 1; turn < places.size(); ++turn)
        places[turn] += places[turn - 1];
    joint_order.resize(count);
    for (int i = 0; i < count; ++i)
        joint_order[places[turns[i]]++] = i;
}

void mm_constraint_solver::add_row(const btSolverConstraint& source)
{
    row& added = rows.emplace_back();
    const btSolverBody &a = m_tmpSolverBodyPool[source.m_solverBodyIdA],
                       &b = m_tmpSolverBodyPool[source.m_solverBodyIdB];
    for (int i = 0; i < 3; ++i)
    {
        added.direction_a[i] = both{source.m_contactNormal1[i], source.m_relpos1CrossNormal[i]};
        added.direction_b[i] = both{source.m_contactNormal2[i], source.m_relpos2CrossNormal[i]};
        added.response_a[i] = both{source.m_contactNormal1[i] * a.m_invMass[i] * a.m_linearFactor[i],
                                   source.m_angularComponentA[i] * a.m_angularFactor[i]};
        added.response_b[i] = both{source.m_contactNormal2[i] * b.m_invMass[i] * b.m_linearFactor[i],
                                   source.m_angularComponentB[i] * b.m_angularFactor[i]};
    }
    added.impulse = source.m_appliedImpulse;
    added.target = source.m_rhs;
    added.softness = source.m_cfm;
    added.mass = source.m_jacDiagABInv;
    added.inverse_mass = 1 / source.m_jacDiagABInv;
    added.min_impulse = source.m_lowerLimit;
    added.max_impulse = source.m_upperLimit;
    added.a = source.m_solverBodyIdA;
    added.b = source.m_solverBodyIdB;
}

void mm_constraint_solver::add_all_rows()
{
    order_joint_rows();
    rows.clear();
    for (const int index : joint_order)
        add_row(m_tmpSolverNonContactConstraintPool[index]);
    for (int i = 0; i < m_tmpSolverContactConstraintPool.size(); ++i)
        add_row(m_tmpSolverContactConstraintPool[i]);
    for (int i = 0; i < m_tmpSolverContactFrictionConstraintPool.size(); ++i)
        add_row(m_tmpSolverContactFrictionConstraintPool[i]);

    motions.resize(m_tmpSolverBodyPool.size());
    for (int i = 0; i < m_tmpSolverBodyPool.size(); ++i)
    {
        const btSolverBody& body = m_tmpSolverBodyPool[i];
        for (int axis = 0; axis < 3; ++axis)
            motions[i].change[axis] = both{body.m_deltaLinearVelocity[axis], body.m_deltaAngularVelocity[axis]};
    }
}

// Returns the square of the velocity that remained to be corrected.
inline btScalar mm_constraint_solver::solve(row& row)
{
    both(&a)[3] = motions[row.a].change, (&b)[3] = motions[row.b].change;
    const both speed_a = row.direction_a[0] * a[0] + row.direction_a[1] * a[1] + row.direction_a[2] * a[2],
               speed_b = row.direction_b[0] * b[0] + row.direction_b[1] * b[1] + row.direction_b[2] * b[2];
    double impulse = row.target - row.impulse * row.softness;
    impulse -= (speed_a[0] + speed_a[1]) * row.mass;
    impulse -= (speed_b[0] + speed_b[1]) * row.mass;
    double sum = row.impulse + impulse;
    if (sum < row.min_impulse || sum > row.max_impulse)
    {
        sum = sum < row.min_impulse ? row.min_impulse : row.max_impulse;
        impulse = sum - row.impulse;
    }
    row.impulse = sum;
    const both factor = {impulse, impulse};
    if (row.a != m_fixedBodyId)
        for (int axis = 0; axis < 3; ++axis)
            a[axis] += row.response_a[axis] * factor;
    if (row.b != m_fixedBodyId)
        for (int axis = 0; axis < 3; ++axis)
            b[axis] += row.response_b[axis] * factor;
    const double rest = impulse * row.inverse_mass;
    return rest * rest;
}

btScalar mm_constraint_solver::solve_all(int joint_row_count)
{
    btScalar rest = 0;
    const btConstraintArray& friction_rows = m_tmpSolverContactFrictionConstraintPool;
    row* const contacts = rows.data() + joint_row_count;
    row* const frictions = contacts + m_tmpSolverContactConstraintPool.size();
    for (row* next = rows.data(); next != frictions; ++next)
        rest = std::max(rest, solve(*next));
    for (int i = 0; i < friction_rows.size(); ++i)
    {
        const double pressure = contacts[friction_rows[i].m_frictionIndex].impulse;
        if (!(pressure > 0))
            continue;
        frictions[i].max_impulse = friction_rows[i].m_friction * pressure;
        frictions[i].min_impulse = -frictions[i].max_impulse;
        rest = std::max(rest, solve(frictions[i]));
    }
    return rest;
}

void mm_constraint_solver::return_results()
{
    for (int i = 0; i < m_tmpSolverBodyPool.size(); ++i)
    {
        const both(&change)[3] = motions[i].change;
        m_tmpSolverBodyPool[i].m_deltaLinearVelocity.setValue(change[0][0], change[1][0], change[2][0]);
        m_tmpSolverBodyPool[i].m_deltaAngularVelocity.setValue(change[0][1], change[1][1], change[2][1]);
    }
    const row* next = rows.data();
    for (const int index : joint_order)
        m_tmpSolverNonContactConstraintPool[index].m_appliedImpulse = next++->impulse;
    for (btConstraintArray* const pool : {&m_tmpSolverContactConstraintPool, &m_tmpSolverContactFrictionConstraintPool})
        for (int i = 0; i < pool->size(); ++i)
            (*pool)[i].m_appliedImpulse = next++->impulse;
}

btScalar mm_constraint_solver::solveGroupCacheFriendlyIterations(btCollisionObject** bodies, int body_count,
                                                                 btPersistentManifold** manifolds, int manifold_count,
                                                                 btTypedConstraint** joints, int joint_count,
                                                                 const btContactSolverInfo& info, btIDebugDraw* debug)
{
    // Physics scenes use none of Bullet's other modes.
    mm_assert(info.m_solverMode == (SOLVER_USE_WARMSTARTING | SOLVER_SIMD));
    mm_assert(m_maxOverrideNumSolverIterations <= info.m_numIterations);
    mm_assert(m_tmpSolverContactRollingFrictionConstraintPool.size() == 0);

    solveGroupCacheFriendlySplitImpulseIterations(bodies, body_count, manifolds, manifold_count, joints, joint_count,
                                                  info, debug);
    add_all_rows();
    for (int i = 0; i < info.m_numIterations; ++i)
        if (solve_all(m_tmpSolverNonContactConstraintPool.size()) <= info.m_leastSquaresResidualThreshold)
            break;
    return_results();
    return 0;
}
