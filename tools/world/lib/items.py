"""The shapes of the items that players carry, in meters: held at the origin, with z ahead and y up."""

import math

from world.lib.mesh import DARK, METAL, Mesh

WHITE, RED, ORANGE, YELLOW, GREEN, BLUE = (235, 235, 230), (200, 35, 30), (230, 110, 30), (235, 190, 40), (45, 120, 60), (
    40, 90, 160)
BRASS, KHAKI, TAN, BLACK, GLASS, GLOW = (190, 150, 60), (95, 100, 65), (200, 175, 120), (28, 29, 32), (120, 190, 210), (
    120, 255, 90)


class Item(Mesh):
    """Adds parts by their center and size, or by their ends."""

    def box(self, center, size, color):
        return self.add_box([c - s / 2 for c, s in zip(center, size)], [c + s / 2 for c, s in zip(center, size)], color)

    def rod(self, center, axis, radius, length, color, **options):
        return self.add_cylinder(center, axis, radius, length, color, sides=8, **options)

    def coil(self, radius, thickness, color):
        """Adds an upright ring of short rods around the x axis."""
        for i in range(10):
            a, b = (2 * math.pi * k / 10 for k in (i - 0.55, i + 0.55))
            inner, outer = radius - thickness / 2, radius + thickness / 2
            corners = [(r * math.sin(angle), r * math.cos(angle)) for r, angle in
                       ((inner, a), (outer, a), (outer, b), (inner, b))]
            near, far = ([(x, y, z) for y, z in corners] for x in (-thickness / 2, thickness / 2))
            self.add_polygon(near[::-1], color).add_polygon(far, color)
            for j in range(4):
                self.add_polygon([near[j - 1], near[j], far[j], far[j - 1]], color)
        return self


def make_binoculars(color):
    item = Item().box((0, 0, 0), (0.04, 0.03, 0.06), color)
    for x in (-0.04, 0.04):
        item.rod((x, 0, 0), 2, 0.026, 0.12, color, top_radius=0.034).rod((x, 0, 0.062), 2, 0.03, 0.01, GLASS)
    return item


def make_torch(color):
    return (Item().rod((0, 0, 0), 2, 0.016, 0.3, METAL).rod((0, 0, -0.12), 2, 0.028, 0.14, color)
            .rod((0, -0.03, 0.17), 1, 0.011, 0.08, BRASS).rod((0, -0.06, -0.2), 1, 0.045, 0.16, color))


def make_strobe(color, dome):
    return Item().box((0, -0.03, 0), (0.07, 0.09, 0.07), color).rod((0, 0.04, 0), 1, 0.032, 0.05, dome, top_radius=0.018)


def make_gun(length, color, barrel=DARK, stock=0.0):
    item = (Item().box((0, 0.02, length * 0.2), (0.035, 0.05, length * 0.6), color)
            .rod((0, 0.03, length * 0.6), 2, 0.011, length * 0.4, barrel).box((0, -0.045, -0.01), (0.032, 0.1, 0.045), BLACK))
    if stock:
        item.box((0, 0, -stock / 2 - 0.02), (0.03, 0.07, stock), color).box((0, -0.06, length * 0.3), (0.03, 0.14, 0.05), BLACK)
    return item


def make_speargun(is_loaded):
    item = (Item().rod((0, 0.02, 0.2), 2, 0.018, 0.6, BLUE).box((0, -0.04, -0.05), (0.03, 0.11, 0.05), BLACK)
            .box((0, 0.02, 0.48), (0.16, 0.02, 0.03), YELLOW))
    return item.rod((0, 0.045, 0.3), 2, 0.006, 0.7, METAL).rod((0, 0.045, 0.68), 2, 0.014, 0.06, METAL,
                                                            top_radius=0.002) if is_loaded else item


def make_magazine(count):
    item = Item().box((0, 0, 0), (0.035, 0.13, 0.06), DARK)
    for i in range(count):
        item.rod((0, 0.072, 0.012 * (i - (count - 1) / 2) * 2), 1, 0.01, 0.03, BRASS, top_radius=0.004)
    return item


def make_round(length, radius):
    return (Item().rod((0, -length * 0.15, 0), 1, radius, length * 0.7, BRASS)
            .rod((0, length * 0.35, 0), 1, radius * 0.9, length * 0.3, DARK, top_radius=radius * 0.2))


def make_rock(ore, ground=(95, 90, 85)):
    return (Item().box((0, -0.02, 0), (0.17, 0.12, 0.14), ground).box((0.04, 0.03, 0.03), (0.1, 0.1, 0.12), ground)
            .box((-0.05, 0.04, 0.02), (0.06, 0.05, 0.07), ore).box((0.05, -0.02, 0.08), (0.06, 0.06, 0.05), ore)
            .box((0.09, 0.03, -0.02), (0.04, 0.05, 0.06), ore))


def make_ingot(color):
    return Item().box((0, -0.02, 0), (0.1, 0.04, 0.22), color).box((0, 0.015, 0), (0.07, 0.04, 0.19), color)


