#include "scene/contact_log.h"

#include "network/events/character_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "physics/physics_constraint.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "serialisation/game_settings.h"
#include "world_objects/pseudo_object_table.h"

#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

void c_contact_log::record(btDynamicsWorld& world)
{
    constexpr btScalar felling_impulse = 10000;
    btDispatcher& dispatcher = *world.getDispatcher();
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i)
    {
        btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        const btCollisionObject& body_a = *manifold.getBody0();
        const btCollisionObject& body_b = *manifold.getBody1();
        auto* const a = static_cast<mm_physics_scene_object*>(body_a.getUserPointer());
        auto* const b = static_cast<mm_physics_scene_object*>(body_b.getUserPointer());
        if (!a || !b)
            continue;
        bool is_felled = false;
        for (int point = 0; point < manifold.getNumContacts(); ++point)
        {
            const btManifoldPoint& touched = manifold.getContactPoint(point);
            const btVector3& on_a = touched.getPositionWorldOnA();
            const btVector3& on_b = touched.getPositionWorldOnB();
            contacts.push_back({a,
                                b,
                                {on_a.x(), on_a.y(), on_a.z()},
                                {on_b.x(), on_b.y(), on_b.z()},
                                static_cast<float>(touched.getAppliedImpulse()),
                                static_cast<uint32_t>(point)});
            is_felled |= touched.getAppliedImpulse() > felling_impulse;
        }
        // A tree that breaks holds nothing up.
        if (is_felled &&
            (body_a.getUserIndex() == physics_tree_body_index || body_b.getUserIndex() == physics_tree_body_index))
            dispatcher.clearManifold(&manifold);
    }
}

static bool are_joined(const mm_physics_scene_object& a, const mm_physics_scene_object& b)
{
    for (const mm_physics_joint* joint : a.constraints)
    {
        if (joint->object_a == &b || joint->object_b == &b)
            return true;
    }
    return false;
}

void c_contact_log::apply(const c_pseudo_object_table& objects, uint32_t world_tick)
{
    const auto is_kind = [](const c_physics_user_record* owner, e_physics_user kind)
    { return owner && owner->kind == kind; };

    for (const contact& touched : contacts)
    {
        const c_physics_user_record* const a = touched.a->owner;
        const c_physics_user_record* const b = touched.b->owner;
        if (!a || !b || are_joined(*touched.a, *touched.b))
            continue;

        const uint32_t contact_tick = world_tick + 4 * touched.index;
        if (is_kind(a, e_physics_user::lava))
            touch_lava(objects, *b, touched.point_on_b, contact_tick);
        else if (is_kind(b, e_physics_user::lava))
            touch_lava(objects, *a, touched.point_on_a, contact_tick);

        // Creatures hurt whom they run into.
        constexpr float hurting_impulse = 250;
        constexpr int32_t living_group = 0x100;
        if (touched.impulse <= hurting_impulse)
            continue;
        if (is_kind(a, e_physics_user::creature))
        {
            if (touched.b->group & living_group)
                damage.push_back({b->object_id, touched.impulse / 50, false});
        }
        else if (is_kind(b, e_physics_user::creature) && touched.a->group & living_group)
            damage.push_back({a->object_id, touched.impulse / 50, false});
    }
    contacts.clear();
}

void c_contact_log::touch_lava(const c_pseudo_object_table& objects, const c_physics_user_record& victim,
                               const mm_vec3d& point, uint32_t contact_tick)
{
    constexpr int32_t burning_effect = 35;
    constexpr float burn = 30;
    const bool is_character = victim.kind == e_physics_user::character;
    if (!is_character && victim.kind != e_physics_user::animal && victim.kind != e_physics_user::creature)
        return;
    const c_pseudo_object* const object = objects.find_object(victim.object_id);
    if (!object)
        return;

    const c_difficulty_settings& settings = get_difficulty_settings();
    const bool is_vulnerable = !is_character || (object->char_type == 0 ? settings.player_damage : settings.npc_damage);
    const bool is_burnt =
        std::any_of(damage.begin(), damage.end(),
                    [&](const character_damage& done) { return done.is_hazard && done.object_id == object->id; });
    if (is_vulnerable && !is_burnt) // once a tick, however often it touches
        damage.push_back({object->id, burn, true});
    if (contact_tick % (is_character ? 16 : 32) == 0)
        effects.push_back({burning_effect, point});
}

void c_contact_log::broadcast(mm_network_api& network)
{
    for (const character_damage& done : damage)
        network.tell_all(
            [&](c_event_list& events) {
                queue_event_damage_character(events, done.object_id, done.amount, done.is_hazard, false, false, {},
                                             {0, 1, 0});
            });
    for (const effect& shown : effects)
        network.tell_all(
            [&](c_event_list& events)
            { record_sender<c_server_to_client_event_pfx_play_once>()(events, shown.kind, shown.position, 1, 1); });
    damage.clear();
    effects.clear();
}
