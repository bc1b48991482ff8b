#include "physics/library/physics_world.h"

#include <algorithm>
#include <bit>

#include <BulletCollision/BroadphaseCollision/btCollisionAlgorithm.h>
#include <BulletCollision/CollisionShapes/btCapsuleShape.h>
#include <BulletCollision/CollisionShapes/btCompoundShape.h>
#include <BulletCollision/CollisionShapes/btConcaveShape.h>
#include <LinearMath/btTransformUtil.h>

#include "foundation/clock.h"
#include "physics/joints/balanced_joint.h"
#include "physics/library/conversion.h"
#include "physics/library/physics_scene_library.h"
#include "physics/overlap_groups.h"
#include "physics/physics_scene_object.h"

// Nanoseconds of CPU time per substep.
static constexpr uint64_t max_large_pair_time = 4'000'000;

// ---- contacts ----

bool mm_pair_filter::needBroadphaseCollision(btBroadphaseProxy* a, btBroadphaseProxy* b) const
{
    if (!(a->m_collisionFilterGroup & b->m_collisionFilterMask) ||
        !(b->m_collisionFilterGroup & a->m_collisionFilterMask))
        return false;
    const auto& first = *static_cast<const btCollisionObject*>(a->m_clientObject);
    const auto& second = *static_cast<const btCollisionObject*>(b->m_clientObject);
    constexpr int ghost_or_rope = btCollisionObject::CO_GHOST_OBJECT | btCollisionObject::CO_SOFT_BODY;
    if (first.getInternalType() == second.getInternalType() && first.getInternalType() & ghost_or_rope)
        return false;
    // Triangle meshes don't collide with each other, and the islands consist of hundreds that overlap.
    if (first.getCollisionShape()->isConcave() && second.getCollisionShape()->isConcave())
        return false;
    const bool are_characters =
        first.getUserIndex() == physics_character_body_index && second.getUserIndex() == physics_character_body_index;
    if (are_characters &&
        (first.getUserIndex2() == climber_overlap_group || second.getUserIndex2() == climber_overlap_group))
        return false;
    const int overlap_group = first.getUserIndex2(); // -1 by default, for objects other than rigid bodies
    return overlap_group <= 0 || overlap_group != second.getUserIndex2();
}

// Bullet leaves 8 bytes of each pair to its user.
struct pair_notes
{
    int cost;        // see collide_large_pair
    uint32_t answer; // of has_triangle_in_bounds
};
static_assert(sizeof(pair_notes) == sizeof(btBroadphasePair::m_internalInfo1));

// The bounds are in the mesh's own frame.
static bool has_triangle_within(const btCollisionObject& mesh, const btVector3& min, const btVector3& max)
{
    struct finder final : btTriangleCallback
    {
        void processTriangle(btVector3*, int, int) override { has_found = true; }
        bool has_found = false;
    } found;
    const btScalar reach = mesh.getCollisionShape()->getMargin() + gContactBreakingThreshold;
    const btVector3 margin(reach, reach, reach);
    static_cast<const btConcaveShape*>(mesh.getCollisionShape())
        ->processAllTriangles(&found, min - margin, max + margin);
    return found.has_found;
}

static bool has_triangle_near(const btCollisionObject& mesh, const btCollisionObject& compound)
{
    btVector3 min, max;
    compound.getCollisionShape()->getAabb(mesh.getWorldTransform().inverseTimes(compound.getWorldTransform()), min,
                                          max);
    return has_triangle_within(mesh, min, max);
}

// Bullet's collideTV would visit all leaves in the volume, which are thousands if two vehicles reach into each other.
static bool has_leaf_within(const btDbvtNode* node, const btDbvtVolume& volume)
{
    for (; node && Intersect(node->volume, volume); node = node->childs[1])
        if (node->isleaf() || has_leaf_within(node->childs[0], volume))
            return true;
    return false;
}

