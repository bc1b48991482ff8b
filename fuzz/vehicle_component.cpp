// Reads a vehicle component. The first byte selects the format and data version; the rest is the data.
#include "foundation/io/archive.h"
#include "require.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/plain_components.h"
#include "vehicle/framework/definition/component_definition.h"
#include "write_object.h"

namespace
{
bool read(c_scene_vehicle_component_base& component, e_archive_format format, const mm_buffer& bytes,
          const c_vehicle_serialize_context& context)
{
    mm_archive archive(format, false);
    if (!archive.load_buffer(bytes) || !archive.begin_object("o"))
        return false;
    component.serialize(archive, context);
    component.resize_surface_colors();
    return true;
}
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    if (size == 0)
        return 0;
    c_vehicle_component_definition definition;
    c_vehicle_component_surface surfaces[3];
    definition.surfaces = surfaces;
    c_vehicle_serialize_context context;
    context.flags = 5;

    c_scene_vehicle_component_basic_dynamic component;
    component.set_definition(&definition);
    component.data_version = data[0] >> 1 & 3;
    if (!read(component, data[0] & 1 ? e_archive_format::binary : e_archive_format::xml,
              mm_buffer(data + 1, static_cast<uint32_t>(size - 1)), context))
        return 0;
    require(component.surface_colors.size() == 3);

    // The first copy drops the alpha of legacy colors. Further copies must be identical.
    mm_buffer written = write_object(e_archive_format::binary, "o", component, context);
    for (int i = 0; i < 2; ++i)
    {
        c_scene_vehicle_component_basic_dynamic copy;
        copy.set_definition(&definition);
        require(read(copy, e_archive_format::binary, written, context));
        const mm_buffer again = write_object(e_archive_format::binary, "o", copy, context);
        require(i == 0 || again == written);
        written = again;
    }
    return 0;
}
