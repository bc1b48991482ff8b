// A server's world without a session, with a user data folder for its addons.
#pragma once

#include "platform/role.h"
#include "scene/scene.h"
#include "scripting/addons/addon.h"
#include "scripting/addons/addon_manager.h"
#include "support/addon_files.h"
#include "support/process_state.h"
#include "support/test_addon.h"
#include "support/test_folder.h"

class addon_world : public testing::Test
{
protected:
    test_folder folder;
    const scoped_process_state process{e_test_role::hosting_player, &folder};
    mm_file_system files;
    c_scene scene;
    c_addon_manager& manager = *scene.missions_global;
};