// Returns whether a part of the larger compound may touch the other one's box. Bullet transforms each node of their
// trees to compare them, which takes far longer for an arm or a hatch above a deck.
static bool has_part_near(const btCollisionObject& a, const btCollisionObject& b)
{
    const auto* larger = static_cast<const btCompoundShape*>(a.getCollisionShape());
    const auto* smaller = static_cast<const btCompoundShape*>(b.getCollisionShape());
    btTransform from_smaller = a.getWorldTransform().inverseTimes(b.getWorldTransform());
    if (larger->getNumChildShapes() < smaller->getNumChildShapes())
    {
        std::swap(larger, smaller);
        from_smaller = from_smaller.inverse();
    }
    btVector3 min, max;
    smaller->getAabb(from_smaller, min, max);
    return has_leaf_within(larger->getDynamicAabbTree()->m_root, btDbvtVolume::FromMM(min, max));
}

// Returns whether a triangle touches the other object's bounds in the broadphase. These leave room for motion, so the
// answer holds for several steps: for a boat above the sea floor, or a person beside a building.
static bool has_triangle_in_bounds(btBroadphasePair& pair, const btCollisionObject& mesh,
                                   const btCollisionObject& other)
{
    constexpr uint32_t is_valid = 1, has_triangle = 2, flag_bits = 2;
    pair_notes notes = std::bit_cast<pair_notes>(pair.m_internalInfo1);
    const uint32_t version = static_cast<uint32_t>(mesh.getUserIndex3()) + static_cast<uint32_t>(other.getUserIndex3());
    const uint32_t answer = version << flag_bits | is_valid;
    if ((notes.answer & ~has_triangle) != answer)
    {
        const btBroadphaseProxy& bounds = *other.getBroadphaseHandle();
        const btTransform to_mesh = mesh.getWorldTransform().inverse();
        const btVector3 center = to_mesh * ((bounds.m_aabbMin + bounds.m_aabbMax) / 2);
        const btVector3 size = (bounds.m_aabbMax - bounds.m_aabbMin) / 2;
        const btMatrix3x3 weights = to_mesh.getBasis().absolute();
        const btVector3 extent = weights * size;
        notes.answer = answer | (has_triangle_within(mesh, center - extent, center + extent) ? has_triangle : 0);
        pair.m_internalInfo1 = std::bit_cast<void*>(notes);
    }
    return notes.answer & has_triangle;
}

bool is_driven_character(const btCollisionObject& object)
{
    return object.getCollisionFlags() & physics_flag_driven && object.getUserIndex() == physics_character_body_index;
}

// Returns true for a limb of a kraken, or a whale, on scenery.
static bool is_large_animal_on_ground(const btCollisionObject& animal, const btCollisionObject& ground)
{
    constexpr btScalar min_radius = 0.6; // meters; people and fish are thinner
    return ground.getCollisionShape()->isConcave() &&
           animal.getCollisionShape()->getShapeType() == CAPSULE_SHAPE_PROXYTYPE &&
           static_cast<const btCapsuleShape*>(animal.getCollisionShape())->getRadius() > min_radius;
}

// Drops the contacts that are deeper than `max_depth`, and lets the others push no harder than at `pushing_depth`.
//
// A driven character doesn't yield. Inside a vehicle, for instance after a teleport, it would fling the vehicle away,
// and one that is driven relative to the vehicle would push it on forever. A kraken that appears with its tentacles in
// the sea floor would be thrown out of the sea.
static void limit_penetration(const btBroadphasePair& pair, btScalar max_depth, btScalar pushing_depth)
{
    btManifoldArray manifolds;
    if (pair.m_algorithm)
        pair.m_algorithm->getAllContactManifolds(manifolds);
    for (int i = 0; i < manifolds.size(); ++i)
    {
        for (int j = manifolds[i]->getNumContacts() - 1; j >= 0; --j)
        {
            btManifoldPoint& point = manifolds[i]->getContactPoint(j);
            if (point.getDistance() < -max_depth)
                manifolds[i]->removeContactPoint(j);
            else
                point.setDistance(btMax(point.getDistance(), -pushing_depth));
        }
    }
}

static int64_t count_parts(const btCollisionObject& object)
{
    constexpr int64_t near_triangles = 64; // of a mesh, roughly
    const btCollisionShape& shape = *object.getCollisionShape();
    return shape.isCompound()  ? static_cast<const btCompoundShape&>(shape).getNumChildShapes()
           : shape.isConcave() ? near_triangles
                               : 1;
}

