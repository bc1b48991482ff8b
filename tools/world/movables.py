"""A mesh for each movable object: a prop, the shape of the item, a cylinder for a cartridge or a flare, or a crate."""

import math

from world.characters import OUTFITS
from world.lib.items import (BLACK, BLUE, GLASS, GREEN, ITEMS, ORANGE, RED, TAN, WHITE, YELLOW, Item, make_folded_outfit,
                             place)
from world.lib.mesh import DARK, METAL, Mesh

WOOD, BRASS = (150, 110, 70), (205, 160, 70)
PINE, BARK, COFFEE, CREAM = (195, 155, 105), (95, 65, 45), (70, 42, 28), (245, 225, 170)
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


class Prop(Item):
    """Stands on the ground, which is at y = 0, in the middle of its box. Its front faces +z."""

    def turned(self, color, *profile, center=(0, 0, 0), axis=1, sides=12):
        """Adds a turned shape around the axis. The profile's (radius, offset) lead up the outside, then down the inside."""
        for i, ((radius, start), (end_radius, end)) in enumerate(zip(profile, profile[1:])):
            middle = [c + (start + end) / 2 * (k == axis) for k, c in enumerate(center)]
            self.add_cylinder(middle, axis, radius, end - start, color, sides, end_radius, (i == 0, i == len(profile) - 2))
        return self

    def posts(self, width, depth, low, high, thickness, color):
        """Adds four posts at the corners of a rectangle."""
        for x in (-1, 1):
            for z in (-1, 1):
                self.box((x * (width - thickness) / 2, (low + high) / 2, z * (depth - thickness) / 2),
                         (thickness, high - low, thickness), color)
        return self

    def fit(self, size):
        """Returns the prop at the bottom of its box, whose center is the origin."""
        mesh = Mesh()
        mesh.indices = self.indices
        mesh.vertices = [((x, y - size[1] / 2, z), color, normal) for (x, y, z), color, normal in self.vertices]
        axes = list(zip(*(position for position, _, _ in mesh.vertices)))
        assert all(max(map(abs, axis)) < extent / 2 + 1e-5 for axis, extent in zip(axes, size)), "larger than its box"
        assert abs(min(axes[1]) + size[1] / 2) < 1e-5, "above or below the ground"
        return mesh


def make_ball(radius, color, seam):
    angles = [math.pi * (i / 10 - 0.5) for i in range(11)]
    ball = Prop().turned(color, *((max(0.98 * radius * math.cos(a), 0.001), radius + 0.98 * radius * math.sin(a))
                                  for a in angles), sides=20)
    for axis in range(3):
        ball.add_cylinder((0, radius, 0), axis, radius, 0.05 * radius, seam, sides=32)
    return ball


def make_barrel(radius, color, band):
    barrel = Prop().turned(color, (0.94 * radius, 0), (0.94 * radius, 0.985), sides=16)
    for y in (0.03, 0.34, 0.65, 0.95):
        barrel.add_cylinder((0, y, 0), 1, radius, 0.04, band, sides=16)
    return barrel.rod((0.5 * radius, 0.99, 0), 1, 0.05, 0.02, BLACK)


def make_ring(radius, thickness):
    """An upright lifebuoy."""
    center = radius - thickness / 2
    section = [(center - thickness / 2 * math.cos(a), -thickness / 2 * math.sin(a))
               for a in (math.pi * i / 4 for i in range(9))]
    ring = Prop()
    for (r0, z0), (r1, z1) in zip(section, section[1:]):
        ring.add_cylinder((0, radius, (z0 + z1) / 2), 2, r0, z1 - z0, ORANGE, 20, r1, (False, False))
    for x, y in ((-1, 0), (1, 0), (0, -1), (0, 1)):
        ring.box((x * center, radius + y * center, 0), [thickness if way else 0.16 for way in (x, y)] + [thickness + 0.01],
                 WHITE)
    return ring


