#include "game_states/simulation/system_report.h"

#include "foundation/io/file_name.h"
#include "foundation/log.h"
#include "platform/application_data.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"

static void write_report_lines(FILE* file, const c_application_data& application_data)
{
    const auto text = get_localized_text;
    uint32_t width = 10;
    for (e_text id = e_text::window_mode; id <= e_text::third_person; id = id + 1)
    {
        if (id != e_text::meters && id != e_text::quality && id != e_text::fov_title &&
            id != e_text::degrees) // These aren't labels.
            width = std::max(width, text(id).length());
    }
    const auto line = [&](const mm_string& label, const mm_string& value)
    { std::fprintf(file, "%*s: %s\n", static_cast<int>(width), label.c_str(), value.c_str()); };
    const auto number = [](uint32_t value) { return mm_string(std::to_string(value)); };
    const auto on_off = [&](e_text id, uint32_t bit)
    { line(text(id), text(bit ? e_text::enabled : e_text::disabled)); };
    const auto level = [&](e_text id, e_graphics_quality quality)
    {
        line(text(id),
             text(quality == e_graphics_quality::disabled ? e_text::disabled
                                                          : e_text::enabled + static_cast<uint32_t>(quality)));
    };

    const c_hardware_description& hardware = application_data.hardware;
    std::fprintf(file, "==========%s==========\n", text(e_text::hardware).c_str());
    line(text(e_text::os), hardware.os);
    line(text(e_text::cpu), hardware.cpu);
    line(text(e_text::ram), number(hardware.ram_mb) + "MB RAM");
    line(text(e_text::gpu_vendor), hardware.gpu_vendor);
    line(text(e_text::gpu), hardware.gpu);
    line("OpenGL", hardware.opengl_version);

    const c_persistent_data_graphics::data& graphics = application_data.graphics;
    const c_user_settings& settings = application_data.settings;
    std::fprintf(file, "\n==========%s==========\n", text(e_text::config).c_str());
    line(text(e_text::window_mode), text(e_text::windowed + static_cast<uint32_t>(graphics.window_mode)));
    line(text(e_text::resolution), number(graphics.resolution_width) + "x" + number(graphics.resolution_height));
    line(text(e_text::antialiasing_mode), text(e_text::none + static_cast<uint32_t>(graphics.antialiasing_mode)));
    on_off(e_text::vsync, graphics.flags & graphics_flag_vsync);
    line(text(e_text::view_distance), number(graphics.view_distance) + " " + text(e_text::meters));
    std::fputc('\n', file);
    on_off(e_text::motion_blur, graphics.flags & graphics_flag_motion_blur);
    on_off(e_text::bloom, graphics.flags & graphics_flag_bloom);
    level(e_text::shadow_quality, graphics.shadow_quality);
    level(e_text::shadow_resolution, graphics.shadow_resolution);
    level(e_text::light_volume_quality, graphics.light_volume_quality);
    level(e_text::ssao_quality, graphics.ssao_quality);
    std::fputc('\n', file);
    on_off(e_text::vehicle_foam, settings.input_flags & input_flag_vehicle_foam);
    on_off(e_text::ocean_foam, graphics.flags & graphics_flag_ocean_foam);
    on_off(e_text::ocean_reflections, graphics.flags & graphics_flag_ocean_reflections);
    level(e_text::tree_quality, graphics.tree_quality);
    level(e_text::monitor_quality, graphics.monitor_quality);
    std::fputc('\n', file);
    line(text(e_text::first_person), number(settings.fov_first_person) + " " + text(e_text::degrees));
    line(text(e_text::first_person_vehicle), number(settings.fov_first_person_vehicle) + " " + text(e_text::degrees));
    line(text(e_text::third_person), number(settings.fov_third_person) + " " + text(e_text::degrees));
    std::fprintf(file, "\n===========%s==========\n", text(e_text::benchmark).c_str());
}

mm_string write_system_report(c_application_data& application_data, const mm_string& folder, std::time_t now)
{
    std::tm utc;
    gmtime_r(&now, &utc);
    const auto format_time = [&](const char* format)
    {
        char formatted[64];
        return mm_string(std::string_view(formatted, std::strftime(formatted, sizeof(formatted), format, &utc)));
    };
    application_data.benchmark_report.reset();
    const mm_string& name = application_data.benchmark_name;
    const mm_string file_name = name + format_time("_%d-%m-%Y_%H-%M-%S.txt");
    const mm_string path = folder + file_name;
    FILE* const file = is_plain_file_name(file_name) ? std::fopen(path.c_str(), "w") : nullptr;
    if (!file)
    {
        log_line("Can't create the benchmark report %s", path.c_str());
        return {};
    }
    application_data.benchmark_report.reset(file, [](FILE* report) { std::fclose(report); });
    write_report_lines(file, application_data);
    std::fprintf(file, "\"%s\" %s: %s\n", name.c_str(), get_localized_text(e_text::begin).c_str(),
                 format_time("%d-%m-%Y %H:%M:%S").c_str());
    return path;
}
