// A server's world without a session, with a user data folder for its addons.
#pragma once

#include "platform/role.h"
#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_manager.h"
#include "support/addon_files.h"
#include "support/test_addon.h"
#include "support/test_folder.h"

class addon_world : public testing::Test
{
protected:
    addon_world()
    {
        g_is_server = true;
        server_directory_override() = folder.path + "/";
    }
    ~addon_world() override
    {
        g_is_server = false;
        server_directory_override() = mm_string();
    }

    test_folder folder;
    mm_file_system files;
    c_scene scene;
    c_addon_manager& manager = *scene.missions_global;
};