def make_book(width, height, depth, color):
    """A book that lies on the ground, with its spine at -x."""
    book = Prop().box((0.005, height / 2, 0), (width - 0.03, height - 0.02, depth - 0.03), WHITE)
    for y in (0.0075, height - 0.0075):
        book.box((0, y, 0), (width, 0.015, depth), color)
    return book.box((0.0075 - width / 2, height / 2, 0), (0.015, height, depth), color)


def make_trolley(width, height, depth, color):
    trolley = Prop().posts(width, depth, 0.08, height, 0.03, METAL).posts(width, depth, 0, 0.08, 0.06, BLACK)
    for y in (0.15, 0.5 * height, height - 0.12):
        trolley.box((0, y, 0), (width - 0.01, 0.03, depth - 0.01), color)
    return trolley


def make_drawers(width, height, depth, rows, color, bottom=0.0):
    drawers = Prop().box((0, (bottom + height) / 2, -0.02), (width, height - bottom, depth - 0.04), color)
    step = (height - bottom) / rows
    for row in range(rows):
        y = bottom + (row + 0.5) * step
        drawers.box((0, y, depth / 2 - 0.035), (0.92 * width, 0.84 * step, 0.03), METAL)
        drawers.box((0, y + 0.2 * step, depth / 2 - 0.01), (0.5 * width, 0.03, 0.02), BLACK)
    return drawers


def make_gas_bottles():
    bottles = Prop().box((0, 0.6, 0), (0.73, 0.05, 1.13), DARK)
    for x in (-0.185, 0.185):
        for z, color in ((-0.38, GREEN), (0, RED), (0.38, BLUE)):
            bottles.turned(color, (0.175, 0), (0.175, 1.05), (0.06, 1.2), center=(x, 0, z))
            bottles.rod((x, 1.27, z), 1, 0.035, 0.15, BRASS)
    return bottles


def make_pallet(width, height):
    pallet = Prop()
    for i in range(-1, 2):
        pallet.box((i * (width - 0.12) / 2, height / 2, 0), (0.12, height - 0.08, width), WOOD)
        pallet.box((0, 0.02, i * (width - 0.15) / 2), (width, 0.04, 0.15), PINE)
    for i in range(-3, 4):
        pallet.box((0, height - 0.02, i * (width - 0.17) / 6), (width, 0.04, 0.17), PINE)
    return pallet


def make_tank():
    """A plastic tank in a cage, on a base."""
    tank = Prop().box((0, 0.06, 0), (1.4, 0.12, 1.5), DARK).box((0, 0.67, 0), (1.3, 1.1, 1.4), WHITE)
    for y in (0.35, 0.65, 0.95):
        tank.box((0, y, 0), (1.36, 0.04, 1.46), METAL)
    for i in range(-2, 3):
        tank.box((0.3 * i, 0.65, 0), (0.04, 1.08, 1.48), METAL).box((0, 0.65, 0.32 * i), (1.38, 1.08, 0.04), METAL)
    return tank.rod((0, 1.25, 0), 1, 0.2, 0.1, RED)


def make_open_box():
    box = Prop().box((0, 0.01, 0), (0.7, 0.02, 0.45), TAN)
    for side in (-1, 1):
        box.box((0.34 * side, 0.32, 0), (0.02, 0.62, 0.45), TAN).box((0, 0.32, 0.215 * side), (0.7, 0.62, 0.02), TAN)
        box.box((0.425 * side, 0.62, 0), (0.15, 0.015, 0.45), PINE).box((0, 0.62, 0.3 * side), (0.7, 0.015, 0.15), PINE)
    return box


def make_file_stack():
    stack = Prop()
    for i, color in enumerate((BLUE, CREAM, RED, WHITE, GREEN, CREAM, YELLOW, WHITE)):
        stack.box((0.02 * (i % 3 - 1), 0.05 * i + 0.025, 0.015 * (i % 2)), (0.4, 0.046 + 0.004 * (i == 0), 0.36), color)
    return stack


