#include "serialisation/world/active_transponder.h"
#include "serialisation/world/environment_records.h"
#include "support/record_copy.h"

namespace
{

// Expects both formats to round-trip to the same XML, and the binary form to have the given size.
template <class record_type> void expect_kept(record_type record, uint32_t binary_size)
{
    const std::string text = write_xml(record);
    EXPECT_EQ(write_record(e_archive_format::binary, record).size, binary_size) << text;
    for (const e_archive_format format : {e_archive_format::xml, e_archive_format::binary})
    {
        record_type copy;
        read_record(format, write_record(format, record), copy);
        EXPECT_EQ(write_xml(copy), text);
    }
}

} // namespace

TEST(save_records, round_trip_in_both_formats)
{
    expect_kept(c_active_transponder{1, c_active_transponder::no_body, {2, 3, -4}, true, {5, 6.5, 7}}, 45);
    expect_kept(c_env_meteor{{1, 2, 3}, {4, 5, 6}, 0.5f, true}, 53);
    expect_kept(c_scene_oil_deposit{{1, 2, 3}, 4, 5, 6}, 36);

    c_env_drill_rod rod;
    rod.removed = rod.destroy = true;
    rod.p1 = {1, 2, 3};
    rod.p2 = {4, 5, 6};
    rod.segments = 9;
    rod.vehicle_constraints = {{{1, 2, 3}, 4, 5, true, false}, {{0, 0, 0}, 0, 0, false, true}};
    expect_kept(rod, 2 + 4 + 48 + 4 + 2 + 2 * 22);
}

TEST(save_records, xml_omits_defaults)
{
    c_env_drill_rod rod;
    rod.pseudo_id = 0;
    rod.segments = 2;
    rod.p2 = {0, 0, 10};
    EXPECT_EQ(write_xml(rod), "<record segments=\"2\"><p2 z=\"10\"/><vehicle_constraints/></record>");
    c_env_meteor meteor = {.tsunami_impact = true};
    EXPECT_EQ(write_xml(meteor), "<record tsunami_impact=\"true\"/>");
}
