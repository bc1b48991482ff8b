#include "wildlife/creatures/creature_definition.h"

#include <algorithm>
#include <ranges>

#include "characters/skeleton_library.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"

namespace creature_table
{

enum e_seasonal_meshes
{
    none,
    christmas,
    both
};

// A run of sound bank slots, both ends included.
struct sound_range
{
    int32_t first = 0, last = -1;
};

struct row
{
    e_creature_type type, animation_source_type;
    const char* mesh_stem;
    e_seasonal_meshes seasonal_meshes;
    float radius, length, leg_height;
    int32_t axis;
    mm_vec2 model_offset, mouth_offset; // y and z
    float scale, health, speed, walk_rate, run_rate;
    uint32_t flags;
    sound_range idle_sounds, alert_sounds;
};

constexpr int32_t axis_y = c_creature_definition::axis_y, axis_z = c_creature_definition::axis_z;
constexpr uint32_t tame = creature_can_be_petted;
constexpr uint32_t small_livestock = tame | creature_can_be_carried;
constexpr uint32_t dog =
    small_livestock | creature_can_be_seated | creature_answers_whistle | creature_fetches | creature_finds_survivors;
constexpr uint32_t predator = creature_is_predator | creature_drags_prey;
constexpr uint32_t shy = creature_is_shy;
constexpr uint32_t swimmer = shy | creature_is_swimmer;
constexpr uint32_t giant = creature_is_very_shy;
constexpr uint32_t zombie = creature_is_zombie;

// clang-format off
constexpr row rows[creature_type_count] = {
    {creature_badger, creature_badger, "animal_badger",
     none, 0.15f, 0.55f, 0.03f, axis_z, {0.03f, 0.2f}, {0, 0},
     1, 0.5f, 1, 6, 3, shy, {158, 165}, {150, 157}},
    {creature_grizzly_bear, creature_grizzly_bear, "animal_bear_grizly",
     none, 0.15f, 0.45f, 0.13f, axis_z, {0.02f, 0.23f}, {0, 0},
     3, 3, 1, 6, 3, predator, {173, 184}, {166, 172}},
    {creature_black_bear, creature_grizzly_bear, "animal_bear_black",
     none, 0.15f, 0.45f, 0.13f, axis_z, {0.02f, 0.23f}, {0, 0},
     2, 2, 1, 6, 3, predator, {173, 184}, {166, 172}},
    {creature_polar_bear, creature_grizzly_bear, "animal_bear_polarbear",
     none, 0.15f, 0.45f, 0.13f, axis_z, {0.02f, 0.23f}, {0, 0},
     4, 3.5f, 1, 6, 3, predator, {173, 184}, {166, 172}},
    {creature_barnevelder_chicken, creature_marans_chicken, "animal_chicken_barnevelder",
     both, 0.16f, 0, 0.03f, axis_z, {-0.06f, 0.02f}, {0, 0},
     1, 0.2f, 1, 6, 3, tame, {203, 213}, {195, 202}},
    {creature_marans_chicken, creature_marans_chicken, "animal_chicken_marans",
     both, 0.16f, 0, 0.03f, axis_z, {-0.06f, 0.02f}, {0, 0},
     1, 0.2f, 1, 6, 3, tame, {203, 213}, {195, 202}},
    {creature_orpington_fowl_chicken, creature_marans_chicken, "animal_chicken_orpington_fowl",
     both, 0.16f, 0, 0.03f, axis_z, {-0.06f, 0.02f}, {0, 0},
     1, 0.2f, 1, 6, 3, tame, {203, 213}, {195, 202}},
    {creature_sussex_fowl_chicken, creature_marans_chicken, "animal_chicken_sussex_fowl",
     both, 0.16f, 0, 0.03f, axis_z, {-0.06f, 0.02f}, {0, 0},
     1, 0.2f, 1, 6, 3, tame, {203, 213}, {195, 202}},
    {creature_angus_cow, creature_holstein_cow, "animal_cow_angus",
     both, 0.14f, 0.42f, 0.15f, axis_z, {0.03f, 0.23f}, {0, 0},
     4, 2, 1, 6, 3, tame, {217, 220}, {214, 216}},
    {creature_hereford_cow, creature_holstein_cow, "animal_cow_hereford",
     both, 0.14f, 0.42f, 0.15f, axis_z, {0.03f, 0.23f}, {0, 0},
     4, 2, 1, 6, 3, tame, {217, 220}, {214, 216}},
    {creature_highland_cow, creature_holstein_cow, "animal_cow_highland",
     both, 0.14f, 0.42f, 0.15f, axis_z, {0.03f, 0.23f}, {0, 0},
     4, 2, 1, 6, 3, tame, {217, 220}, {214, 216}},
    {creature_holstein_cow, creature_holstein_cow, "animal_cow_holstein",
     both, 0.14f, 0.42f, 0.15f, axis_z, {0.03f, 0.23f}, {0, 0},
     4, 2, 1, 6, 3, tame, {217, 220}, {214, 216}},
    {creature_sasquatch, creature_sasquatch, "sasquatch",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0}, {0, 0},
     1.5f, 2, 1, 6, 3, giant, {225, 232}, {221, 224}},
    {creature_yeti, creature_yeti, "abominable_snowman",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0}, {0, 0},
     1.5f, 2, 1, 6, 3, giant, {225, 232}, {221, 224}},
    {creature_red_deer_f, creature_sika_deer_m, "animal_deer_red_f",
     none, 0.15f, 0.4f, 0.2f, axis_z, {0.02f, 0.25f}, {0, 0},
     2.7f, 1, 1, 6, 3, shy, {239, 247}, {233, 238}},
    {creature_red_deer_m, creature_sika_deer_m, "animal_deer_red_m",
     christmas, 0.15f, 0.4f, 0.2f, axis_z, {0.02f, 0.25f}, {0, 0},
     2.9f, 1, 1, 6, 3, shy, {239, 247}, {233, 238}},
    {creature_sika_deer_f, creature_sika_deer_m, "animal_deer_sika_f",
     none, 0.15f, 0.4f, 0.2f, axis_z, {0.02f, 0.25f}, {0, 0},
     2.7f, 1, 1, 6, 3, shy, {239, 247}, {233, 238}},
    {creature_sika_deer_m, creature_sika_deer_m, "animal_deer_sika_m",
     christmas, 0.15f, 0.4f, 0.2f, axis_z, {0.02f, 0.25f}, {0, 0},
     2.9f, 1, 1, 6, 3, shy, {239, 247}, {233, 238}},
    {creature_beagle, creature_labrador, "animal_dog_beagle",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.03f, -0.1f},
     1, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_border_collie, creature_labrador, "animal_dog_border_collie",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.01f, -0.08f},
     1.3f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_boxer, creature_vizsla, "animal_dog_boxer",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.01f, -0.05f},
     1.6f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_corgi, creature_corgi, "animal_dog_corgi",
     both, 0.2f, 0.25f, 0.02f, axis_z, {0, 0.2f}, {0, -0.08f},
     0.8f, 0.5f, 1, 6, 3, dog, {364, 364}, {357, 363}},
    {creature_dachshund, creature_dachshund, "animal_dog_dachschund",
     both, 0.2f, 0.25f, -0.01f, axis_z, {-0.05f, 0.2f}, {-0.01f, -0.06f},
     0.8f, 0.5f, 1, 6, 3, dog, {364, 364}, {357, 363}},
    {creature_dalmatian, creature_vizsla, "animal_dog_dalmatian",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {0, -0.07f},
     1.2f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_dobermann, creature_vizsla, "animal_dog_dobermann",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.015f, -0.08f},
     1.3f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_german_shepherd, creature_labrador, "animal_dog_german_shepherd",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.02f, -0.1f},
     1.3f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_greyhound, creature_vizsla, "animal_dog_greyhound",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {0, -0.04f},
     1.2f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_jack_russell, creature_labrador, "animal_dog_jack_russell",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.015f, -0.1f},
     0.7f, 0.5f, 1, 6, 3, dog, {364, 364}, {357, 363}},
    {creature_labrador, creature_labrador, "animal_dog_labrador",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.03f, -0.1f},
     1.3f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_newfoundland, creature_newfoundland, "animal_dog_newfoundland",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.03f, -0.09f},
     1.6f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_pug, creature_pug, "animal_dog_pug",
     both, 0.25f, 0.25f, 0, axis_z, {0, 0.2f}, {0, -0.08f},
     0.8f, 0.5f, 1, 6, 3, dog, {364, 364}, {357, 363}},
    {creature_shiba, creature_labrador, "animal_dog_shiba",
     both, 0.25f, 0.25f, 0.03f, axis_z, {0, 0.2f}, {0, -0.07f},
     0.8f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_husky, creature_labrador, "animal_dog_siberian_husky",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.015f, -0.07f},
     1.4f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_st_bernard, creature_labrador, "animal_dog_st_bernard",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.03f, -0.1f},
     1.5f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_vizsla, creature_vizsla, "animal_dog_vizla",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {0, -0.07f},
     1.2f, 0.5f, 1, 6, 3, dog, {295, 295}, {288, 294}},
    {creature_yorkshire_terrier, creature_labrador, "animal_dog_yorkshire_terrier",
     both, 0.25f, 0.25f, 0.04f, axis_z, {0, 0.2f}, {-0.02f, -0.08f},
     0.6f, 0.5f, 1, 6, 3, dog, {364, 364}, {357, 363}},
    {creature_red_fox, creature_arctic_fox, "animal_fox",
     none, 0.22f, 0.3f, 0.06f, axis_z, {0, 0.2f}, {0, 0},
     1, 0.5f, 1, 6, 3, shy, {254, 259}, {248, 253}},
    {creature_arctic_fox, creature_arctic_fox, "animal_fox_arctic",
     none, 0.22f, 0.3f, 0.06f, axis_z, {0, 0.2f}, {0, 0},
     1, 0.5f, 1, 6, 3, shy, {254, 259}, {248, 253}},
    {creature_alpine_goat, creature_oberhasli_goat, "animal_goat_alpine",
     both, 0.16f, 0.35f, 0.14f, axis_z, {-0.01f, 0.18f}, {0, 0},
     1.8f, 1, 1, 6, 3, small_livestock, {262, 266}, {260, 261}},
    {creature_bengal_goat, creature_oberhasli_goat, "animal_goat_bengal",
     both, 0.16f, 0.35f, 0.14f, axis_z, {-0.01f, 0.18f}, {0, 0},
     1.8f, 1, 1, 6, 3, small_livestock, {262, 266}, {260, 261}},
    {creature_oberhasli_goat, creature_oberhasli_goat, "animal_goat_oberhasli",
     both, 0.16f, 0.35f, 0.14f, axis_z, {-0.01f, 0.18f}, {0, 0},
     1.8f, 1, 1, 6, 3, small_livestock, {262, 266}, {260, 261}},
    {creature_saanen_goat, creature_oberhasli_goat, "animal_goat_saanen",
     both, 0.16f, 0.35f, 0.14f, axis_z, {-0.01f, 0.18f}, {0, 0},
     1.8f, 1, 1, 6, 3, small_livestock, {262, 266}, {260, 261}},
    {creature_arctic_hare, creature_arctic_hare, "animal_hare_arctic",
     none, 0.3f, 0.1f, 0, axis_z, {-0.03f, 0.18f}, {0, 0},
     0.8f, 0.25f, 1, 6, 3, shy, {276, 279}, {267, 275}},
    {creature_irish_hare, creature_arctic_hare, "animal_hare_irish",
     none, 0.3f, 0.1f, 0, axis_z, {-0.03f, 0.18f}, {0, 0},
     0.8f, 0.25f, 1, 6, 3, shy, {276, 279}, {267, 275}},
    {creature_mountain_hare, creature_arctic_hare, "animal_hare_mountain",
     none, 0.3f, 0.1f, 0, axis_z, {-0.03f, 0.18f}, {0, 0},
     0.8f, 0.25f, 1, 6, 3, shy, {276, 279}, {267, 275}},
    {creature_clydesdale_horse, creature_welara_horse, "animal_horse_clydesdale",
     both, 0.15f, 0.35f, 0.16f, axis_z, {0, 0.2f}, {0, 0},
     4.5f, 2, 1, 6, 3, tame, {282, 287}, {280, 281}},
    {creature_friesian_horse, creature_welara_horse, "animal_horse_friesian",
     both, 0.15f, 0.35f, 0.16f, axis_z, {0, 0.2f}, {0, 0},
     4, 2, 1, 6, 3, tame, {282, 287}, {280, 281}},
    {creature_haflinger_horse, creature_welara_horse, "animal_horse_haflinher",
     both, 0.15f, 0.35f, 0.16f, axis_z, {0, 0.2f}, {0, 0},
     4, 2, 1, 6, 3, tame, {282, 287}, {280, 281}},
    {creature_welara_horse, creature_welara_horse, "animal_horse_welara",
     both, 0.15f, 0.35f, 0.16f, axis_z, {0, 0.2f}, {0, 0},
     4, 2, 1, 6, 3, tame, {282, 287}, {280, 281}},
    {creature_muntjac_f, creature_sika_deer_m, "animal_muntjac_f",
     none, 0.2f, 0.35f, 0.1f, axis_z, {0.05f, 0.2f}, {0, 0},
     1, 0.5f, 1, 6, 3, shy, {}, {}},
    {creature_muntjac_m, creature_sika_deer_m, "animal_muntjac_m",
     none, 0.2f, 0.35f, 0.1f, axis_z, {0.05f, 0.2f}, {0, 0},
     1, 0.5f, 1, 6, 3, shy, {}, {}},
    {creature_gentoo_penguin, creature_gentoo_penguin, "animal_polar_penguin",
     none, 0.06f, 0.11f, 0.04f, axis_y, {0, -0.03f}, {0, 0},
     3.5f, 0.25f, 1, 6, 3, swimmer, {301, 309}, {296, 300}},
    {creature_angeln_saddleback_pig, creature_tamworth_pig, "animal_pig_angeln_saddleback",
     none, 0.2f, 0.5f, 0.05f, axis_z, {0.05f, 0.2f}, {0, 0},
     1.2f, 0.5f, 1, 6, 3, small_livestock, {312, 320}, {310, 311}},
    {creature_old_spot_pig, creature_tamworth_pig, "animal_pig_old_spot",
     both, 0.2f, 0.5f, 0.05f, axis_z, {0.05f, 0.2f}, {0, 0},
     1.2f, 0.5f, 1, 6, 3, small_livestock, {312, 320}, {310, 311}},
    {creature_tamworth_pig, creature_tamworth_pig, "animal_pig_tamworth",
     both, 0.2f, 0.5f, 0.05f, axis_z, {0.05f, 0.2f}, {0, 0},
     1.2f, 0.5f, 1, 6, 3, small_livestock, {312, 320}, {310, 311}},
    {creature_yorkshire_pig, creature_tamworth_pig, "animal_pig_yorkshire",
     both, 0.2f, 0.5f, 0.05f, axis_z, {0.05f, 0.2f}, {0, 0},
     1.2f, 0.5f, 1, 6, 3, small_livestock, {312, 320}, {310, 311}},
    {creature_polar_seal, creature_polar_seal, "animal_polar_seal",
     none, 0.18f, 0.6f, 0, axis_z, {-0.08f, 0.04f}, {0, 0},
     1.5f, 1, 1, 6, 3, swimmer, {326, 338}, {321, 325}},
    {creature_black_nose_sheep, creature_black_nose_sheep, "animal_sheep_black_nose",
     both, 0.2f, 0.35f, 0.09f, axis_z, {0, 0.2f}, {0, 0},
     1.6f, 1, 1, 6, 3, small_livestock, {344, 356}, {339, 343}},
    {creature_highland_sheep, creature_black_nose_sheep, "animal_sheep_highlander",
     both, 0.2f, 0.35f, 0.09f, axis_z, {0, 0.2f}, {0, 0},
     1.6f, 1, 1, 6, 3, small_livestock, {344, 356}, {339, 343}},
    {creature_mule_sheep, creature_black_nose_sheep, "animal_sheep_mule",
     both, 0.2f, 0.35f, 0.09f, axis_z, {0, 0.2f}, {0, 0},
     1.6f, 1, 1, 6, 3, small_livestock, {344, 356}, {339, 343}},
    {creature_scottish_wildcat, creature_scottish_wildcat, "animal_scottish_wildcat",
     none, 0.2f, 0.35f, 0.07f, axis_z, {0, 0.2f}, {0, 0},
     1, 1, 1, 6, 3, tame, {370, 374}, {365, 369}},
    {creature_arctic_wolf, creature_labrador, "animal_wolf_arctic",
     none, 0.2f, 0.3f, 0.12f, axis_z, {-0.02f, 0.2f}, {0, 0},
     2, 2, 1, 6, 3, predator, {382, 390}, {375, 381}},
    {creature_coastal_wolf, creature_labrador, "animal_wolf_costal",
     none, 0.2f, 0.3f, 0.12f, axis_z, {-0.02f, 0.2f}, {0, 0},
     2, 2, 1, 6, 3, predator, {382, 390}, {375, 381}},
    {creature_plains_wolf, creature_labrador, "animal_wolf_plains",
     none, 0.2f, 0.3f, 0.12f, axis_z, {-0.02f, 0.2f}, {0, 0},
     2, 2, 1, 6, 3, predator, {382, 390}, {375, 381}},
    {creature_zombie_m, creature_zombie_m, "survivor_male_halloween_undead",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_a, creature_zombie_m, "survivor_male_halloween_undead_a",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_b, creature_zombie_m, "survivor_male_halloween_undead_b",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_c, creature_zombie_m, "survivor_male_halloween_undead_c",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_d, creature_zombie_m, "survivor_male_halloween_undead_d",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_e, creature_zombie_m, "survivor_male_halloween_undead_e",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_f, creature_zombie_m, "survivor_male_halloween_undead_f",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_g, creature_zombie_m, "survivor_male_halloween_undead_g",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_nurse, creature_zombie_m, "survivor_male_halloween_undead__nurse",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_arctic, creature_zombie_m, "survivor_male_halloween_undead_arctic",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_firefighter, creature_zombie_m, "survivor_male_halloween_undead_firefighter",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_pilot, creature_zombie_m, "survivor_male_halloween_undead_pilot",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_police, creature_zombie_m, "survivor_male_halloween_undead_police",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_ranger, creature_zombie_m, "survivor_male_halloween_undead_ranger",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_scuba, creature_zombie_m, "survivor_male_halloween_undead_scubar",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_m_tree_surgeon, creature_zombie_m, "survivor_male_halloween_undead_tree_surgeon",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f, creature_zombie_f, "survivor_female_halloween_undead",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_a, creature_zombie_f, "survivor_female_halloween_undead_a",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_b, creature_zombie_f, "survivor_female_halloween_undead_b",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_c, creature_zombie_f, "survivor_female_halloween_undead_c",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_d, creature_zombie_f, "survivor_female_halloween_undead_d",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_e, creature_zombie_f, "survivor_female_halloween_undead_e",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_f, creature_zombie_f, "survivor_female_halloween_undead_f",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_arctic, creature_zombie_f, "survivor_female_halloween_undead_arctic",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_firefighter, creature_zombie_f, "survivor_female_halloween_undead_firefighter",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_hazmat, creature_zombie_f, "survivor_female_halloween_undead_hazmat",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_pilot, creature_zombie_f, "survivor_female_halloween_undead_pilot",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_pirate, creature_zombie_f, "survivor_female_halloween_undead_pirate",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_police, creature_zombie_f, "survivor_female_halloween_undead_police",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_safari, creature_zombie_f, "survivor_female_halloween_undead_safari",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_sar, creature_zombie_f, "survivor_female_halloween_undead_sar",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_scuba, creature_zombie_f, "survivor_female_halloween_undead_scuba",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_zombie_f_surgeon, creature_zombie_f, "survivor_female_halloween_undead_surgeon",
     none, 0.35f, 0.9f, 0.45f, axis_y, {-0.07f, 0.2f}, {0, 0},
     1, 1, 1, 3, 2, zombie, {399, 403}, {391, 398}},
    {creature_buffalo, creature_buffalo, "animal_buffalo",
     none, 0.2f, 0.4f, 0.09f, axis_z, {0.05f, 0.27f}, {0, 0},
     3.65f, 2, 0.6f, 6, 3, 0, {427, 434}, {423, 426}},
    {creature_bighorn_sheep, creature_bighorn_sheep, "animal_sheep_big_horn",
     none, 0.2f, 0.4f, 0.16f, axis_z, {-0.02f, 0.22f}, {0, 0},
     2.5f, 1, 0.8f, 5, 2.5f, 0, {417, 422}, {409, 416}},
    {creature_roadrunner, creature_roadrunner, "animal_greater_roadrunner",
     none, 0.2f, 0.15f, 0, axis_z, {-0.02f, 0.1f}, {0, 0},
     1, 0.1f, 1, 6, 3, shy, {477, 482}, {}},
    {creature_mountain_lion, creature_mountain_lion, "animal_mountain_lion",
     none, 0.2f, 0.5f, 0.05f, axis_z, {0.05f, 0.2f}, {0, 0},
     2.4f, 1.5f, 0.9f, 4, 2.5f, predator, {466, 476}, {460, 465}},
    {creature_crocodile, creature_crocodile, "animal_salt_water_crocodile",
     none, 0.17f, 1.1f, 0, axis_z, {0.06f, 0.2f}, {0, 0},
     2.75f, 2, 0.6f, 5, 4, predator, {438, 449}, {435, 437}},
    {creature_coyote, creature_coyote, "animal_coyote",
     none, 0.25f, 0.5f, 0.02f, axis_z, {0.1f, 0.15f}, {0, 0},
     1.5f, 0.7f, 1, 5, 3, shy, {295, 295}, {288, 294}},
    {creature_gila_monster, creature_gila_monster, "animal_gila_monster",
     none, 0.2f, 0.3f, 0, axis_z, {-0.13f, 0.1f}, {0, 0},
     1, 0.1f, 1, 6, 3, shy, {457, 459}, {450, 456}},
    {creature_desert_tortoise, creature_desert_tortoise, "animal_desert_tortoise",
     none, 0.25f, 0.15f, 0, axis_z, {-0.08f, 0.15f}, {0, 0},
     1, 0.3f, 0.2f, 6, 4, 0, {485, 491}, {492, 498}},
};
// clang-format on