static void refresh_contacts(const btBroadphasePair& pair)
{
    btManifoldArray manifolds;
    if (pair.m_algorithm)
        pair.m_algorithm->getAllContactManifolds(manifolds);
    for (int i = 0; i < manifolds.size(); ++i)
        manifolds[i]->refreshContactPoints(manifolds[i]->getBody0()->getWorldTransform(),
                                           manifolds[i]->getBody1()->getWorldTransform());
}

void mm_collision_dispatcher::dispatchAllCollisionPairs(btOverlappingPairCache* pairs, const btDispatcherInfo& info,
                                                        btDispatcher* dispatcher)
{
    period = 1 + wanted / max_large_pair_time;
    wanted = spent = 0;
    new_pairs = 0;
    ++substep;
    btCollisionDispatcher::dispatchAllCollisionPairs(pairs, info, dispatcher);
}

void mm_collision_dispatcher::collide_large_pair(btBroadphasePair& pair, const btDispatcherInfo& info)
{
    constexpr uint64_t large_prime = 0x9E3779B97F4A7C15, nanoseconds_per_unit = 1000;
    int& last_cost = pair.m_internalTmpValue; // unused by Bullet
    const uint64_t ids = static_cast<uint64_t>(pair.m_pProxy0->getUid()) << 20 ^ pair.m_pProxy1->getUid();
    const uint64_t random = (uint64_t{substep} << 40 ^ ids) * large_prime >> 32;
    wanted += static_cast<uint64_t>(last_cost) * nanoseconds_per_unit;
    if ((last_cost > 0 && random % period != 0) || spent >= 2 * max_large_pair_time)
        return refresh_contacts(pair);
    constexpr uint32_t substeps_per_reading = 8; // of the clock, which takes longer than many pairs
    if (last_cost > 0 && (random >> 8) % substeps_per_reading != 0)
    {
        spent += static_cast<uint64_t>(last_cost) * nanoseconds_per_unit;
        return defaultNearCallback(pair, *this, info);
    }
    const auto collide = [&]
    {
        const uint64_t start = get_thread_time_nanoseconds();
        defaultNearCallback(pair, *this, info);
        const uint64_t cost = get_thread_time_nanoseconds() - start;
        spent += cost;
        return cost;
    };
    // A busy machine sometimes counts what others do as this thread's time. The pair's contacts would then be left out
    // for long enough that a boat on a beach sinks into the ground.
    constexpr uint64_t doubtful_cost = max_large_pair_time / 4, doubtful_rise = 4;
    uint64_t cost = collide();
    if (cost > doubtful_cost && cost > doubtful_rise * nanoseconds_per_unit * static_cast<uint64_t>(last_cost))
        cost = std::min(cost, collide());
    last_cost = static_cast<int>(std::min<uint64_t>(1 + cost / nanoseconds_per_unit, INT32_MAX));
}

// How many manifolds a pair of bodies keeps in a world that has too many.
static constexpr int kept_manifolds = 4;

// Two bodies that touch in many places have a manifold for each pair of their parts.
static void keep_deepest_manifolds(const btBroadphasePair& pair)
{
    const auto get_depth = [](const btPersistentManifold* manifold)
    {
        btScalar depth = -BT_LARGE_FLOAT;
        for (int i = 0; i < manifold->getNumContacts(); ++i)
            depth = btMax(depth, -manifold->getContactPoint(i).getDistance());
        return depth;
    };
    btManifoldArray manifolds;
    if (pair.m_algorithm)
        pair.m_algorithm->getAllContactManifolds(manifolds);
    if (manifolds.size() <= kept_manifolds)
        return;
    std::vector<std::pair<btScalar, btPersistentManifold*>> by_depth;
    for (int i = 0; i < manifolds.size(); ++i)
        by_depth.emplace_back(get_depth(manifolds[i]), manifolds[i]);
    std::ranges::nth_element(by_depth, by_depth.begin() + kept_manifolds, std::greater());
    for (size_t i = kept_manifolds; i < by_depth.size(); ++i)
        by_depth[i].second->clearManifold();
}

