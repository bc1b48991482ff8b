"""A mesh for each movable object: a chair, the shape of the item, a cylinder for a cartridge or a flare, or a box."""

from world.characters import OUTFITS
from world.lib.items import ITEMS, RED, make_folded_outfit, place
from world.lib.mesh import METAL, Mesh

WOOD, BRASS = (150, 110, 70), (205, 160, 70)
# By the mesh's name or its first word.
COLORS = {"component": METAL, "oil": METAL, "crate_xmas": RED}
FLARE_RADIUS = {"prop_flare": 0.03, "prop_small_flare": 0.03, "prop_big_flare": 0.1}  # of sticks that lie on the ground

# In meters. The names are those in movable_type.cpp; a test checks that each of them has a mesh.
SIZES = {
    "crate_xmas": (1, 1, 1),
    "crate": (0.95, 0.95, 0.95),
    "collectable": (1, 1, 1),
    "basketball": (0.55, 0.55, 0.55),
    "tv": (1.25, 1, 0.8),
    "chair_01": (0.5, 1, 0.5),
    "trolley_food": (0.45, 0.85, 0.85),
    "trolley_medical": (0.75, 0.8, 0.45),
    "prop_chair_office": (1.1, 1.45, 1),
    "prop_book": (0.4, 0.25, 0.35),
    "prop_bottle": (0.4, 0.25, 0.25),
    "prop_fryingpan": (0.8, 0.25, 0.6),
    "prop_mug": (0.25, 0.25, 0.25),
    "prop_saucepan": (0.3, 0.25, 0.3),
    "prop_stool_office": (0.7, 0.6, 0.6),
    "prop_telescope": (0.35, 0.25, 0.25),
    "prop_wood": (0.4, 0.25, 0.25),
    "prop_bin": (0.4, 0.5, 0.4),
    "prop_book_02": (0.3, 0.25, 0.4),
    "prop_barrel_blue": (0.75, 1, 0.8),
    "prop_buoyancy_ring": (1, 1, 0.3),
    "prop_container": (1.4, 1.3, 1.5),
    "prop_gas_cannisters": (0.75, 1.35, 1.15),
    "prop_pallet": (1.6, 0.3, 1.6),
    "prop_storage_bin": (0.8, 0.8, 1.5),
    "prop_extinguisher": (0.35, 0.85, 0.25),
    "prop_trolley_tools": (2.25, 1.05, 1.2),
    "prop_cafetiere": (0.25, 0.3, 0.25),
    "prop_drawers_tools": (0.7, 1.1, 0.85),
    "prop_glass": (0.25, 0.25, 0.25),
    "prop_microwave": (0.75, 0.5, 0.85),
    "prop_plate": (0.4, 0.25, 0.45),
    "prop_box_closed": (0.85, 0.45, 0.55),
    "prop_box_open": (1, 0.65, 0.75),
    "prop_desk_lamp": (0.3, 0.7, 0.45),
    "prop_eraser_board": (0.25, 0.25, 0.25),
    "prop_folder": (0.35, 0.25, 0.5),
    "prop_funnel": (0.25, 0.25, 0.25),
    "prop_lamp": (0.35, 0.65, 0.4),
    "prop_microscope": (0.35, 0.6, 0.3),
    "prop_notebook": (0.35, 0.25, 0.4),
    "prop_pen_marker": (0.3, 0.25, 0.25),
    "prop_pencil": (0.25, 0.25, 0.25),
    "prop_scales": (0.3, 0.35, 0.25),
    "prop_science_beaker": (0.25, 0.25, 0.25),
    "prop_science_cylinder": (0.25, 0.45, 0.25),
    "prop_science_flask": (0.25, 0.3, 0.25),
    "prop_tub_01": (0.25, 0.35, 0.25),
    "prop_tub_02": (0.25, 0.25, 0.25),
    "prop_filestack": (0.45, 0.4, 0.4),
    "prop_toxic_barrel": (0.75, 1, 0.65),
    "prop_flare": (0.3, 0.25, 0.25),
    "prop_small_flare": (0.3, 0.3, 0.4),
    "prop_big_flare": (0.3, 0.3, 0.4),
    "collectable_chest": (1, 1, 1),
    "component_cart_s": (0.07, 0.2, 0.07),
    "component_cart_v": (0.08, 0.25, 0.08),
    "component_cart_m": (0.1, 0.35, 0.1),
    "component_cart_l": (0.2, 0.7, 0.2),
    "component_cart_s_spent": (0.07, 0.16, 0.07),
    "component_cart_v_spent": (0.08, 0.2, 0.08),
    "component_cart_m_spent": (0.1, 0.28, 0.1),
    "component_cart_l_spent": (0.2, 0.45, 0.2),
    "dynamic_outfit_diving": (0.35, 0.25, 0.35),
    "dynamic_outfit_firefighter": (0.35, 0.25, 0.35),
    "dynamic_outfit_scuba": (0.4, 0.25, 0.35),
    "dynamic_outfit_parachute": (0.45, 0.25, 0.55),
    "dynamic_outfit_arctic": (0.35, 0.25, 0.35),
    "equipment_binoculars": (0.25, 0.25, 0.25),
    "equipment_cable": (0.25, 0.55, 0.25),
    "equipment_compass": (0.25, 0.25, 0.25),
    "equipment_defibrillator": (0.25, 0.35, 0.25),
    "equipment_fire_extinguisher": (0.25, 0.65, 0.25),
    "equipment_first_aid": (0.25, 0.25, 0.25),
    "equipment_flare": (0.25, 0.25, 0.25),
    "equipment_flaregun": (0.25, 0.25, 0.25),
    "equipment_flashlight": (0.25, 0.25, 0.25),
    "equipment_flaregun_ammo": (0.25, 0.25, 0.25),
    "equipment_hose": (0.25, 0.55, 0.25),
    "equipment_night_vision_binoculars": (0.25, 0.25, 0.25),
    "equipment_oxygen_mask": (0.25, 0.25, 0.25),
    "equipment_radio": (0.25, 0.25, 0.25),
    "equipment_radio_signal_locator": (0.35, 0.6, 0.25),
    "equipment_remote_control": (0.25, 0.25, 0.25),
    "equipment_rope": (0.25, 0.55, 0.25),
    "equipment_strobe_light": (0.25, 0.25, 0.25),
    "equipment_transponder": (0.25, 0.25, 0.25),
    "equipment_underwater_welding_torch": (0.25, 0.25, 0.25),
    "equipment_welding_torch": (0.25, 0.55, 0.25),
    "component_steam_coal": (0.25, 0.25, 0.25),
    "dynamic_outfit_hazmat": (0.35, 0.25, 0.35),
    "equipment_geiger_counter": (0.25, 0.25, 0.25),
    "equipment_c4": (0.25, 0.25, 0.25),
    "equipment_c4_detonator": (0.25, 0.25, 0.25),
    "equipment_speargun": (0.25, 0.75, 0.25),
    "equipment_speargun_unloaded": (0.25, 0.6, 0.25),
    "equipment_speargun_ammo": (0.25, 0.25, 0.25),
    "equipment_pistol": (0.25, 0.25, 0.25),
    "equipment_pistol_ammo": (0.25, 0.25, 0.25),
    "equipment_smg": (0.25, 0.75, 0.35),
    "equipment_smg_ammo": (0.25, 0.25, 0.25),
    "equipment_rifle": (0.25, 1, 0.35),
    "equipment_rifle_ammo": (0.25, 0.25, 0.25),
    "equipment_grenade": (0.25, 0.25, 0.25),
    "equipment_shell_xs": (0.25, 0.25, 0.25),
    "equipment_shell_s": (0.25, 0.4, 0.25),
    "equipment_shell_v": (0.25, 0.4, 0.25),
    "equipment_shell_m": (0.25, 0.4, 0.25),
    "equipment_shell_l": (0.25, 0.75, 0.25),
    "equipment_shell_xl": (0.25, 1, 0.25),
    "equipment_glowstick": (0.25, 0.25, 0.25),
    "equipment_whistle": (0.25, 0.25, 0.25),
    "component_cart_xs": (0.06, 0.15, 0.06),
    "component_cart_xs_spent": (0.06, 0.12, 0.06),
    "volcano_rock_a": (25, 25, 25),
    "dynamic_outfit_bomb_disposal": (0.45, 0.25, 0.55),
    "dynamic_outfit_chest_rig": (0.45, 0.25, 0.55),
    "dynamic_outfit_black_hawk_vest": (0.45, 0.25, 0.55),
    "dynamic_outfit_plate_vest": (0.45, 0.25, 0.55),
    "dynamic_outfit_armour_vest": (0.45, 0.25, 0.55),
    "equipment_iron_ore": (0.25, 0.25, 0.25),
    "equipment_aluminum_ore": (0.25, 0.25, 0.25),
    "equipment_gold_ore": (0.25, 0.25, 0.25),
    "equipment_gold_rich_dirt": (0.25, 0.25, 0.25),
    "equipment_uranium_ore": (0.25, 0.25, 0.25),
    "equipment_iron_ingot": (0.25, 0.25, 0.25),
    "equipment_steel_ingot": (0.25, 0.25, 0.25),
    "equipment_aluminium_ingot": (0.25, 0.25, 0.25),
    "equipment_impure_gold_ingot": (0.25, 0.25, 0.25),
    "equipment_gold_ingot": (0.25, 0.25, 0.25),
    "equipment_uranium_ingot": (0.25, 0.25, 0.25),
    "oil_drill_rod": (0.25, 0.25, 10),
}


