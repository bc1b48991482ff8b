#include "logic/microprocessor_component_lua_script.h"

#include "serialisation/vehicle_serialize_context.h"
#include "support/record_copy.h"

struct c_script_component final : c_microprocessor_component_lua_script
{
    uint32_t get_type() const override { return 56; }
};

// Longer than XML keeps of other texts, so that it must not be cut.
TEST(microprocessor_component_lua_script, keeps_its_text_in_both_forms)
{
    const c_vehicle_serialize_context context = {.flags = 5};
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        c_script_component written, read;
        written.script_text = std::string(8000, 'x') + "\n-- <end> \"";
        read_record(format, write_record(format, written, context), read, context);
        EXPECT_EQ(read.script_text, written.script_text);
    }
}
