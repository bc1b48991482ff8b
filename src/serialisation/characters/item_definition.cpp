#include "serialisation/characters/item_definition.h"

// clang-format off
#define ITEM_ROW(id, item_name, item_category, ...) \
    {.key = #id, .name = item_name, .category = e_item_category::item_category __VA_OPT__(, ) __VA_ARGS__},

constexpr std::array<c_item_definition, c_item_data::item_count> g_inventory_item_table = {{
    {.key = "", .name = "", .category = e_item_category::none},
    INVENTORY_ITEMS(ITEM_ROW)
}};
// clang-format on

const c_item_definition& get_item_definition(c_item_data::e_item item)
{
    const uint32_t index = static_cast<uint32_t>(item);
    return g_inventory_item_table[index < g_inventory_item_table.size() ? index : 0];
}

c_item_data make_full_item(c_item_data::e_item item)
{
    const c_item_definition& definition = get_item_definition(item);
    return {.item = item, .oxygen = definition.full_amount, .uses = definition.full_count};
}