def make_chair(size):
    x, y, z = (extent / 2 for extent in size)
    leg, seat = 0.05, -0.1 * y
    mesh = Mesh().add_box((-x, seat - 0.05, -z), (x, seat, z), WOOD).add_box((-x, seat, -z), (x, y, leg - z), WOOD)
    for left in (-x, x - leg):
        for back in (-z, z - leg):
            mesh.add_box((left, -y, back), (left + leg, seat - 0.05, back + leg), WOOD)
    return mesh


def make():
    for name, size in SIZES.items():
        kind, _, stem = name.partition("_")
        if kind == "equipment":
            is_upright = size[1] >= 0.5 and stem not in ("cable", "hose", "rope", "fire_extinguisher", "shell_l", "shell_xl")
            place(ITEMS[stem], is_upright).write(f"meshes/{name}.mesh")
            continue
        if kind == "dynamic":
            make_folded_outfit(OUTFITS[stem.removeprefix("outfit_")][1]).write(f"meshes/{name}.mesh")
            continue
        color = COLORS.get(name, COLORS.get(name.split("_")[0], WOOD))
        if name.startswith("component_cart"):
            mesh = Mesh().add_cylinder((0, 0, 0), 1, size[0] / 2, size[1], BRASS)
        elif name in FLARE_RADIUS:
            radius = FLARE_RADIUS[name]
            mesh = Mesh().add_cylinder((0, radius - size[1] / 2, 0), 2, radius, size[2], RED)
        elif "chair" in name:
            mesh = make_chair(size)
        else:
            mesh = Mesh().add_box([-extent / 2 for extent in size], [extent / 2 for extent in size], color)
        mesh.write(f"meshes/{name}.mesh")
