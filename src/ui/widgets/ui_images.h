// Registration of the sprites that widgets look up by name.
#pragma once

#include "foundation/string.h"

class mm_file_system;
struct mm_ui_draw_context;

// Registers a whole texture as one sprite. The size is in pixels.
void register_image(mm_ui_draw_context& ui, const mm_string& sprite_name, const mm_string& path, int32_t width,
                    int32_t height);

// Registers the standard sprites and atlases. Call before adding widgets.
void register_main_ui_images(mm_file_system& files, mm_ui_draw_context& ui);
