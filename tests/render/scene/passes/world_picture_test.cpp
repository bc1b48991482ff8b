#include <algorithm>

#include "environment/ocean/scene_ocean.h"
#include "platform/application_data.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/render_resource_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "scene/sky_state.h"
#include "support/off_screen.h"
#include "support/process_state.h"
#include "support/vehicle_rig.h"

TEST(world_picture_slow, open_sea_by_day_at_night_and_from_below)
{
    const scoped_process_state process{e_test_role::hosting_player};
    mm_platform platform;
    uint64_t connect_target = 0;
    const c_application_data application_data{nullptr, connect_target, nullptr};
    mm_resource_manager manager;
    c_resource_manager_deferred deferred;
    c_render_resource_set resources;
    vehicle_rig rig;
    c_scene& scene = rig.scene;
    off_screen screen = {platform, manager, 640, 360};
    c_renderer renderer;
    renderer.initialise(platform, application_data, manager,
                        {.flags = graphics_flag_ocean_foam, .shadow_resolution = e_graphics_quality::low});
    scene.create_resources(rig.files, deferred);
    resources.load(rig.files, deferred);
    uint32_t random_state = 7;
    scene.ocean->start_session(random_state, nullptr);
    scene.ocean->set_target_wind({10, 6});
    for (uint32_t tick = 1; tick <= 3; ++tick)
        scene.ocean->update(tick);

    const auto capture = [&](const char* name, float day_fraction, double height)
    {
        scene.sky_state->sample_keyframes(day_fraction, {}, 0);
        scene.sky_state->update_sun_and_moon(day_fraction);
        mm_camera_perspective camera;
        mat4d_get_translation(camera.transform) = {0, height, 0};
        c_draw_list_set set;
        set.flags = render_flag_world_view;
        build_world_draw_lists(
            deferred, scene, {.position = {0, height, 0}, .camera_underwater = height < 0, .undersurface = height < 0},
            {}, set, resources);
        set.output = screen.target;
        deferred.flush(manager);
        manager.create_pending(platform.file_system);
        while (manager.process_pending(platform.file_system))
            continue;
        renderer.cull_draw_list_set(platform, set, camera);
        const test_image image = screen.capture(
            [&] {
                renderer.render_frame(platform, set, get_frame_meshes(resources), renderer.main_targets, camera, camera,
                                      camera);
            });
        image.save(name);
        return image;
    };
    const test_image noon = capture("world_noon", 0.5f, 8), night = capture("world_night", 0, 8),
                     below = capture("world_below", 0.5f, -4);
    const mm_color8 sky = noon.at(320, 350), sea = noon.at(320, 10);
    EXPECT_GT(sky.b, sky.r);
    EXPECT_GT(sky.g, sea.g + 30);
    EXPECT_GT(sky.g, night.at(320, 350).g + 60);
    EXPECT_GT(noon.at(320, 200).g, below.at(320, 200).g + 30);
}