// Returns whether the pair has contacts from an earlier substep that still hold, because neither object has moved
// since, such as those of somebody who stands.
static bool has_current_contacts(btBroadphasePair& pair, const btCollisionObject& a, const btCollisionObject& b)
{
    constexpr uint64_t large_prime = 0x9E3779B97F4A7C15;
    uint64_t hash = 0;
    const auto add = [&](btScalar value) { hash = (hash ^ std::bit_cast<uint64_t>(value)) * large_prime; };
    for (const btCollisionObject* const object : {&a, &b})
    {
        const btTransform& place = object->getWorldTransform();
        for (const btVector3& part : {place.getOrigin(), place.getBasis()[0], place.getBasis()[1]})
        {
            add(part.x());
            add(part.y());
            add(part.z());
        }
        add(object->getFriction()); // Bullet stores it in the contacts
    }
    const int state = static_cast<int>(hash >> 32);
    return std::exchange(pair.m_internalTmpValue, state) == state && pair.m_algorithm; // unused by Bullet
}

void collide_pair(btBroadphasePair& pair, btCollisionDispatcher& dispatcher, const btDispatcherInfo& info)
{
    constexpr int64_t large_pair = 128;  // combinations of parts
    constexpr int calm_manifolds = 4000; // in the whole world; more are too slow to solve
    const auto& a = *static_cast<btCollisionObject*>(pair.m_pProxy0->m_clientObject);
    const auto& b = *static_cast<btCollisionObject*>(pair.m_pProxy1->m_clientObject);
    constexpr int rope = btCollisionObject::CO_SOFT_BODY;
    if (a.getInternalType() == rope || b.getInternalType() == rope) // collides with nothing
        return;
    const bool has_ghost = (a.getInternalType() | b.getInternalType()) & btCollisionObject::CO_GHOST_OBJECT;
    if (has_ghost && !static_cast<mm_collision_dispatcher&>(dispatcher).is_last_substep)
        return;
    if (!dispatcher.needsCollision(&a, &b)) // two static or sleeping ones, for example
        return;
    const auto is_out_of_reach = [&](const btCollisionObject& mesh, const btCollisionObject& other)
    {
        return mesh.getCollisionShape()->isConcave() &&
               ((mesh.isStaticObject() && !has_triangle_in_bounds(pair, mesh, other)) ||
                (other.getCollisionShape()->isCompound() && !has_triangle_near(mesh, other)));
    };
    const bool are_compounds = a.getCollisionShape()->isCompound() && b.getCollisionShape()->isCompound();
    if (!is_out_of_reach(a, b) && !is_out_of_reach(b, a) && (!are_compounds || has_part_near(a, b)))
    {
        if (!pair.m_algorithm && !static_cast<mm_collision_dispatcher&>(dispatcher).can_add_pair())
            return;
        const int64_t parts = count_parts(a) * count_parts(b);
        if (parts < large_pair && has_current_contacts(pair, a, b))
            return;
        if (parts < large_pair)
            btCollisionDispatcher::defaultNearCallback(pair, dispatcher, info);
        else
            static_cast<mm_collision_dispatcher&>(dispatcher).collide_large_pair(pair, info);
        if (parts > kept_manifolds && dispatcher.getNumManifolds() > calm_manifolds)
            keep_deepest_manifolds(pair);
        // A ghost has to report its contacts as they are.
        if ((is_driven_character(a) || is_driven_character(b)) && a.hasContactResponse() && b.hasContactResponse())
            limit_penetration(pair, 0.1f, tolerated_penetration);
        else if (is_large_animal_on_ground(a, b) || is_large_animal_on_ground(b, a))
            limit_penetration(pair, BT_LARGE_FLOAT, 2 * tolerated_penetration);
        return;
    }
    if (!pair.m_algorithm)
        return;
    pair.m_algorithm->~btCollisionAlgorithm(); // drops the contacts
    dispatcher.freeCollisionAlgorithm(pair.m_algorithm);
    pair.m_algorithm = nullptr;
}

// ---- islands ----

