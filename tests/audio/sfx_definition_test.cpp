#include "audio/sfx_definition.h"
#include "support/record_copy.h"

TEST(sfx_definition, xml_omits_defaults)
{
    c_sfx_definition sound;
    EXPECT_EQ(write_xml(sound), "<record><sfx_layers/></record>");
    sound.sfx_name = "engine";
    sound.sfx_is_underwater_affected = false;
    sound.layers.resize(2);
    sound.layers[1].sfx_gain = 0.5f;
    EXPECT_EQ(write_xml(sound), R"(<record sfx_name="engine" sfx_is_underwater_affected="false"><sfx_layers>)"
                                R"(<sfx_layer/><sfx_layer sfx_gain="0.5"/></sfx_layers></record>)");
}

TEST(sfx_definition, missing_attributes_get_defaults)
{
    c_sfx_definition sound;
    sound.sfx_range_outer = 3;
    read_xml("<record><sfx_layers><sfx_layer/></sfx_layers></record>", sound);
    EXPECT_EQ(sound.sfx_range_inner, 1);
    EXPECT_EQ(sound.sfx_range_outer, 10);
    EXPECT_EQ(sound.sfx_priority, 0.5f);
    EXPECT_TRUE(sound.sfx_is_underwater_affected);
    ASSERT_EQ(sound.layers.size(), 1u);
    EXPECT_EQ(sound.layers[0].sfx_loop_start_time, 0.75f);
    EXPECT_EQ(sound.layers[0].sfx_loop_blend_duration, 10);
}