def make_chest():
    chest = Prop()
    for x, width, inset, color in ((0, 0.98, 0.02, WOOD), (-0.35, 0.08, 0, BRASS), (0.35, 0.08, 0, BRASS)):
        chest.box((x, 0.275 + inset / 2, 0), (width, 0.55 - inset, 0.9 - 2 * inset), color)
        chest.add_cylinder((x, 0.55, 0), 0, 0.45 - inset, width, color, sides=16)
    return chest.box((0, 0.55, 0.44), (0.16, 0.18, 0.06), BRASS)


def make_vessel(color, radius, height, *, top=None, content=None):
    """An open vessel, filled to three quarters if it has any content."""
    top = top or radius
    vessel = Prop().turned(color, (radius, 0), (top, height), (0.88 * top, height), (0.88 * radius, 0.02))
    if content:
        vessel.add_cylinder((0, 0.75 * height, 0), 1, 0.93 * (0.25 * radius + 0.75 * top), 0.01, content)
    return vessel


def make_chair(size):
    x, y, z = (extent / 2 for extent in size)
    leg, seat = 0.05, -0.1 * y
    mesh = Mesh().add_box((-x, seat - 0.05, -z), (x, seat, z), WOOD).add_box((-x, seat, -z), (x, y, leg - z), WOOD)
    for left in (-x, x - leg):
        for back in (-z, z - leg):
            mesh.add_box((left, -y, back), (left + leg, seat - 0.05, back + leg), WOOD)
    return mesh