void mm_physics_world::solve_islands(btContactSolverInfo& solver_info)
{
    island_solver.begin(solver_info, m_constraints);
    m_constraintSolver->prepareSolve(getNumCollisionObjects(), m_dispatcher1->getNumManifolds());
    m_islandManager->buildAndProcessIslands(m_dispatcher1, this, &island_solver);
    island_solver.solve_all();
    m_constraintSolver->allSolved(solver_info, nullptr);
}

// ---- bounds ----

static bool is_inside(const btVector3& min, const btVector3& max, const btVector3& outer_min,
                      const btVector3& outer_max)
{
    return min.x() >= outer_min.x() && min.y() >= outer_min.y() && min.z() >= outer_min.z() &&
           max.x() <= outer_max.x() && max.y() <= outer_max.y() && max.z() <= outer_max.z();
}

static bool contains(const btBroadphasePair& pair, const btBroadphaseProxy* proxy)
{
    return (pair.m_pProxy0 == proxy) | (pair.m_pProxy1 == proxy);
}

void mm_pair_cache::cleanProxyFromPairs(btBroadphaseProxy* proxy, btDispatcher* dispatcher)
{
    btBroadphasePairArray& pairs = getOverlappingPairArray();
    for (int i = 0; i < pairs.size(); ++i)
        if (contains(pairs[i], proxy))
            cleanOverlappingPair(pairs[i], dispatcher);
}

void mm_pair_cache::removeOverlappingPairsContainingProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher)
{
    const btBroadphasePairArray& pairs = getOverlappingPairArray();
    for (int i = 0; i < pairs.size();)
        if (contains(pairs[i], proxy))
            removeOverlappingPair(pairs[i].m_pProxy0, pairs[i].m_pProxy1, dispatcher); // moves the last pair here
        else
            ++i;
}

mm_broadphase::mm_broadphase() : btDbvtBroadphase(new mm_pair_cache)
{
    m_releasepaircache = true;
}

btBroadphaseProxy* mm_broadphase::createProxy(const btVector3& min, const btVector3& max, int shape_type, void* object,
                                              int group, int mask, btDispatcher* dispatcher)
{
    searched.reset();
    note_change(min, max);
    return btDbvtBroadphase::createProxy(min, max, shape_type, object, group, mask, dispatcher);
}

void mm_broadphase::destroyProxy(btBroadphaseProxy* proxy, btDispatcher* dispatcher)
{
    searched.reset();
    note_change(proxy->m_aabbMin, proxy->m_aabbMax);
    btDbvtBroadphase::destroyProxy(proxy, dispatcher);
}

void mm_broadphase::calculateOverlappingPairs(btDispatcher* dispatcher)
{
    searched.reset();
    btDbvtBroadphase::calculateOverlappingPairs(dispatcher);
}

void mm_broadphase::setAabb(btBroadphaseProxy* proxy, const btVector3& min, const btVector3& max,
                            btDispatcher* dispatcher)
{
    searched.reset();
    auto& object = *static_cast<btCollisionObject*>(proxy->m_clientObject);
    if (object.getInternalType() != btCollisionObject::CO_SOFT_BODY)
    {
        if (min != proxy->m_aabbMin || max != proxy->m_aabbMax)
        {
            mark_as_moved(object);
            note_change(proxy->m_aabbMin, proxy->m_aabbMax);
            note_change(min, max);
        }
        return btDbvtBroadphase::setAabb(proxy, min, max, dispatcher);
    }
    constexpr btScalar margin = 0.5;
    const btVector3 room(margin, margin, margin);
    if (!is_inside(min, max, proxy->m_aabbMin, proxy->m_aabbMax))
        btDbvtBroadphase::setAabb(proxy, min - room, max + room, dispatcher);
}