static_assert(std::ranges::equal(rows, std::views::iota(0, int32_t(creature_type_count)), {}, &row::type),
              "the rows are found by their type");

std::vector<int32_t> list_sounds(const sound_range& range)
{
    std::vector<int32_t> sounds;
    for (int32_t sound = range.first; sound <= range.last; ++sound)
        sounds.push_back(sound);
    return sounds;
}

c_creature_definition make_definition(const row& values)
{
    const auto get_path = [&](const char* suffix)
    { return mm_string("meshes/") + values.mesh_stem + suffix + ".anim"; };
    return {.type = values.type,
            .animation_source_type = values.animation_source_type,
            .capsule_radius = values.radius,
            .capsule_length = values.length,
            .leg_height = values.leg_height,
            .model_offset = {0, values.model_offset.x, values.model_offset.y},
            .mouth_offset = {0, values.mouth_offset.x, values.mouth_offset.y},
            .scale = values.scale,
            .health = values.health,
            .speed = values.speed,
            .walk_animation_rate = values.walk_rate,
            .run_animation_rate = values.run_rate,
            .flags = values.flags,
            .capsule_axis = values.axis,
            .mesh = get_path(""),
            .mesh_halloween = get_path(values.seasonal_meshes == both ? "_halloween" : ""),
            .mesh_christmas = get_path(values.seasonal_meshes != none ? "_xmas" : ""),
            .idle_sounds = list_sounds(values.idle_sounds),
            .alert_sounds = list_sounds(values.alert_sounds)};
}

