// Applies a player's use of a rope hook: tying a rope, hose or cable to it, or taking one off.
#include "characters/character.h"
#include "game/characters/attachments.h"
#include "game/characters/equipment.h"
#include "game/events/event_handlers.h"
#include "game/events/loading_peers.h"
#include "game/interaction/interaction_rules.h"
#include "network/events/component_events.h"
#include "scene/scene.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"

namespace
{

// Both functions return the item that the slot holds afterwards, or nothing if nothing has happened.
struct c_rope_hook_use
{
    std::optional<c_item_data> tie(c_item_data item) const;
    std::optional<c_item_data> untie() const;

    c_scene_ropes& ropes;
    mm_physics_scene& physics;
    c_scene_vehicle_component_rope_hook& hook;
    c_rope_holder holder;
    uint64_t account;
};

std::optional<c_item_data> c_rope_hook_use::tie(c_item_data item) const
{
    const e_rope_type type = get_rope_type_of_item(item.item);
    const float length = get_rope_item_length(item);
    bool too_far = false;

    const c_rope* const held = ropes.find_held_rope(holder.character_id);
    if (!held)
    {
        if (!ropes.can_connect_hook_to_character(type, *holder.body, &hook, length, too_far) ||
            !ropes.create_held_rope(physics, hook, holder, type, length))
            return std::nullopt;
        item.is_active = true;
        return item;
    }
    c_scene_vehicle_component_rope_hook* const first = held->anchor_a.hook;
    if (!ropes.can_connect_hooks(type, first, &hook, length, too_far))
        return std::nullopt;
    ropes.destroy_rope(physics, *held);
    if (c_rope* const rope = ropes.create_rope(physics, *first, hook, type, length, /*activate*/ true))
        rope->tied_by = account;
    return c_item_data();
}

std::optional<c_item_data> c_rope_hook_use::untie() const
{
    const c_rope* const rope = ropes.find_rope_to_untie(hook);
    if (!rope)
        return std::nullopt;
    c_scene_vehicle_component_rope_hook* const other =
        rope->anchor_a.hook == &hook ? rope->anchor_b.hook : rope->anchor_a.hook;
    const e_rope_type type = rope->rope_type;
    ropes.destroy_rope(physics, *rope);
    c_item_data item;
    item.item = c_item_data::e_item(get_item_of_rope_type(type));
    item.is_active = other != &hook && ropes.create_held_rope(physics, *other, holder, type, 0);
    return item;
}

} // namespace

void apply_event(const c_session& session, c_server_to_client_event_use_rope_hook& event)
{
    constexpr uint32_t grace_ticks = 60; // for the slot's new item to reach every process
    c_scene& scene = session.scene;
    const auto is_user = [&](const c_pseudo_object* object)
    { return object->get_character() && object->char_network_peer_id == event.peer_id; };
    const auto user = std::ranges::find_if(scene.dynamics->live_objects, is_user);
    c_scene_vehicle_component_base* const component = find_linked_component(scene, event.component);
    const auto slot = static_cast<uint32_t>(event.slot_index);
    if (user == scene.dynamics->live_objects.end() || !component || !component->as_rope_hook() ||
        slot >= c_character_inventory::outfit_slot)
        return;

    c_pseudo_object& record = **user;
    c_scene_object_character& character = *record.get_character();
    const c_rope_hook_use use = {*scene.ropes,
                                 *scene.physics,
                                 *component->as_rope_hook(),
                                 {record.id, event.peer_id, character.get_body()},
                                 record.char_steam_id};
    const bool is_tying =
        event.attach && get_item_of_rope_type(get_rope_type_of_item(event.item.item)) == event.item.item;
    const std::optional<c_item_data> item = is_tying ? use.tie(event.item) : use.untie();
    if (!item)
        return;
    character.attach_countdown = grace_ticks;
    record.set_inventory_item(slot, *item);
    show_inventory(session, record);
    resend_slot_to_loading_peers(session.network, record, slot);
    resend_ropes_to_loading_peers(session);
    play_equipment_sound(scene, character, is_tying ? event.item.item : item->item, "primary", true, 1, 1);
}