// Calls `visit` with the index of each square that the box touches. Returns false if there are too many.
template <class function> bool mm_broadphase::visit_cells(const btVector3& min, const btVector3& max, function visit)
{
    constexpr btScalar farthest = 1e9;
    const btVector3 size = max - min;
    if (!(size.x() < cell_size * cells_per_side && size.z() < cell_size * cells_per_side &&
          btFabs(min.x()) < farthest && btFabs(min.z()) < farthest))
        return false;
    const auto get_cell = [](btScalar position) { return static_cast<int>(std::floor(position / cell_size)); };
    for (int z = get_cell(min.z()); z <= get_cell(max.z()); ++z)
        for (int x = get_cell(min.x()); x <= get_cell(max.x()); ++x)
            visit((z & (cells_per_side - 1)) * cells_per_side + (x & (cells_per_side - 1)));
    return true;
}

void mm_broadphase::note_change(const btVector3& min, const btVector3& max)
{
    ++change_count;
    if (!visit_cells(min, max, [&](int cell) { cell_changes[cell] = change_count; }))
        last_wide_change = change_count;
}

uint64_t mm_broadphase::get_last_change(const btVector3& min, const btVector3& max) const
{
    uint64_t last = last_wide_change;
    return visit_cells(min, max, [&](int cell) { last = std::max(last, cell_changes[cell]); }) ? last : change_count;
}

// Has the processor load the bounds of a node's children into its cache. They are spread over the memory, and waiting
// for them would take a sixth of a ray cast. A leaf has no second child; loading from an invalid address does nothing.
static void load_children(const btDbvtNode& node)
{
    constexpr uintptr_t cache_line = 64; // bytes
    for (const btDbvtNode* const child : node.childs)
    {
        __builtin_prefetch(child);
        __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(child) + cache_line));
    }
}

// Lists the leaves of Bullet's trees in the box.
void mm_broadphase::find_leaves(const box& bounds)
{
    leaves.clear();
    for (const btDbvt& set : m_sets)
    {
        size_t count = 0;
        if (set.m_root)
            unvisited[count++] = set.m_root;
        while (count > 0)
        {
            const btDbvtNode& node = *unvisited[--count];
            if (node.isleaf())
            {
                leaves.push_back({node.volume, static_cast<btDbvtProxy*>(node.data)});
                continue;
            }
            if (unvisited.size() < count + 2)
                unvisited.resize(2 * unvisited.size());
            for (const btDbvtNode* const child : node.childs)
            {
                unvisited[count] = child;
                count += bounds.overlaps(child->volume);
                load_children(*child);
            }
        }
    }
}

void mm_broadphase::rayTest(const btVector3& from, const btVector3& to, btBroadphaseRayCallback& callback,
                            const btVector3& shape_min, const btVector3& shape_max)
{
    constexpr btScalar max_length = 10; // the bounds of longer rays contain too much else
    if (from.distance2(to) > max_length * max_length)
        return btDbvtBroadphase::rayTest(from, to, callback, shape_min, shape_max);
    box bounds = {from, from};
    bounds.min.setMin(to);
    bounds.max.setMax(to);
    bounds.min += shape_min;
    bounds.max += shape_max;
    if (!searched || !is_inside(bounds.min, bounds.max, searched->min, searched->max))
    {
        constexpr btScalar margin = 4; // meters; around most of a car's wheels
        const btVector3 room(margin, margin, margin);
        searched = {bounds.min - room, bounds.max + room};
        find_leaves(*searched);
    }
    for (const leaf& each : leaves)
    {
        if (!bounds.overlaps(each.volume))
            continue;
        const btVector3 corners[2] = {each.volume.Mins() - shape_max, each.volume.Maxs() - shape_min};
        btScalar distance = 1;
        if (btRayAabb2(from, callback.m_rayDirectionInverse, callback.m_signs, corners, distance, 0,
                       callback.m_lambda_max))
            callback.process(each.proxy);
    }
}

