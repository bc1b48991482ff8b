#include "physics/physics_world.h"

#include <LinearMath/btTransformUtil.h>

#include "physics/conversion.h"
#include "physics/physics_scene_object.h"

// ---- broadphase ----

namespace
{

// Takes one leaf out of the tree and puts it back where it now fits best; the leaves take turns.
void reinsert_next_leaf(btDbvt& tree)
{
    if (!tree.m_root)
        return;
    btDbvtNode* node = tree.m_root;
    for (unsigned bit = 0; node->isinternal(); bit = (bit + 1) % 32)
        node = node->childs[tree.m_opath >> bit & 1];
    tree.update(node);
    ++tree.m_opath;
}

void unlink(btDbvtProxy* proxy, btDbvtProxy*& list)
{
    (proxy->links[0] ? proxy->links[0]->links[1] : list) = proxy->links[1];
    if (proxy->links[1])
        proxy->links[1]->links[0] = proxy->links[0];
}

void link_first(btDbvtProxy* proxy, btDbvtProxy*& list)
{
    proxy->links[0] = nullptr;
    proxy->links[1] = list;
    if (list)
        list->links[0] = proxy;
    list = proxy;
}

} // namespace

void mm_physics_broadphase::calculateOverlappingPairs(btDispatcher* dispatcher)
{
    reinsert_next_leaf(m_sets[0]);
    if (m_fixedleft)
    {
        const int count = 1 + m_sets[1].m_leaves * m_fupdates / 100;
        for (int i = 0; i < count; ++i)
            reinsert_next_leaf(m_sets[1]);
        m_fixedleft = btMax(0, m_fixedleft - count);
    }
    retire_resting_proxies();
    if (m_needcleanup)
        drop_parted_pairs(dispatcher);
    m_newpairs = 1;
    m_needcleanup = false;
}

// What hasn't moved for as many steps as there are stages goes to the second tree, which is rarely touched.
void mm_physics_broadphase::retire_resting_proxies()
{
    m_stageCurrent = (m_stageCurrent + 1) % STAGECOUNT;
    btDbvtProxy* proxy = m_stageRoots[m_stageCurrent];
    if (!proxy)
        return;
    while (proxy)
    {
        btDbvtProxy* next = proxy->links[1];
        unlink(proxy, m_stageRoots[proxy->stage]);
        link_first(proxy, m_stageRoots[STAGECOUNT]);
        m_sets[0].remove(proxy->leaf);
        const btDbvtVolume bounds = btDbvtVolume::FromMM(proxy->m_aabbMin, proxy->m_aabbMax);
        proxy->leaf = m_sets[1].insert(bounds, proxy);
        proxy->stage = STAGECOUNT;
        proxy = next;
    }
    m_fixedleft = m_sets[1].m_leaves;
    m_needcleanup = true;
}

// Looks at a share of all pairs, going on where the last call ended.
void mm_physics_broadphase::drop_parted_pairs(btDispatcher* dispatcher)
{
    btBroadphasePairArray& pairs = m_paircache->getOverlappingPairArray();
    int count = btMin(pairs.size(), btMax(m_newpairs, pairs.size() * m_cupdates / 100));
    for (int i = 0; i < count;)
    {
        const btBroadphasePair& pair = pairs[(m_cid + i) % pairs.size()];
        const auto* a = static_cast<const btDbvtProxy*>(pair.m_pProxy0);
        const auto* b = static_cast<const btDbvtProxy*>(pair.m_pProxy1);
        if (Intersect(a->leaf->volume, b->leaf->volume))
        {
            ++i;
            continue;
        }
        m_paircache->removeOverlappingPair(pair.m_pProxy0, pair.m_pProxy1, dispatcher); // another takes its place
        --count;
    }
    m_cid = pairs.size() > 0 ? (m_cid + count) % pairs.size() : 0;
}

// ---- driven bodies ----

void mm_physics_world::driven_body::restore_velocities() const
{
    body->setLinearVelocity(linear_velocity);
    body->setAngularVelocity(angular_velocity);
}

// Called once in each step call that simulates something, with the whole interval.
void mm_physics_world::saveKinematicState(btScalar interval)
{
    btSoftRigidDynamicsWorld::saveKinematicState(interval);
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

void mm_physics_world::internalSingleStepSimulation(btScalar substep)
{
    btSoftRigidDynamicsWorld::internalSingleStepSimulation(substep);
    for (int i = 0; i < driven_bodies.size(); ++i)
        driven_bodies[i].restore_velocities(); // ropes push later than the solver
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
    btSoftRigidDynamicsWorld::solveConstraints(solver_info);
    for (int i = 0; i < driven_bodies.size(); ++i)
    {
        driven_bodies[i].restore_velocities();
        driven_bodies[i].body->setWorldTransform(driven_bodies[i].transform); // the solver may push bodies apart
    }
}

void mm_physics_world::integrateTransforms(btScalar substep)
{
    // The library's own integration would stop a body with continuous collision detection in front of what it hits.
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
