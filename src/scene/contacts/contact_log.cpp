#include "scene/contacts/contact_log.h"

#include "network/events/character_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "physics/joints/physics_constraint.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "wildlife/creatures/creature.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <BulletDynamics/Dynamics/btDynamicsWorld.h>

static constexpr float felling_impulse = 10000;

static c_physics_contact::side make_side(const btCollisionObject& body, const btVector3& point, const btVector3& inward)
{
    const auto narrow = [](const btVector3& v) {
        return mm_vec3{static_cast<float>(v.x()), static_cast<float>(v.y()), static_cast<float>(v.z())};
    };
    const btTransform& transform = body.getWorldTransform();
    return {static_cast<const mm_physics_scene_object*>(body.getUserPointer()),
            {point.x(), point.y(), point.z()},
            narrow(transform.invXform(point)),
            narrow(inward * transform.getBasis())};
}

void c_contact_log::record(btDynamicsWorld& world)
{
    ++substep_count;
    btDispatcher& dispatcher = *world.getDispatcher();
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i)
    {
        btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        const btCollisionObject& body_a = *manifold.getBody0();
        const btCollisionObject& body_b = *manifold.getBody1();
        if (!body_a.getUserPointer() || !body_b.getUserPointer())
            continue;
        const bool has_tree =
            body_a.getUserIndex() == physics_tree_body_index || body_b.getUserIndex() == physics_tree_body_index;
        const size_t first_contact = contacts.size();
        bool breaks_tree = false;
        for (int point = 0; point < manifold.getNumContacts(); ++point)
        {
            const btManifoldPoint& touched = manifold.getContactPoint(point);
            contacts.push_back({make_side(body_a, touched.getPositionWorldOnA(), touched.m_normalWorldOnB),
                                make_side(body_b, touched.getPositionWorldOnB(), -touched.m_normalWorldOnB),
                                static_cast<float>(touched.getAppliedImpulse()), static_cast<uint32_t>(point),
                                substep_count});
            breaks_tree |= has_tree && touched.getAppliedImpulse() > felling_impulse;
        }
        if (!breaks_tree)
            continue;
        // A tree that breaks must neither stop nor damage what hit it.
        for (size_t i = first_contact; i < contacts.size(); ++i)
            contacts[i].breaks_tree = true;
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

void c_contact_log::fell_trees(c_scene& scene) const
{
    for (const c_physics_contact& contact : contacts)
    {
        for (const c_physics_user_record* owner : {contact.a.object->owner, contact.b.object->owner})
        {
            if (contact.impulse > felling_impulse && owner && owner->kind == e_physics_user::tree && owner->link)
                scene.trees->on_tree_contact(scene, *static_cast<c_tree_manager::tree_cell*>(owner->link),
                                             owner->index);
        }
    }
}

void c_contact_log::apply(const c_pseudo_object_table& objects, const c_vehicle_local_container& vehicles,
                          uint32_t world_tick)
{
    for (const c_physics_contact& contact : contacts)
    {
        if (are_joined(*contact.a.object, *contact.b.object))
            continue;
        if (!contact.breaks_tree)
            vehicle_impacts.add(contact);
        const c_physics_user_record* const a = contact.a.object->owner;
        const c_physics_user_record* const b = contact.b.object->owner;
        if (!a || !b)
            continue;
        add_touching_vehicles(contact);
        add_hit_character(contact.a, contact.b);
        add_hit_character(contact.b, contact.a);
        if (a->kind == e_physics_user::lava || b->kind == e_physics_user::lava)
            touch_lava(objects, vehicles, a->kind == e_physics_user::lava ? contact.b : contact.a,
                       a->kind == e_physics_user::lava ? *a : *b, world_tick + 4 * contact.index);
        run_into(objects, contact);
    }
    vehicle_impacts.apply(vehicles);
    contacts.clear();
}

void c_contact_log::add_touching_vehicles(const c_physics_contact& contact)
{
    const auto is_mobile = [](const mm_physics_scene_object& object)
    {
        return object.mass != 0 &&
               (object.owner->kind == e_physics_user::vehicle_body || object.owner->kind == e_physics_user::component);
    };
    const mm_physics_scene_object &a = *contact.a.object, &b = *contact.b.object;
    if (contact.index == 0 && is_mobile(a) && is_mobile(b) && a.owner->id != b.owner->id)
        touching_vehicles.insert(std::minmax({a.owner->id, b.owner->id}));
}

void c_contact_log::add_hit_character(const c_physics_contact::side& character, const c_physics_contact::side& other)
{
    if (character.object->owner->kind != e_physics_user::character)
        return;
    if (const uint32_t vehicle_id = find_vehicle_that_hits(character, other); vehicle_id != 0)
        hit_characters.insert({character.object->owner->object_id, vehicle_id});
}

static bool is_settling(const c_pseudo_object_table& objects, const c_physics_user_record& owner)
{
    const c_pseudo_object* const object =
        owner.kind == e_physics_user::creature ? objects.find_object(owner.object_id) : nullptr;
    return object && object->live && object->live->creature && object->live->creature->settling_ticks != 0;
}

// Damages a living thing that a creature runs into.
void c_contact_log::run_into(const c_pseudo_object_table& objects, const c_physics_contact& contact)
{
    constexpr float hurting_impulse = 250;
    constexpr int32_t living_group = 0x100;

    const bool is_first = contact.a.object->owner->kind == e_physics_user::creature;
    if (!is_first && contact.b.object->owner->kind != e_physics_user::creature)
        return;
    const mm_physics_scene_object& victim = *(is_first ? contact.b : contact.a).object;
    if (contact.impulse > hurting_impulse && victim.group & living_group &&
        !is_settling(objects, *contact.a.object->owner) && !is_settling(objects, *contact.b.object->owner))
        damage.push_back({victim.owner->object_id, contact.impulse / 50, false});
}

void c_contact_log::touch_lava(const c_pseudo_object_table& objects, const c_vehicle_local_container& vehicles,
                               const c_physics_contact::side& victim, const c_physics_user_record& lava,
                               uint32_t contact_tick)
{
    constexpr float igniting_heat = 0.25f;
    const float heat = lava.link ? static_cast<const c_volcano_manager::volcano*>(lava.link)->volcanic_heat : 1;
    if (!(heat > 0))
        return;
    constexpr int32_t burning_effect = 35;
    const auto show_every = [&](uint32_t ticks)
    {
        if (contact_tick % ticks == 0)
            effects.push_back({burning_effect, victim.point});
    };

    const e_physics_user kind = victim.object->owner->kind;
    const bool is_character = kind == e_physics_user::character;
    if (kind == e_physics_user::vehicle_body && heat >= igniting_heat && get_difficulty_settings().vehicle_damage)
    {
        vehicle_impacts.touch_lava(vehicles, victim);
        show_every(64);
    }
    if (!is_character && kind != e_physics_user::animal && kind != e_physics_user::creature)
        return;
    if (const c_pseudo_object* const object = objects.find_object(victim.object->owner->object_id))
    {
        burn(*object, is_character, std::min(heat * 150, 30.0f));
        show_every(is_character ? 16 : 32);
    }
}

void c_contact_log::burn(const c_pseudo_object& object, bool is_character, float amount)
{
    const c_difficulty_settings& settings = get_difficulty_settings();
    const bool is_vulnerable =
        !is_character || (object.char_type == e_char_type::player ? settings.player_damage : settings.npc_damage);
    const bool is_burnt =
        std::any_of(damage.begin(), damage.end(),
                    [&](const character_damage& done) { return done.is_hazard && done.object_id == object.id; });
    if (is_vulnerable && !is_burnt) // at most once per tick, however many contacts there are
        damage.push_back({object.id, amount, true});
}

void c_contact_log::broadcast(mm_network_api& network)
{
    vehicle_impacts.broadcast(network);
    for (const character_damage& done : damage)
        network.send_to_all<c_server_to_client_event_damage_character>(done.object_id, done.amount, done.is_hazard,
                                                                       false, false, mm_vec3(), mm_vec3{0, 1, 0});
    for (const effect& shown : effects)
        network.send_to_all<c_server_to_client_event_pfx_play_once>(shown.kind, shown.position, 1, 1);
    damage.clear();
    effects.clear();
}
