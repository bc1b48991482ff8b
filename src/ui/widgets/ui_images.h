// The pictures that the widgets ask for by name.
#pragma once

#include "foundation/string.h"

class mm_file_system;
struct mm_ui_draw_context;

// A sprite that is a whole texture, of that size in pixels.
void register_image(mm_ui_draw_context& ui, const mm_string& sprite_name, const mm_string& path, int32_t width,
                    int32_t height);

// Before the first widget is added.
void register_main_ui_images(mm_file_system& files, mm_ui_draw_context& ui);
