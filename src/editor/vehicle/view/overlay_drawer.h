// Draws overlay lists with OpenGL, and holds the meshes of the editors' overlays and outlines.
#pragma once

#include <optional>

#include "editor/vehicle/view/overlay_list.h"
#include "render/base/resources/owned_resource.h"

class c_renderer;
class mm_camera_perspective;

class c_overlay_drawer
{
public:
    // `resources` must stay alive until this is destroyed.
    c_overlay_drawer(mm_file_system& files, c_resource_manager_deferred& resources);

    const c_resource_mesh& get_mesh(e_editor_mesh mesh) const { return meshes[mesh].get(); }
    // Draws into the bound target, whose depth must be clear. The camera must be up to date.
    void draw(const c_overlay_list& overlays, const c_renderer& renderer, const mm_camera_perspective& camera) const;

private:
    std::vector<c_owned_mesh> meshes; // by e_editor_mesh
};