std::vector<c_creature_definition> build_creature_definitions()
{
    std::vector<c_creature_definition> definitions;
    for (const row& values : rows)
        definitions.push_back(make_definition(values));
    // The vizsla's seasonal files are spelled differently from its main one.
    definitions[creature_vizsla].mesh_halloween = "meshes/animal_dog_vizsla_halloween.anim";
    definitions[creature_vizsla].mesh_christmas = "meshes/animal_dog_vizsla_xmas.anim";
    for (const int32_t sound : {483, 484})
        definitions[creature_desert_tortoise].alert_sounds.push_back(sound);
    return definitions;
}

} // namespace creature_table

const c_creature_definition* get_creature_definition(int32_t type)
{
    static const std::vector<c_creature_definition> definitions = creature_table::build_creature_definitions();
    return type >= 0 && type < creature_type_count ? &definitions[static_cast<size_t>(type)] : nullptr;
}

mm_string get_creature_type_name(int32_t type)
{
    constexpr int32_t first_desert_type = creature_buffalo; // the names from here on are in a second run of texts
    static_assert(e_text::buffalo + (creature_type_count - first_desert_type) == e_text::merch_store,
                  "the next type needs another run of texts");
    return get_localized_text(type < first_desert_type ? e_text::badger + type
                                                       : e_text::buffalo + (type - first_desert_type));
}

const mm_string& c_creature_definition::get_seasonal_mesh() const
{
    if (get_seasonal_flags() & seasonal_flag_halloween)
        return mesh_halloween;
    return get_seasonal_flags() & seasonal_flag_christmas ? mesh_christmas : mesh;
}

const std::vector<int32_t>& c_creature_definition::get_sounds(e_creature_sound kind) const
{
    static const std::vector<int32_t> no_sounds;
    switch (kind)
    {
    case e_creature_sound::idle:
        return idle_sounds;
    case e_creature_sound::alert:
        return alert_sounds;
    case e_creature_sound::hurt:
        return hurt_sounds;
    }
    return no_sounds;
}

void load_creature_skeletons(c_skeleton_library& library)
{
    for (int32_t type = 0; type < creature_type_count; ++type)
        library.get(get_creature_definition(type)->get_seasonal_mesh());
}
