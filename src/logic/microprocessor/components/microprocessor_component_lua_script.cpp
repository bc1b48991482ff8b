#include "logic/microprocessor/components/microprocessor_component_lua_script.h"

#include "foundation/io/archive.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/property_rows.h"

void c_microprocessor_component_lua_script::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    constexpr uint32_t max_length = 8192; // the same for XML and binary, so that a received script is saved whole
    c_microprocessor_component_base::serialize(archive, context);
    if (!archive.is_writing() && context.has_flag(context.running))
        remote_output.receive(data_output.value);
    if (!context.has_flag(context.design))
        return;
    if (mm_xml_document* const document = archive.get_xml_document())
        document->serialize_string(archive.node(), "script", script_text, "", true, max_length);
    else
        archive.serialize("script", script_text);
}

void c_microprocessor_component_lua_script::attach(const c_microprocessor_runtime& runtime)
{
    context_value = runtime.context_value;
    script.io.input = &data_input.value;
    script.io.output = g_is_server ? &data_output.value : &local_output;
    script.property_source = runtime.properties;
    script.is_own = runtime.is_own;
    is_start_due = true;
}

void c_microprocessor_component_lua_script::detach()
{
    is_start_due = false;
    script.close_state();
}

void c_microprocessor_component_lua_script::tick(const c_component_tick& context)
{
    video_output.value = video_input.value;
    video_output.value.add_draw_source(context_value, script.number);
    if (std::exchange(is_start_due, false))
    {
        local_output = {};
        remote_output.restart();
        script.start(script_text, context.script_account);
    }
    script.tick(context.platform);
    if (!g_is_server)
        data_output.value = remote_output.update(local_output);
}

void c_microprocessor_component_lua_script::build_property_panel(c_property_rows& rows)
{
    constexpr uint32_t edit_script_action = 136;
    rows.add_text_icon_button(get_localized_text(e_text::edit_script), "lua", edit_script_action);
}
