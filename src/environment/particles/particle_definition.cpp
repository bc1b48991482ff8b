#include "environment/particles/particle_definition.h"

#include "foundation/io/xml_object_file.h"

void c_particle_definition::load(mm_file_system& files)
{
    *this = {.name = name, .index = index};
    static_cast<void>(load_xml_object_file(files, "graphics/particles/" + name, *this, "definition"));
}

void c_particle_definition::serialize(mm_archive& archive)
{
    const c_particle_definition defaults;
    archive.serialize("lifetime", lifetime, defaults.lifetime);
    archive.serialize("lifetime_variation", lifetime_variation, defaults.lifetime_variation);
    archive.serialize("spawn_magnitude", spawn_magnitude, defaults.spawn_magnitude);
    archive.serialize("velocity_damping", velocity_damping, defaults.velocity_damping);
    archive.serialize("wind_factor", wind_factor, defaults.wind_factor);
    archive.serialize("velocity_base", velocity_base, defaults.velocity_base);
    archive.serialize("velocity_variation", velocity_variation, defaults.velocity_variation);
    archive.serialize("velocity_acceleration", velocity_acceleration, defaults.velocity_acceleration);
    archive.serialize("scale_start", scale_start, defaults.scale_start);
    archive.serialize("scale_end", scale_end, defaults.scale_end);
    archive.serialize("color_start", color_start, defaults.color_start);
    archive.serialize("color_end", color_end, defaults.color_end);
    archive.serialize("color_variation", color_variation, defaults.color_variation);
    archive.serialize("is_dissolve", is_dissolve, defaults.is_dissolve);
    archive.serialize("is_strip", is_strip, defaults.is_strip);
    archive.serialize("is_fire", is_fire, defaults.is_fire);
    archive.serialize("strip_threshold", strip_threshold, defaults.strip_threshold);
}