ITEMS = {
    "binoculars": make_binoculars(BLACK),
    "night_vision_binoculars": make_binoculars(KHAKI).box((0, 0.05, -0.02), (0.06, 0.04, 0.06), KHAKI).rod(
        (0, 0.05, 0.03), 2, 0.014, 0.05, GLOW),
    "cable": Item().coil(0.16, 0.07, YELLOW).box((0, -0.2, 0.03), (0.05, 0.08, 0.05), BLACK),
    "hose": Item().coil(0.17, 0.08, RED).rod((0, -0.21, 0.03), 1, 0.025, 0.1, BRASS),
    "rope": Item().coil(0.15, 0.09, TAN).box((0, 0, 0.15), (0.12, 0.04, 0.12), (160, 130, 80)),
    "cable_end": Item().rod((0, 0, 0), 2, 0.012, 0.14, YELLOW).box((0, 0, 0.09), (0.05, 0.05, 0.06), BLACK),
    "hose_end": Item().rod((0, 0, 0), 2, 0.03, 0.16, RED).rod((0, 0, 0.13), 2, 0.03, 0.12, BRASS, top_radius=0.016),
    "rope_end": Item().rod((0, 0, 0), 2, 0.014, 0.2, TAN).box((0, 0, 0.1), (0.045, 0.045, 0.03), (160, 130, 80)),
    "compass": Item().rod((0, 0, 0), 1, 0.05, 0.02, BRASS).rod((0, 0.011, 0), 1, 0.043, 0.004, WHITE),
    "defibrillator": Item().box((0, 0, 0), (0.22, 0.2, 0.1), YELLOW).box((-0.05, 0.01, 0.055), (0.07, 0.1, 0.03), BLACK)
    .box((0.05, 0.01, 0.055), (0.07, 0.1, 0.03), BLACK).box((0, 0.13, 0), (0.12, 0.03, 0.03), BLACK),
    "fire_extinguisher": Item().rod((0, -0.05, 0), 1, 0.08, 0.4, RED).rod((0, 0.17, 0), 1, 0.03, 0.06, BLACK)
    .box((0, 0.22, 0.02), (0.03, 0.03, 0.14), BLACK).rod((0.09, 0.06, 0.03), 1, 0.014, 0.28, BLACK),
    "first_aid": Item().box((0, 0, 0), (0.2, 0.16, 0.08), WHITE).box((0, 0, 0), (0.035, 0.1, 0.09), RED)
    .box((0, 0, 0), (0.1, 0.035, 0.09), RED).box((0, 0.095, 0), (0.08, 0.03, 0.02), RED),
    "flare": Item().rod((0, 0, 0), 2, 0.016, 0.2, RED).rod((0, 0, 0.11), 2, 0.018, 0.03, WHITE),
    "flaregun": Item().rod((0, 0.02, 0.06), 2, 0.026, 0.16, ORANGE).box((0, -0.04, -0.01), (0.03, 0.11, 0.045), ORANGE),
    "flaregun_ammo": Item().rod((0, 0.01, 0), 1, 0.022, 0.07, RED).rod((0, -0.035, 0), 1, 0.025, 0.02, BRASS),
    "flashlight": Item().rod((0, 0, 0), 2, 0.018, 0.17, DARK).rod((0, 0, 0.1), 2, 0.02, 0.05, DARK, top_radius=0.034)
    .rod((0, 0, 0.128), 2, 0.03, 0.006, (255, 250, 200)),
    "oxygen_mask": Item().rod((0, -0.02, -0.03), 1, 0.04, 0.18, GREEN).rod((0, 0.06, 0.05), 2, 0.05, 0.08, GLASS,
                                                                           top_radius=0.025),
    "radio": Item().box((0, 0, 0), (0.065, 0.14, 0.04), BLACK).rod((0.02, 0.13, 0), 1, 0.007, 0.14, DARK)
    .box((0, 0.03, -0.021), (0.045, 0.03, 0.004), GLASS).box((0, -0.02, -0.021), (0.045, 0.04, 0.004), ORANGE),
    "radio_signal_locator": Item().rod((0, 0, 0.15), 2, 0.01, 0.5, METAL).box((0, -0.05, 0), (0.04, 0.11, 0.05), BLACK)
    .box((0, 0.02, -0.03), (0.09, 0.07, 0.05), YELLOW).rod((0, 0, 0.12), 0, 0.006, 0.34, METAL)
    .rod((0, 0, 0.25), 0, 0.006, 0.27, METAL).rod((0, 0, 0.38), 0, 0.006, 0.2, METAL),
    "remote_control": Item().box((0, 0, 0), (0.18, 0.04, 0.11), DARK).rod((-0.05, 0.035, 0), 1, 0.01, 0.04, RED)
    .rod((0.05, 0.035, 0), 1, 0.01, 0.04, RED).rod((0, 0, 0.11), 2, 0.005, 0.12, METAL),
    "strobe_light": make_strobe(ORANGE, WHITE),
    "strobe": make_strobe(ORANGE, WHITE),
    "transponder": Item().rod((0, -0.02, 0), 1, 0.04, 0.12, YELLOW).rod((0, 0.1, 0), 1, 0.006, 0.14, BLACK)
    .box((0, -0.02, 0.038), (0.03, 0.03, 0.01), RED),
    "underwater_welding_torch": make_torch(YELLOW),
    "welding_torch": make_torch(BLUE),
    "coal": make_rock((45, 45, 50), (22, 22, 24)),
    "geiger_counter": Item().box((0, 0, 0), (0.1, 0.07, 0.16), YELLOW).box((0, 0.036, 0.02), (0.07, 0.004, 0.06), BLACK)
    .box((0, 0.07, -0.02), (0.02, 0.02, 0.12), BLACK).rod((0.065, 0, 0.02), 2, 0.014, 0.16, METAL),
    "c4": Item().box((0, 0, 0), (0.14, 0.06, 0.2), TAN).box((0, 0.04, 0), (0.06, 0.03, 0.07), BLACK)
    .box((0.02, 0.058, 0), (0.015, 0.01, 0.015), RED),
    "c4_detonator": Item().box((0, 0, 0), (0.05, 0.12, 0.04), KHAKI).rod((0, 0.075, 0), 1, 0.014, 0.03, RED)
    .rod((0.015, 0.11, -0.01), 1, 0.004, 0.12, METAL),
    "speargun": make_speargun(True),
    "speargun_unloaded": make_speargun(False),
    "speargun_ammo": Item().rod((-0.03, 0, 0), 2, 0.007, 0.22, METAL).rod((0.03, 0, 0), 2, 0.007, 0.22, METAL)
    .rod((0, 0.02, 0), 2, 0.007, 0.22, METAL).box((0, 0.005, -0.03), (0.09, 0.045, 0.03), YELLOW),
    "pistol": make_gun(0.2, DARK),
    "smg": make_gun(0.35, DARK, stock=0.14),
    "rifle": make_gun(0.7, KHAKI, stock=0.24),
    "pistol_ammo": make_magazine(1),
    "smg_ammo": make_magazine(2),
    "rifle_ammo": make_magazine(3),
    "grenade": Item().rod((0, 0, 0), 1, 0.04, 0.08, KHAKI).rod((0, 0.055, 0), 1, 0.016, 0.04, METAL)
    .box((0.03, 0.045, 0), (0.015, 0.07, 0.015), METAL),
    "glowstick": Item().rod((0, 0, 0), 2, 0.012, 0.2, GLOW).rod((0, 0, -0.1), 2, 0.014, 0.02, WHITE),
    "whistle": Item().rod((0, 0, 0), 0, 0.02, 0.025, METAL).box((0, 0.012, 0.03), (0.02, 0.014, 0.05), METAL),
    "iron_ore": make_rock((150, 85, 55)), "aluminum_ore": make_rock((200, 200, 205)), "gold_ore": make_rock((235, 190, 60)),
    "gold_rich_dirt": make_rock((235, 190, 60), (110, 80, 50)), "uranium_ore": make_rock((110, 220, 70)),
    "iron_ingot": make_ingot((110, 105, 105)), "steel_ingot": make_ingot((150, 160, 175)),
    "aluminium_ingot": make_ingot((215, 218, 222)), "impure_gold_ingot": make_ingot((175, 140, 70)),
    "gold_ingot": make_ingot((240, 195, 50)), "uranium_ingot": make_ingot((105, 150, 85)),
    "shell_xs": make_round(0.16, 0.03), "shell_s": make_round(0.2, 0.035), "shell_v": make_round(0.26, 0.04),
    "shell_m": make_round(0.34, 0.05), "shell_l": make_round(0.6, 0.07), "shell_xl": make_round(0.9, 0.1),
}


def make_folded_outfit(color):
    """An outfit that lies on the ground, with its sleeves beside it."""
    dark = tuple(channel * 2 // 3 for channel in color)
    return (Item().box((0, -0.03, 0), (0.24, 0.13, 0.3), color).box((0, 0.045, 0.09), (0.12, 0.04, 0.1), dark)
            .box((-0.15, -0.05, 0.03), (0.07, 0.09, 0.24), dark).box((0.15, -0.05, 0.03), (0.07, 0.09, 0.24), dark))


def place(item, is_upright=False):
    """Returns the item centered on the origin, and standing on its end if it is long."""
    copy = Mesh()
    copy.indices = list(item.indices)
    turn = (lambda v: (v[0], v[2], -v[1])) if is_upright else tuple
    vertices = [(turn(position), color, turn(normal)) for position, color, normal in item.vertices]
    axes = list(zip(*(position for position, _, _ in vertices)))
    middle = [(min(axis) + max(axis)) / 2 for axis in axes]
    copy.vertices = [(tuple(p - m for p, m in zip(position, middle)), color, normal) for position, color, normal in vertices]
    return copy