void mm_physics_world::update_bounds(btRigidBody& body)
{
    constexpr btScalar seconds_ahead = 0.07, margin = 0.1, max_length = 1000;

    btVector3 min, max;
    body.getCollisionShape()->getAabb(body.getWorldTransform(), min, max);
    const btVector3 reach(gContactBreakingThreshold, gContactBreakingThreshold, gContactBreakingThreshold);
    min -= reach;
    max += reach;
    // Rays search these bounds after the coming substep, too. They would miss the front of a fast aircraft.
    const btVector3 step = body.getLinearVelocity() * m_fixedTimeStep;
    btBroadphaseProxy& bounds = *body.getBroadphaseHandle();
    if (is_inside(min, max, bounds.m_aabbMin, bounds.m_aabbMax) &&
        is_inside(min + step, max + step, bounds.m_aabbMin, bounds.m_aabbMax))
        return;
    const btVector3 ahead = body.getLinearVelocity() * seconds_ahead;
    if (!((max - min).length2() + ahead.length2() < max_length * max_length))
    {
        body.predictIntegratedTransform(m_fixedTimeStep, body.getInterpolationWorldTransform());
        return updateSingleAabb(&body); // which stops a body that has gone out of control
    }
    const btVector3 room(margin, margin, margin);
    const btVector3 next_min = min + ahead, next_max = max + ahead;
    min.setMin(next_min);
    max.setMax(next_max);
    m_broadphasePairCache->setAabb(&bounds, min - room, max + room, m_dispatcher1);
}

void mm_physics_world::refresh_pairs()
{
    struct refresher final : btOverlapCallback
    {
        refresher(std::vector<const btBroadphaseProxy*> marked, btOverlappingPairCache& cache, btDispatcher& dispatcher)
            : marked(std::move(marked)), cache(cache), dispatcher(dispatcher)
        {
        }
        bool processOverlap(btBroadphasePair& pair) override
        {
            if (!std::ranges::binary_search(marked, pair.m_pProxy0) &&
                !std::ranges::binary_search(marked, pair.m_pProxy1))
                return false;
            if (!TestAabbAgainstAabb2(pair.m_pProxy0->m_aabbMin, pair.m_pProxy0->m_aabbMax, pair.m_pProxy1->m_aabbMin,
                                      pair.m_pProxy1->m_aabbMax) ||
                !cache.getOverlapFilterCallback()->needBroadphaseCollision(pair.m_pProxy0, pair.m_pProxy1))
                return true; // removes the pair
            cache.cleanOverlappingPair(pair, &dispatcher);
            return false;
        }

        const std::vector<const btBroadphaseProxy*> marked; // sorted
        btOverlappingPairCache& cache;
        btDispatcher& dispatcher;
    };
    if (marked.empty())
        return;
    std::ranges::sort(marked);
    btOverlappingPairCache& cache = *m_broadphasePairCache->getOverlappingPairCache();
    refresher refresh(std::exchange(marked, {}), cache, *m_dispatcher1);
    cache.processAllOverlappingPairs(&refresh, m_dispatcher1);
}

// Bullet's counterpart leaves out sleeping bodies. One that is woken during the step would then feel only the forces
// that carry it: a ship at rest would jump up whenever something on its deck moves.
void mm_physics_world::applyGravity()
{
    for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i)
    {
        btRigidBody& body = *m_nonStaticRigidBodies[i];
        if (body.isActive() || !body.getTotalForce().isZero())
            body.applyGravity();
    }
}

void mm_physics_world::updateAabbs()
{
    for (int i = 0; i < m_collisionObjects.size(); ++i)
    {
        btCollisionObject* const object = m_collisionObjects[i];
        if (!object->isActive())
            continue;
        if (btRigidBody* const body = btRigidBody::upcast(object))
            update_bounds(*body);
        else
            updateSingleAabb(object);
    }
}

// ---- predicted motion ----

// Bullet's counterpart also predicts where each body will be, which only updateSingleAabb reads.
void mm_physics_world::predictUnconstraintMotion(btScalar substep)
{
    for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i)
        if (!m_nonStaticRigidBodies[i]->isStaticOrKinematicObject())
            m_nonStaticRigidBodies[i]->applyDamping(substep);
    // A rope has as much mass as the solver needs for what it joins. If it also weighed that much, it would sag and
    // pull two boats together.
    constexpr btScalar max_weight = 20; // kg
    const btSoftBodyArray& ropes = getSoftBodyArray();
    for (int i = 0; i < ropes.size(); ++i)
    {
        if (!ropes[i]->isActive())
            continue;
        ropes[i]->getWorldInfo()->m_gravity = getGravity() * btMin(max_weight / ropes[i]->getTotalMass(), btScalar(1));
        ropes[i]->predictMotion(static_cast<float>(substep)); // rounded as by Bullet
    }
}

