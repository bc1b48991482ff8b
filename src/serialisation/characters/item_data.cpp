#include "serialisation/characters/item_data.h"

#include "foundation/io/archive.h"
#include "foundation/math/finite.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"

mm_string get_resource_item_name(int32_t kind)
{
    return get_localized_text(kind >= 1 && kind <= 11 ? e_text::iron_ore + (kind - 1) : e_text::coal);
}

uint32_t get_resource_item_lifespan(int32_t kind)
{
    const bool is_precious = kind == 3 || (kind >= 6 && kind <= 11); // gold ore and all ingots
    return is_precious ? 14400 : 3600;
}

mm_string c_item_data::get_display_name(const mm_string& table_name) const
{
    return item == inventory_equipment_coal ? get_resource_item_name(uses) : table_name;
}

mm_string c_item_data::get_detail_text(const mm_string& detail) const
{
    return item == inventory_equipment_coal ? mm_string() : detail;
}

void c_item_data::serialize(mm_archive& archive)
{
    archive.serialize("item", item);
    archive.serialize("oxygen", oxygen);
    archive.serialize("uses", uses);
    archive.serialize("is_active", is_active);
    archive.serialize("color", color, {255, 255, 255, 255});
    archive.serialize("vehicle_inventory_id", vehicle_inventory_id);
    archive.serialize("is_surpressed", is_surpressed);
}

void c_item_data::serialize_stream(mm_byte_stream& stream)
{
    stream.serialize(item, oxygen, uses, is_active, color, vehicle_inventory_id, is_surpressed);
    stream.failed |= !stream.writing && !make_finite(oxygen);
}
