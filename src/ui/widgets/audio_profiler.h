// Developer panels that show the layout of a scene's audio: its positional channels and its ambience layers.
#pragma once

#include "foundation/string.h"
#include "render/base/ui/ui_element.h"

class c_audio_environment_manager;
class c_audio_positional_manager;
class c_sound_bank;

class c_ui_positional_channel_profiler final : public mm_ui_element_composite
{
public:
    explicit c_ui_positional_channel_profiler(const c_audio_positional_manager* manager);

    void init(mm_ui_draw_context& ui) override;

    const c_audio_positional_manager* const manager;
};

class c_ui_audio_environment_manager_profiler final : public mm_ui_element_composite
{
public:
    c_ui_audio_environment_manager_profiler(const c_sound_bank* sounds, const c_audio_environment_manager* manager);

    void init(mm_ui_draw_context& ui) override;

    const c_sound_bank* const sounds;
    const c_audio_environment_manager* const manager;
};