// Bullet's counterpart predicts the motion of all bodies before it leaves out those without continuous collision
// detection, which are nearly all.
void mm_physics_world::createPredictiveContacts(btScalar substep)
{
    releasePredictiveContacts();
    fast_bodies.resizeNoInitialize(0);
    for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i)
        if (m_nonStaticRigidBodies[i]->getCcdSquareMotionThreshold() != 0)
            fast_bodies.push_back(m_nonStaticRigidBodies[i]);
    if (fast_bodies.size() > 0)
        createPredictiveContactsInternal(&fast_bodies[0], fast_bodies.size(), substep);
}

// ---- driven and passive bodies ----

void mm_physics_world::driven_body::restore_velocities() const
{
    body->setLinearVelocity(linear_velocity);
    body->setAngularVelocity(angular_velocity);
}

// Bullet calls this once per step, with the whole interval, if there is at least one substep.
void mm_physics_world::saveKinematicState(btScalar interval)
{
    btSoftRigidDynamicsWorld::saveKinematicState(interval);
    move_passive_bodies(interval);
    substeps_left = m_fixedTimeStep > 0 ? static_cast<int>(interval / m_fixedTimeStep + 0.5) : 1;
    driven_bodies.resizeNoInitialize(0);
    for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i)
    {
        btRigidBody* body = m_nonStaticRigidBodies[i];
        if (!(body->getCollisionFlags() & physics_flag_driven) || body->isStaticObject())
            continue;
        driven_body driven = {body, body->getWorldTransform(), body->getWorldTransform(), {0, 0, 0}, {0, 0, 0}};
        if (body->getActivationState() != ISLAND_SLEEPING)
        {
            driven.target =
                to_bt_transform(static_cast<mm_physics_scene_object*>(body->getUserPointer())->driven_target);
            btTransformUtil::calculateVelocity(driven.transform, driven.target, interval, driven.linear_velocity,
                                               driven.angular_velocity);
        }
        driven.restore_velocities();
        driven_bodies.push_back(driven);
    }
}

void mm_physics_world::move_passive_bodies(btScalar interval)
{
    for (int i = 0; i < m_nonStaticRigidBodies.size(); ++i)
    {
        btRigidBody& body = *m_nonStaticRigidBodies[i];
        if (!(body.getCollisionFlags() & physics_flag_passive) || body.getLinearVelocity().isZero())
            continue;
        btTransform transform = body.getWorldTransform();
        transform.getOrigin() += body.getLinearVelocity() * interval;
        body.setCenterOfMassTransform(transform);
        update_bounds(body);
    }
}

void mm_physics_world::internalSingleStepSimulation(btScalar substep)
{
    static_cast<mm_collision_dispatcher*>(m_dispatcher1)->is_last_substep = substeps_left <= 1;
    btSoftRigidDynamicsWorld::internalSingleStepSimulation(substep);
    for (int i = 0; i < driven_bodies.size(); ++i)
        driven_bodies[i].restore_velocities(); // ropes apply their forces after the solver
}

void mm_physics_world::solveConstraints(btContactSolverInfo& solver_info)
{
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        driven_body& driven = driven_bodies[i];
        driven.body->clearForces();
        driven.restore_velocities();
        driven.transform = driven.body->getWorldTransform();
    }
    solve_islands(solver_info);
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        driven_bodies[i].restore_velocities();
        driven_bodies[i].body->setWorldTransform(driven_bodies[i].transform); // the solver may push bodies apart
    }
}

void mm_physics_world::integrateTransforms(btScalar substep)
{
    // Bullet's integration would stop a body with continuous collision detection in front of an obstacle.
    btSoftRigidDynamicsWorld::integrateTransforms(substep);
    --substeps_left;
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        const driven_body& driven = driven_bodies[i];
        btTransform next = driven.target;
        if (substeps_left > 0)
            btTransformUtil::integrateTransform(driven.transform, driven.linear_velocity, driven.angular_velocity,
                                                substep, next);
        driven.body->setCenterOfMassTransform(next);
    }
}
