#include "game_states/simulation/system_report.h"

#include "foundation/io/file_name.h"
#include "foundation/log.h"
#include "platform/application_data.h"
#include "platform/text/localization.h"

static void write_report_lines(FILE* file, const c_application_data& application_data)
{
    const auto text = get_localized_text;
    uint32_t width = 10;
    for (uint32_t id = 465; id <= 488; ++id)
    {
        if (id != 470 && id != 478 && id != 484 && id != 486) // These aren't labels.
            width = std::max(width, text(id).length());
    }
    const auto line = [&](const mm_string& label, const mm_string& value)
    { std::fprintf(file, "%*s: %s\n", static_cast<int>(width), label.c_str(), value.c_str()); };
    const auto number = [](uint32_t value) { return mm_string(std::to_string(value)); };
    const auto on_off = [&](uint32_t id, uint32_t bit) { line(text(id), text(bit ? 495 : 494)); };
    const auto level = [&](uint32_t id, e_graphics_quality quality)
    { line(text(id), text(quality == e_graphics_quality::disabled ? 494 : 495 + static_cast<uint32_t>(quality))); };

    const c_hardware_description& hardware = application_data.hardware;
    std::fprintf(file, "==========%s==========\n", text(1840).c_str());
    line(text(1844), hardware.os);
    line(text(1845), hardware.cpu);
    line(text(1846), number(hardware.ram_mb) + "MB RAM");
    line(text(1847), hardware.gpu_vendor);
    line(text(1848), hardware.gpu);
    line("OpenGL", hardware.opengl_version);

    const c_persistent_data_graphics::data& graphics = application_data.graphics;
    const c_user_settings& settings = application_data.settings;
    std::fprintf(file, "\n==========%s==========\n", text(1841).c_str());
    line(text(465), text(489 + static_cast<uint32_t>(graphics.window_mode)));
    line(text(466), number(graphics.resolution_width) + "x" + number(graphics.resolution_height));
    line(text(467), text(491 + static_cast<uint32_t>(graphics.antialiasing_mode)));
    on_off(468, graphics.flags & graphics_flag_vsync);
    line(text(469), number(graphics.view_distance) + " " + text(470));
    std::fputc('\n', file);
    on_off(471, graphics.flags & graphics_flag_motion_blur);
    on_off(473, graphics.flags & graphics_flag_bloom);
    level(475, graphics.shadow_quality);
    level(476, graphics.shadow_resolution);
    level(477, graphics.light_volume_quality);
    level(479, graphics.ssao_quality);
    std::fputc('\n', file);
    on_off(480, settings.input_flags & input_flag_vehicle_foam);
    on_off(481, graphics.flags & graphics_flag_ocean_foam);
    on_off(472, graphics.flags & graphics_flag_ocean_reflections);
    level(482, graphics.tree_quality);
    level(483, graphics.monitor_quality);
    std::fputc('\n', file);
    line(text(485), number(settings.fov_first_person) + " " + text(486));
    line(text(487), number(settings.fov_first_person_vehicle) + " " + text(486));
    line(text(488), number(settings.fov_third_person) + " " + text(486));
    std::fprintf(file, "\n===========%s==========\n", text(577).c_str());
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
    std::fprintf(file, "\"%s\" %s: %s\n", name.c_str(), get_localized_text(1838).c_str(),
                 format_time("%d-%m-%Y %H:%M:%S").c_str());
    return path;
}
