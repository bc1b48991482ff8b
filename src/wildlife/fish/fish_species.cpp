#include "wildlife/fish/fish_species.h"

#include <array>
#include <bit>

#include "foundation/math/values.h"

const c_fish_species fish_species_table[fish_species_count] = {
    {"Anchovie", "meshes/fish/animal_fish_anchovie.mesh", 0.25f, false, 0.3f, 1},
    {"Anglerfish", "meshes/fish/animal_fish_anglerfish.mesh", 0.83f, true, 0.5f, 1},
    {"Arctic Char", "meshes/fish/animal_fish_arctic_char.mesh", 0.73f, false, 0.9f, 0},
    {"Ballan Lizardfish", "meshes/fish/animal_fish_ballan_lizardfish.mesh", 1.15f, true, 0.5f, 0.5f},
    {"Ballan Wrasse", "meshes/fish/animal_fish_ballan_wrasse.mesh", 0.7f, false, 0.4f, 0.3f},
    {"Barreleye Fish", "meshes/fish/animal_fish_barreleye_fish.mesh", 0.25f, true, 0.3f, 0.8f},
    {"Black Bream", "meshes/fish/animal_fish_black_bream.mesh", 0.3f, false, 0.5f, 0.5f},
    {"Black Dragonfish", "meshes/fish/animal_fish_black_dragonfish.mesh", 0.51f, true, 0.5f, 1},
    {"Clownfish", "meshes/fish/animal_fish_clown_fish.mesh", 0.25f, false, 0, 0.2f},
    {"Cod", "meshes/fish/animal_fish_cod.mesh", 1, false, 1, 0.4f},
    {"Dolphinfish", "meshes/fish/animal_fish_dolphinfish.mesh", 0.65f, false, 0, 0.3f},
    {"Gulper Eel", "meshes/fish/animal_fish_gulper_eel.mesh", 3, true, 0.5f, 0.7f},
    {"Haddock", "meshes/fish/animal_fish_haddock.mesh", 0.32f, false, 0.5f, 0.4f},
    {"Hake", "meshes/fish/animal_fish_hake.mesh", 0.28f, false, 0.3f, 0.7f},
    {"Herring", "meshes/fish/animal_fish_herring.mesh", 0.25f, false, 0.4f, 0.3f},
    {"John Dory", "meshes/fish/animal_fish_john_dory.mesh", 0.66f, false, 0.1f, 0.1f},
    {"Labrus", "meshes/fish/animal_fish_labrus.mesh", 0.3f, false, 0, 0.2f},
    {"Lanternfish", "meshes/fish/animal_fish_lanternfish.mesh", 0.25f, true, 0.5f, 0.3f},
    {"Mackerel", "meshes/fish/animal_fish_mackerel.mesh", 0.29f, false, 0.2f, 0.2f},
    {"Midshipman", "meshes/fish/animal_fish_midshipman.mesh", 0.37f, true, 0.5f, 0.5f},
    {"Perch", "meshes/fish/animal_fish_perch.mesh", 0.51f, false, 0.5f, 0.1f},
    {"Pike", "meshes/fish/animal_fish_pike.mesh", 1.01f, false, 0.5f, 0},
    {"Pinecone Fish", "meshes/fish/animal_fish_pinecone_fish.mesh", 0.25f, true, 0.2f, 0.3f},
    {"Pollack", "meshes/fish/animal_fish_pollack.mesh", 0.61f, false, 0.5f, 0.3f},
    {"Red Mullet", "meshes/fish/animal_fish_red_mullet.mesh", 0.3f, false, 0.4f, 0.1f},
    {"Rockfish", "meshes/fish/animal_fish_rockfish.mesh", 0.52f, false, 0.6f, 0.3f},
    {"Sablefish", "meshes/fish/animal_fish_sablefish.mesh", 0.84f, false, 1, 0.9f},
    {"Salmon", "meshes/fish/animal_fish_salmon.mesh", 1.2f, false, 0.7f, 0},
    {"Sardine", "meshes/fish/animal_fish_sardine.mesh", 0.15f, false, 0.1f, 0.1f},
    {"Scad", "meshes/fish/animal_fish_scad.mesh", 0.27f, false, 0.4f, 0.4f},
    {"Sea Bream", "meshes/fish/animal_fish_sea_bream.mesh", 0.34f, false, 0.5f, 0},
    {"Sea Halibut", "meshes/fish/animal_fish_sea_halibut.mesh", 1.31f, false, 0.8f, 0.1f},
    {"Sea Piranha", "meshes/fish/animal_fish_sea_piranha.mesh", 0.42f, false, 0.1f, 1},
    {"Seabass", "meshes/fish/animal_fish_seabass.mesh", 0.69f, false, 0.3f, 0.2f},
    {"Slimehead", "meshes/fish/animal_fish_slimehead.mesh", 0.6f, true, 0.2f, 1},
    {"Snapper", "meshes/fish/animal_fish_snapper.mesh", 0.42f, false, 0.2f, 0.3f},
    {"Golden Snapper", "meshes/fish/animal_fish_snapper_gold.mesh", 0.6f, false, 0.2f, 0.3f},
    {"Snook", "meshes/fish/animal_fish_snook.mesh", 0.78f, false, 0.3f, 0.1f},
    {"Spadefish", "meshes/fish/animal_fish_spadefish.mesh", 0.84f, false, 0.1f, 0.1f},
    {"Trout", "meshes/fish/animal_fish_trout.mesh", 0.23f, false, 0.6f, 0.2f},
    {"Tubeshoulders Fish", "meshes/fish/animal_fish_tubeshoulders_fish.mesh", 0.3f, true, 0.5f, 0.6f},
    {"Viperfish", "meshes/fish/animal_fish_viperfish.mesh", 0.27f, true, 0.2f, 1},
    {"Yellowfin Tuna", "meshes/fish/animal_fish_yellowfin_tuna.mesh", 0.81f, false, 0.2f, 0.5f},
};