PROPS = {
    "basketball": make_ball(0.275, ORANGE, BLACK),
    "tv": Prop().box((0, 0.5, 0.1), (1.25, 1, 0.56), DARK).box((0, 0.5, -0.28), (0.9, 0.7, 0.22), BLACK)
    .box((-0.12, 0.52, 0.385), (0.9, 0.76, 0.02), GLASS).rod((0.48, 0.72, 0.385), 2, 0.06, 0.03, METAL)
    .rod((0.48, 0.52, 0.385), 2, 0.06, 0.03, METAL),
    "trolley_food": make_trolley(0.45, 0.85, 0.85, METAL).turned(WHITE, (0.16, 0.74), (0.12, 0.82), (0.03, 0.85),
                                                                 center=(0, 0, 0.2))
    .box((0, 0.47, 0), (0.3, 0.08, 0.5), ORANGE),
    "trolley_medical": make_trolley(0.75, 0.8, 0.45, WHITE).box((0, 0.74, 0), (0.34, 0.09, 0.24), WHITE)
    .box((0, 0.79, 0), (0.18, 0.01, 0.05), RED).box((0, 0.79, 0), (0.05, 0.01, 0.18), RED),
    "prop_chair_office": Prop().box((0, 0.04, 0), (1, 0.08, 0.1), BLACK).box((0, 0.04, 0), (0.1, 0.08, 1), BLACK)
    .rod((0, 0.3, 0), 1, 0.05, 0.5, METAL).box((0, 0.6, 0.03), (0.85, 0.14, 0.85), BLUE)
    .box((0, 1.08, -0.43), (0.8, 0.74, 0.12), BLUE).posts(1.06, 0.34, 0.6, 0.82, 0.06, BLACK)
    .box((0.5, 0.84, 0), (0.1, 0.05, 0.55), BLACK).box((-0.5, 0.84, 0), (0.1, 0.05, 0.55), BLACK)
    .box((0, 0.62, 0), (1.06, 0.06, 0.34), BLACK),
    "prop_stool_office": Prop().box((0, 0.03, 0), (0.6, 0.06, 0.07), BLACK).box((0, 0.03, 0), (0.07, 0.06, 0.6), BLACK)
    .rod((0, 0.28, 0), 1, 0.04, 0.5, METAL).turned(RED, (0.28, 0.48), (0.3, 0.52), (0.28, 0.6)),
    "prop_book": make_book(0.4, 0.1, 0.35, RED),
    "prop_book_02": make_book(0.3, 0.12, 0.4, GREEN),
    "prop_notebook": make_book(0.35, 0.09, 0.4, YELLOW).box((0.02, 0.09, 0.06), (0.2, 0.006, 0.12), WHITE),
    "prop_folder": Prop().box((0, 0.035, 0), (0.33, 0.07, 0.46), BLUE).box((0.02, 0.08, 0), (0.3, 0.02, 0.45), WHITE)
    .box((0, 0.095, 0), (0.33, 0.01, 0.46), BLUE).box((0.05, 0.095, 0.24), (0.12, 0.01, 0.02), RED)
    .box((0, 0.1, -0.1), (0.2, 0.006, 0.1), WHITE),
    "prop_filestack": make_file_stack(),
    "prop_bottle": Prop().turned(GREEN, (0.07, -0.2), (0.07, 0.04), (0.028, 0.1), (0.028, 0.18), center=(0, 0.07, 0), axis=0)
    .rod((0.19, 0.07, 0), 0, 0.03, 0.02, BRASS),
    "prop_fryingpan": Prop().turned(DARK, (0.23, 0), (0.28, 0.13), (0.26, 0.13), (0.24, 0.07),
                                    center=(-0.12, 0, 0), sides=16)
    .box((0.27, 0.11, 0), (0.26, 0.025, 0.05), WOOD),
    "prop_saucepan": make_vessel(METAL, 0.11, 0.15).turned(METAL, (0.115, 0.15), (0.03, 0.18))
    .rod((0, 0.2, 0), 1, 0.02, 0.04, BLACK).box((0, 0.12, 0), (0.3, 0.02, 0.06), BLACK),
    "prop_mug": make_vessel(RED, 0.08, 0.18, content=COFFEE).box((0.1, 0.14, 0), (0.05, 0.02, 0.03), RED)
    .box((0.1, 0.05, 0), (0.05, 0.02, 0.03), RED).box((0.115, 0.095, 0), (0.02, 0.11, 0.03), RED),
    "prop_glass": make_vessel(GLASS, 0.06, 0.2, top=0.08),
    "prop_plate": Prop().turned(WHITE, (0.12, 0), (0.2, 0.09), (0.19, 0.09), (0.13, 0.065), sides=16)
    .add_cylinder((0, 0.067, 0), 1, 0.11, 0.006, BLUE, sides=16),
    "prop_cafetiere": make_vessel(GLASS, 0.08, 0.22).add_cylinder((0, 0.09, 0), 1, 0.083, 0.14, COFFEE)
    .rod((0, 0.225, 0), 1, 0.085, 0.02, METAL).rod((0, 0.26, 0), 1, 0.008, 0.06, METAL)
    .rod((0, 0.285, 0), 1, 0.02, 0.03, BLACK)
    .box((0.108, 0.12, 0), (0.02, 0.18, 0.03), BLACK).box((0.095, 0.21, 0), (0.04, 0.02, 0.03), BLACK),
    "prop_telescope": Prop().rod((-0.1, 0.06, 0), 0, 0.06, 0.14, BRASS).rod((0.02, 0.06, 0), 0, 0.048, 0.12, BARK)
    .rod((0.12, 0.06, 0), 0, 0.036, 0.1, BRASS).rod((-0.171, 0.06, 0), 0, 0.05, 0.006, GLASS),
    "prop_wood": Prop().rod((0, 0.12, 0), 0, 0.12, 0.38, BARK).rod((0, 0.12, 0), 0, 0.1, 0.4, PINE),
    "prop_bin": make_vessel(METAL, 0.15, 0.5, top=0.2).add_cylinder((0, 0.4, 0), 1, 0.195, 0.03, DARK),
    "prop_barrel_blue": make_barrel(0.375, BLUE, (30, 70, 125)),
    "prop_toxic_barrel": make_barrel(0.325, YELLOW, BLACK),
    "prop_buoyancy_ring": make_ring(0.5, 0.2),
    "prop_container": make_tank(),
    "prop_gas_cannisters": make_gas_bottles(),
    "prop_pallet": make_pallet(1.6, 0.3),
    "prop_storage_bin": Prop().box((0, 0.33, 0), (0.72, 0.66, 1.42), GREEN).box((0, 0.72, 0), (0.8, 0.12, 1.5), DARK)
    .box((0, 0.79, 0), (0.1, 0.02, 0.5), METAL),
    "prop_extinguisher": Prop().turned(RED, (0.11, 0), (0.11, 0.6), (0.04, 0.7)).rod((0, 0.74, 0), 1, 0.03, 0.1, BLACK)
    .box((0.05, 0.82, 0), (0.18, 0.06, 0.03), BLACK).rod((0.14, 0.55, 0), 1, 0.02, 0.5, BLACK)
    .add_cylinder((0, 0.35, 0), 1, 0.112, 0.16, WHITE),
    "prop_trolley_tools": make_drawers(1.95, 0.95, 1.2, 3, RED, bottom=0.15).posts(1.9, 1.1, 0, 0.15, 0.12, BLACK)
    .box((0, 0.97, 0), (1.95, 0.04, 1.2), DARK).box((1.1, 0.9, 0), (0.05, 0.05, 1), METAL)
    .box((1.04, 0.9, 0), (0.14, 0.05, 0.05), METAL).box((-0.5, 1.02, 0), (0.5, 0.06, 0.3), BLUE),
    "prop_drawers_tools": make_drawers(0.7, 1.1, 0.85, 5, RED),
    "prop_microwave": Prop().box((0, 0.25, -0.02), (0.75, 0.5, 0.81), WHITE)
    .box((-0.1, 0.25, 0.39), (0.5, 0.38, 0.02), BLACK).box((0.27, 0.37, 0.39), (0.14, 0.08, 0.02), GLASS).rod((0.27, 0.18, 0.395), 2, 0.05, 0.03, DARK),
    "prop_box_closed": Prop().box((0, 0.2225, 0), (0.84, 0.445, 0.54), TAN).box((0, 0.23, 0), (0.85, 0.44, 0.08), PINE),
    "prop_box_open": make_open_box(),
    "prop_desk_lamp": Prop().rod((0, 0.04, -0.1), 1, 0.12, 0.08, BLACK).rod((0, 0.33, -0.1), 1, 0.015, 0.6, METAL)
    .rod((0, 0.63, 0), 2, 0.015, 0.22, METAL).turned(RED, (0.12, 0.5), (0.04, 0.66), (0.03, 0.7), center=(0, 0, 0.1))
    .rod((0, 0.495, 0.1), 1, 0.09, 0.01, CREAM),
    "prop_lamp": Prop().turned(BRASS, (0.1, 0), (0.1, 0.03), (0.03, 0.08), (0.06, 0.2), (0.02, 0.35))
    .turned(CREAM, (0.17, 0.33), (0.1, 0.65)),
    "prop_eraser_board": Prop().box((0, 0.045, 0), (0.22, 0.09, 0.1), WHITE).box((0, 0.115, 0), (0.23, 0.05, 0.11), BLUE),
    "prop_funnel": Prop().turned(ORANGE, (0.02, 0), (0.03, 0.1), (0.12, 0.22), (0.11, 0.22), (0.02, 0.1)),
    "prop_microscope": Prop().box((0, 0.025, 0), (0.2, 0.05, 0.3), BLACK).box((0, 0.25, -0.11), (0.06, 0.42, 0.07), WHITE)
    .box((0, 0.2, 0.02), (0.18, 0.02, 0.2), BLACK).box((0, 0.44, -0.04), (0.06, 0.06, 0.16), WHITE)
    .rod((0, 0.41, 0.04), 1, 0.035, 0.26, WHITE).rod((0, 0.57, 0.04), 1, 0.025, 0.06, BLACK)
    .rod((0, 0.26, 0.04), 1, 0.015, 0.05, METAL).rod((0, 0.14, -0.11), 0, 0.035, 0.14, METAL),
    "prop_pen_marker": Prop().rod((-0.04, 0.04, 0), 0, 0.036, 0.2, WHITE).rod((0.09, 0.04, 0), 0, 0.04, 0.08, RED)
    .rod((-0.145, 0.04, 0), 0, 0.03, 0.01, RED),
    "prop_pencil": Prop().rod((-0.03, 0.035, 0), 0, 0.035, 0.14, YELLOW)
    .rod((0.08, 0.035, 0), 0, 0.035, 0.08, PINE, top_radius=0.005).rod((-0.11, 0.035, 0), 0, 0.035, 0.02, (230, 130, 140)),
    "prop_scales": Prop().turned(RED, (0.12, 0), (0.08, 0.25)).rod((0, 0.13, 0.06), 2, 0.07, 0.1, WHITE)
    .box((0, 0.15, 0.111), (0.01, 0.05, 0.004), BLACK).turned(METAL, (0.05, 0.25), (0.12, 0.33), (0.11, 0.33), (0.05, 0.27)),
    "prop_science_beaker": make_vessel(GLASS, 0.09, 0.2, content=BLUE).add_cylinder((0, 0.075, 0), 1, 0.092, 0.13, BLUE),
    "prop_science_cylinder": make_vessel(GLASS, 0.04, 0.44).rod((0, 0.035, 0), 1, 0.09, 0.07, WHITE)
    .add_cylinder((0, 0.17, 0), 1, 0.043, 0.24, RED),
    "prop_science_flask": Prop().turned(GREEN, (0.12, 0), (0.08, 0.1))
    .turned(GLASS, (0.08, 0.1), (0.03, 0.2), (0.03, 0.27), (0.04, 0.28)),
    "prop_tub_01": Prop().turned(WHITE, (0.1, 0), (0.11, 0.3)).turned(RED, (0.12, 0.29), (0.12, 0.34)),
    "prop_tub_02": Prop().turned(WHITE, (0.1, 0), (0.11, 0.18)).turned(BLUE, (0.12, 0.17), (0.12, 0.21)),
    "collectable_chest": make_chest(),
    "volcano_rock_a": Prop().turned((75, 65, 62), (6, 0), (11, 4), (12.4, 11), (9, 19), (4, 24.5), sides=7),
    "oil_drill_rod": Prop().rod((0, 0.125, 0), 2, 0.125, 10, METAL),
}


