#include "wildlife/creature_definition.h"

#include <algorithm>

namespace
{

struct alike_creatures
{
    int32_t last_type; // they begin behind the row above
    c_creature_definition definition;
};

constexpr alike_creatures creature_rows[] = {
    {0, {0.15f, 0.03f, 1, 0.5f}},      // badger
    {1, {0.15f, 0.13f, 3, 3}},         // grizzly bear
    {2, {0.15f, 0.13f, 2, 2}},         // black bear
    {3, {0.15f, 0.13f, 4, 3.5f}},      // polar bear
    {7, {0.16f, 0.03f, 1, 0.2f}},      // chickens
    {11, {0.14f, 0.15f, 4, 2}},        // cows
    {13, {0.35f, 0.45f, 1.5f, 2}},     // sasquatch, yeti
    {14, {0.15f, 0.2f, 2.7f, 1}},      // red hind
    {15, {0.15f, 0.2f, 2.9f, 1}},      // red stag
    {16, {0.15f, 0.2f, 2.7f, 1}},      // sika hind
    {17, {0.15f, 0.2f, 2.9f, 1}},      // sika stag
    {18, {0.25f, 0.04f, 1, 0.5f}},     // beagle
    {19, {0.25f, 0.04f, 1.3f, 0.5f}},  // border collie
    {20, {0.25f, 0.04f, 1.6f, 0.5f}},  // boxer
    {21, {0.2f, 0.02f, 0.8f, 0.5f}},   // corgi
    {22, {0.2f, -0.01f, 0.8f, 0.5f}},  // dachshund
    {23, {0.25f, 0.04f, 1.2f, 0.5f}},  // dalmatian
    {25, {0.25f, 0.04f, 1.3f, 0.5f}},  // dobermann, German shepherd
    {26, {0.25f, 0.04f, 1.2f, 0.5f}},  // greyhound
    {27, {0.25f, 0.04f, 0.7f, 0.5f}},  // Jack Russell
    {28, {0.25f, 0.04f, 1.3f, 0.5f}},  // labrador
    {29, {0.25f, 0.04f, 1.6f, 0.5f}},  // Newfoundland
    {30, {0.25f, 0, 0.8f, 0.5f}},      // pug
    {31, {0.25f, 0.03f, 0.8f, 0.5f}},  // shiba
    {32, {0.25f, 0.04f, 1.4f, 0.5f}},  // husky
    {33, {0.25f, 0.04f, 1.5f, 0.5f}},  // St Bernard
    {34, {0.25f, 0.04f, 1.2f, 0.5f}},  // vizsla
    {35, {0.25f, 0.04f, 0.6f, 0.5f}},  // Yorkshire terrier
    {37, {0.22f, 0.06f, 1, 0.5f}},     // foxes
    {41, {0.16f, 0.14f, 1.8f, 1}},     // goats
    {44, {0.3f, 0, 0.8f, 0.25f}},      // hares
    {45, {0.15f, 0.16f, 4.5f, 2}},     // Clydesdale
    {48, {0.15f, 0.16f, 4, 2}},        // other horses
    {50, {0.2f, 0.1f, 1, 0.5f}},       // muntjacs
    {51, {0.06f, 0.04f, 3.5f, 0.25f}}, // penguin
    {55, {0.2f, 0.05f, 1.2f, 0.5f}},   // pigs
    {56, {0.18f, 0, 1.5f, 1}},         // seal
    {59, {0.2f, 0.09f, 1.6f, 1}},      // sheep
    {60, {0.2f, 0.07f, 1, 1}},         // wildcat
    {63, {0.2f, 0.12f, 2, 2}},         // wolves
    {96, {0.35f, 0.45f, 1, 1}},        // zombies
    {97, {0.2f, 0.09f, 3.65f, 2}},     // buffalo
    {98, {0.2f, 0.16f, 2.5f, 1}},      // bighorn sheep
    {99, {0.2f, 0, 1, 0.1f}},          // roadrunner
    {100, {0.2f, 0.05f, 2.4f, 1.5f}},  // mountain lion
    {101, {0.17f, 0, 2.75f, 2}},       // crocodile
    {102, {0.25f, 0.02f, 1.5f, 0.7f}}, // coyote
    {103, {0.2f, 0, 1, 0.1f}},         // gila monster
    {104, {0.25f, 0, 1, 0.3f}},        // desert tortoise
};
static_assert(std::ranges::is_sorted(creature_rows, {}, &alike_creatures::last_type) &&
              std::end(creature_rows)[-1].last_type == creature_type_count - 1);

} // namespace

const c_creature_definition* get_creature_definition(int32_t type)
{
    if (type < 0 || type >= creature_type_count)
        return nullptr;
    return &std::ranges::lower_bound(creature_rows, type, {}, &alike_creatures::last_type)->definition;
}