static constexpr uint32_t habitat_grid_side = 10;

static std::array<uint64_t, habitat_grid_side * habitat_grid_side> build_fish_habitat_grid()
{
    std::array<uint64_t, habitat_grid_side* habitat_grid_side> grid = {};
    for (uint32_t cell = 0; cell < grid.size(); ++cell)
    {
        // Several species lie exactly on a cell's limit, so these must stay single precision.
        const float latitude = static_cast<float>(cell / habitat_grid_side) / 10;
        const float depth = static_cast<float>(cell % habitat_grid_side) / 10;
        for (int32_t species = 0; species < fish_species_count; ++species)
        {
            const c_fish_species& row = fish_species_table[species];
            if (std::abs(latitude - row.latitude) < 0.5f && std::abs(depth - row.depth) < 0.2f)
                grid[cell] |= uint64_t(1) << species;
        }
    }
    return grid;
}

uint64_t get_fish_habitat_mask(uint32_t latitude_cell, uint32_t depth_cell)
{
    static const auto fish_habitat_grid = build_fish_habitat_grid();
    return fish_habitat_grid[latitude_cell * habitat_grid_side + depth_cell];
}

std::optional<int32_t> choose_fish_species(const mm_vec3d& position, int32_t random)
{
    const auto to_cell = [](double share)
    { return min(truncate_to_u32(clamped(share, 0.0, 1.0) * habitat_grid_side), habitat_grid_side - 2); };
    const uint32_t row = to_cell((position.z + 25000) / 50000), column = to_cell(-position.y / 500);
    const uint64_t masks[] = {get_fish_habitat_mask(row, column), get_fish_habitat_mask(row, column + 1),
                              get_fish_habitat_mask(row + 1, column), get_fish_habitat_mask(row + 1, column + 1)};
    int32_t total = 0;
    for (const uint64_t mask : masks)
        total += std::popcount(mask);
    int32_t skip = total > 0 ? random % total : 0;
    for (uint64_t mask : masks)
    {
        for (; mask != 0; mask &= mask - 1)
        {
            if (skip-- == 0)
                return std::countr_zero(mask);
        }
    }
    return std::nullopt;
}
