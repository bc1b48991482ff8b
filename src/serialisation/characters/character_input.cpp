#include "serialisation/characters/character_input.h"

#include "foundation/io/byte_stream.h"
#include "foundation/math/finite.h"

void c_character_input::reset()
{
    const bool was_active = active;
    clear();
    active = was_active;
    buttons_changed = move_changed = all_changed = true;
    axes_changed = 0xFF;
}

void c_character_input::serialize(mm_byte_stream& stream)
{
    stream.serialize(buttons, buttons_extra, move, view, active);
    for (float& axis : axes)
        stream.serialize(axis);
    if (stream.writing)
        return;
    for (float& axis : axes)
        stream.failed |= !make_finite(axis); // non-finite values must not reach the physics
    for (float* const value : {&move.x, &move.y, &view.x, &view.y})
        stream.failed |= !make_finite(*value);
}
