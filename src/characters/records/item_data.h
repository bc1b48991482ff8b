// One item in an inventory, or lying in the world.
#pragma once

#include "characters/records/item_list.h"
#include "foundation/vector.h"

struct c_item_data
{
#define ITEM_ID(id, ...) id,
    enum e_item : int32_t
    {
        inventory_none,
        INVENTORY_ITEMS(ITEM_ID) item_count
    };
#undef ITEM_ID

    e_item item = inventory_none;
    float oxygen = 0; // whatever the item runs on: air, battery charge, water, gas
    int32_t uses = 0; // what is left of it, or a mode, a channel, the kind of ore
    bool is_active = false;
    mm_color8 color = {255, 255, 255, 255};
    uint32_t vehicle_inventory_id = 0;
    bool is_surpressed = false; // can't be used, because the hands are taken
};
