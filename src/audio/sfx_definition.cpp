#include "audio/sfx_definition.h"

#include "foundation/io/archive.h"

void c_sfx_loop_definition::serialize(mm_archive& archive)
{
    archive.serialize("sfx_filename_start", sfx_filename_start);
    archive.serialize("sfx_filename_loop", sfx_filename_loop);
    archive.serialize("sfx_filename_end", sfx_filename_end);
    archive.serialize("sfx_gain", sfx_gain, 1.0f);
    archive.serialize("sfx_loop_start_time", sfx_loop_start_time, 0.75f);
    archive.serialize("sfx_loop_blend_duration", sfx_loop_blend_duration, 10.0f);
    archive.serialize("sfx_volume_fade_speed", sfx_volume_fade_speed, 1.0f);
    archive.serialize("sfx_pitch_fade_speed", sfx_pitch_fade_speed, 1.0f);
}

void c_sfx_definition::serialize(mm_archive& archive)
{
    archive.serialize("sfx_name", sfx_name);
    archive.serialize("sfx_range_inner", sfx_range_inner, 1.0f);
    archive.serialize("sfx_range_outer", sfx_range_outer, 10.0f);
    archive.serialize("sfx_priority", sfx_priority, 0.5f);
    archive.serialize("sfx_is_underwater_affected", sfx_is_underwater_affected, true);
    archive.serialize_list("sfx_layers", "sfx_layer", layers);
}
