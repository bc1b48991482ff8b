#include "vehicle/components/crew/inventory.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

e_item_category c_scene_vehicle_component_inventory::get_item_class() const
{
    return static_cast<e_item_category>(definition->settings->inventory_class);
}

bool c_scene_vehicle_component_inventory::has_foreign_item() const
{
    const bool is_ore = item_data.item == c_item_data::inventory_equipment_coal && item_data.uses != 0;
    return item_data.item != c_item_data::inventory_none &&
           (is_ore || item_data.item != definition->settings->inventory_default_item);
}

void c_scene_vehicle_component_inventory::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    // An empty locker has no element in XML.
    if (!archive.is_writing())
        item_data = {};
    archive.serialize("item_data", item_data);
}

void c_scene_vehicle_component_inventory::apply_initial_state()
{
    item_data = make_full_item(static_cast<c_item_data::e_item>(definition->settings->inventory_default_item));
}

// Coal and ammunition were paid for when the vehicle spawned. Other stock belongs to the locker's price. What else
// players have put in stays for take_cargo.
void c_scene_vehicle_component_inventory::refund_contents(c_component_refund& refund)
{
    const int32_t price = get_round_price(item_data);
    const bool is_coal = item_data.item == c_item_data::inventory_equipment_coal && item_data.uses == 0;
    refund.money += int64_t{price} * max(item_data.uses, 0);
    refund.coal += is_coal;
    if (price > 0 || is_coal || !has_foreign_item())
        item_data = {};
}

void c_scene_vehicle_component_inventory::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_transform, const c_component_render_options&)
{
    const c_component_family_meshes& meshes = *definition->family_meshes;
    // In the editor, a locker is empty and shows what it will be stocked with.
    const bool is_in_world = body && body->vehicle && body->vehicle->services;
    const auto item = static_cast<size_t>(is_in_world ? item_data.item : definition->settings->inventory_default_item);
    if (item >= std::size(meshes.item_meshes))
        return;
    const bool is_unloaded =
        is_in_world && item_data.item == c_item_data::inventory_equipment_speargun && item_data.uses < 1;
    c_moving_part_drawer(*this, list, world_transform, previous_transform)
        .add(is_unloaded ? meshes.speargun_unloaded_mesh : meshes.item_meshes[item]);
}