def make():
    for name, size in SIZES.items():
        kind, _, stem = name.partition("_")
        if kind == "equipment" or stem == "steam_coal":
            is_upright = size[1] >= 0.5 and stem not in ("cable", "hose", "rope", "fire_extinguisher", "shell_l", "shell_xl")
            place(ITEMS[stem.removeprefix("steam_")], is_upright).write(f"meshes/{name}.mesh")
            continue
        if kind == "dynamic":
            make_folded_outfit(OUTFITS[stem.removeprefix("outfit_")][1]).write(f"meshes/{name}.mesh")
            continue
        if name in PROPS:
            mesh = PROPS[name].fit(size)
        elif name.startswith("component_cart"):
            mesh = Mesh().add_cylinder((0, 0, 0), 1, size[0] / 2, size[1], BRASS)
        elif name in FLARE_RADIUS:
            radius = FLARE_RADIUS[name]
            mesh = Mesh().add_cylinder((0, radius - size[1] / 2, 0), 2, radius, size[2], RED)
        elif name == "chair_01":
            mesh = make_chair(size)
        else:
            mesh = Mesh().add_box([-extent / 2 for extent in size], [extent / 2 for extent in size],
                                  RED if name == "crate_xmas" else WOOD)
        mesh.write(f"meshes/{name}.mesh")
