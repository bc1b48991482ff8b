#include "audio/sound_bank.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "scene/scene.h"
#include "vehicle/framework/mesh/component_resources.h"

#include <gtest/gtest.h>

static uint32_t count(const mm_resource_list& list)
{
    uint32_t found = 0;
    list.find([&](const mm_resource&) { return ++found, false; });
    return found;
}

TEST(scene_drawing, resources_last_for_one_session)
{
    mm_platform platform;
    uint64_t connect_target = 0;
    const c_application_data session{nullptr, connect_target, nullptr};
    mm_resource_manager resources;
    c_resource_manager_deferred deferred;
    c_scene scene;
    uint32_t sounds = 0;
    for (int i = 0; i < 2; ++i)
    {
        scene.start_session(platform.file_system, session);
        EXPECT_FALSE(scene.component_resources);
        scene.create_resources(platform.file_system, deferred);
        deferred.flush(resources);
        EXPECT_GT(count(resources.geometries), 0u);
        EXPECT_TRUE(i == 0 || scene.sound_bank->names.size() == sounds);
        sounds = scene.sound_bank->names.size();

        scene.clear_session();
        deferred.flush(resources);
        EXPECT_EQ(count(resources.geometries), 0u);
    }
}
