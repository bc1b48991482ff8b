// Measures the tick in which a player places a block on a vehicle of 20,000 blocks, with all its meshes.
#include "editor/vehicle/vehicle_editor.h"
#include "foundation/io/file_system.h"
#include "platform/role.h"
#include "ratio.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "vehicle/framework/definition/definition_library.h"

namespace
{
constexpr mm_vec3i size = {40, 10, 50}; // voxels

mm_buffer write_design()
{
    std::string text = "<vehicle data_version=\"3\"><bodies><body unique_id=\"1\"><components>";
    for (int32_t x = 0; x < size.x; ++x)
        for (int32_t y = 0; y < size.y; ++y)
            for (int32_t z = 0; z < size.z; ++z)
                text += "<c><o r=\"1,0,0,0,1,0,0,0,1\"><vp x=\"" + std::to_string(x - size.x / 2) + "\" y=\"" +
                        std::to_string(y) + "\" z=\"" + std::to_string(z - size.z / 2) + "\"/></o></c>";
    text += "</components></body></bodies></vehicle>";
    return mm_buffer(text.data(), text.size());
}
} // namespace

int main()
{
    constexpr double limit_ms = 16;
    constexpr int block_count = 200;
    g_is_server = g_is_dedicated_server = false;
    mm_file_system files;
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
    c_vehicle_component_definition_library library;
    library.load_definitions(files);
    c_vehicle_editor_options options;
    uint32_t backup_slot = 0;
    c_vehicle_editor editor(library, options, files, backup_slot);
    editor.document.resources = &deferred;
    editor.enter({"bench", {}, {24, 24, 24}}, write_design());
    editor.placement.choose_definition(*library.find_definition("01_block"));
    deferred.discard(manager);

    double worst = 0, total = 0;
    for (int i = 0; i < block_count; ++i)
    {
        const mm_vec3i top = {i * 7 % size.x - size.x / 2, size.y - 1, i * 11 % size.z - size.z / 2};
        const mm_vec2 point = editor.camera.camera.project_to_screen(editing::to_meters(top) + mm_vec3d{0, 0.12, 0});
        const double start = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID);
        editor.on_mouse_move({point.x, -point.y}, {}, 0);
        editor.on_mouse_button(0, true);
        editor.on_mouse_button(0, false);
        editor.update();
        const double time = get_cpu_ms(CLOCK_PROCESS_CPUTIME_ID) - start;
        worst = std::max(worst, time);
        total += time;
        deferred.discard(manager);
    }
    const size_t placed =
        editing::list_components(*editor.document.vehicle).size() - static_cast<size_t>(size.x) * size.y * size.z;
    const bool is_valid = placed > block_count / 2, is_fast = worst <= limit_ms;
    std::printf("placing %zu blocks on a vehicle of 20,000: %.1f ms each, at worst %.1f ms, at most %.0f ms%s%s\n",
                placed, total / block_count, worst, limit_ms, is_fast ? "" : "  TOO SLOW",
                is_valid ? "" : "  NOT PLACED");
    return is_fast && is_valid ? 0 : 1;
}
