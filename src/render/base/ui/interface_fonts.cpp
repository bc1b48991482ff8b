#include "render/base/ui/interface_fonts.h"

#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "platform/application_data.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/ui.h"

mm_ui_font load_ui_font(mm_file_system& files, mm_resource_manager& resources, const mm_string& name)
{
    const mm_string path = "graphics/fonts/" + name;
    auto font = std::make_shared<mm_bitmap_font>();
    if (!font->load(files, path + ".xml"))
    {
        log_line("Can't read the font rom/%s.xml", path.c_str());
        return {};
    }
    return {font, resources.create_texture(mm_file_root::rom, path + "_0.txtr", {.wrap = e_texture_wrap::clamp})};
}

void load_interface_fonts(mm_file_system& files, mm_resource_manager& resources, c_application_data& application_data)
{
    const auto load = [&](c_interface_font& stored, const char* name)
    {
        if (stored.font)
            return;
        const mm_ui_font loaded = load_ui_font(files, resources, name);
        stored = {loaded.font, loaded.texture};
    };
    load(application_data.interface_font, "interface");
    load(application_data.code_font, "code");
}

void release_interface_fonts(mm_resource_manager& resources, c_application_data& application_data)
{
    for (c_interface_font* const font : {&application_data.interface_font, &application_data.code_font})
    {
        resources.textures.release_resource(font->texture);
        *font = {};
    }
}
