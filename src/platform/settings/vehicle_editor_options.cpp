#include "platform/settings/vehicle_editor_options.h"

c_vehicle_editor_options::c_vehicle_editor_options() : slot_names(10), slot_codes(10)
{
    constexpr const char* first_names[] = {"01_block", "02_wedge", "03_pyramid", "04_invpyramid"};
    constexpr const char* first_codes[] = {"7", "8", "2", "3"};
    for (uint32_t i = 0; i < 4; ++i)
    {
        slot_names[i] = first_names[i];
        slot_codes[i] = first_codes[i];
    }
}
