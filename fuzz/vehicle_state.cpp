// Loads a damaged state file into a vehicle with every component. The input lists edits of the vehicle's own state:
// where (a u32, modulo the text's length) and the byte to put there.
#include <cstring>

#include "check_numbers.h"
#include "foundation/io/archive.h"
#include "scene/streaming/vehicle_streaming.h"
#include "support/every_definition.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "world_folder.h"

namespace
{
struct edited_vehicle
{
    edited_vehicle()
    {
        rig.tick(3);
        state = take_vehicle_snapshot(rig.scene, vehicle)->get_state_text();
        require(!state.empty());
    }

    const world_folder folder{"vehicle_state"};
    vehicle_rig rig;
    c_scene_vehicle& vehicle = rig.spawn(design_with_every_definition(*rig.scene.tech_tree), {0, 20, 0});
    mm_string state;
};
} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static edited_vehicle world;
    mm_string text = world.state;
    for (; size >= 5; size -= 5, data += 5)
    {
        uint32_t place;
        std::memcpy(&place, data, sizeof(place));
        text[place % text.length()] = static_cast<char>(data[4]);
    }
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(text))
        return 0;
    world.vehicle.serialize_state_file(archive, world.rig.physics);
    world.rig.tick();
    world.rig.damages.clear();
    check_numbers(world.vehicle);
    return 0;
}
