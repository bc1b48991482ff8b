"""The characters: both bodies with their skeleton and clips, everything they can wear, their hands and held items.

Model space has its origin 0.8 m above the soles; +z is forward and +x is right. A mesh part that is named after a color
of the appearance (see get_character_mesh_color) is drawn in that color.
"""

import colorsys

from world.lib.anim import Bone, Capsule, Model
from world.lib.items import ITEMS, make_folded_outfit
from world.lib.mesh import DARK

SIDES = {"right": 1, "left": -1}
WHITE = (255, 255, 255)


def make_bones():
    bones = [Bone("root", None, (0, 0, 0), Capsule((0, 0.12, 0), 0.14)),
             Bone("stomach", "root", (0, 0.1, 0), Capsule((0, 0.28, 0), 0.14, 0.4)),
             Bone("chest", "stomach", (0, 0.26, 0), Capsule((0, 0.5, 0), 0.15, 0.4)),
             Bone("head", "chest", (0, 0.54, 0), Capsule((0, 0.8, 0), 0.12, 0.5))]
    for side, x in SIDES.items():
        bones += [Bone(f"{side}_shoulder", "chest", (0.23 * x, 0.47, 0), Capsule((0.23 * x, 0.22, 0), 0.06, 1.4)),
                  Bone(f"{side}_elbow", f"{side}_shoulder", (0.23 * x, 0.22, 0), Capsule((0.23 * x, -0.06, 0), 0.05, 1)),
                  Bone(f"{side}_hand", f"{side}_elbow", (0.23 * x, 0, 0)),
                  Bone(f"{side}_fingers", f"{side}_hand", (0.23 * x, -0.07, 0)),
                  Bone(f"{side}_hip", "root", (0.09 * x, -0.04, 0), Capsule((0.09 * x, -0.4, 0), 0.08, 0.9)),
                  Bone(f"{side}_knee", f"{side}_hip", (0.09 * x, -0.4, 0), Capsule((0.09 * x, -0.74, 0), 0.07, 0.8)),
                  Bone(f"{side}_foot", f"{side}_knee", (0.09 * x, -0.73, 0))]
    return bones + [Bone("right_fingers_2", "right_fingers", (0.23, -0.1, 0))]


BONES = make_bones()


def add_centered(model, part, bone, x, half_width, bottom, top, back, front, color=WHITE):
    return model.add_box(part, bone, (x - half_width, bottom, back), (x + half_width, top, front), color)


def make_body(is_male, torso=None, sleeves=None, legs=None, grow=0):
    """Returns a body without hands. The arguments replace the appearance's colors by (part name, color)."""
    model = Model(BONES)
    width = 0.175 if is_male else 0.16

    def add(slot, replacement, bone, x, half_width, bottom, top, depth, toe=0):
        part, color = replacement or (slot, WHITE)
        add_centered(model, part, bone, x, half_width + grow, bottom, top, -depth - grow, depth + toe + grow, color)

    add("legs_upper", legs, "root", 0, 0.165, -0.08, 0.1, 0.1)
    add("belt", torso, "stomach", 0, width - 0.015, 0.1, 0.27, 0.095)
    add("chest", torso, "chest", 0, width, 0.26, 0.52, 0.105)
    add_centered(model, "skin", "head", 0, 0.1, 0.53, 0.79, -0.1, 0.11)
    for side, x in SIDES.items():
        add_centered(model, "eyes", "head", 0.045 * x, 0.014, 0.68, 0.705, 0.1, 0.114, DARK)
        add("shoulders", sleeves, f"{side}_shoulder", 0.23 * x, 0.05, 0.22, 0.52, 0.055)
        add("arms", sleeves, f"{side}_elbow", 0.23 * x, 0.042, 0, 0.23, 0.045)
        add("legs_upper", legs, f"{side}_hip", 0.09 * x, 0.075, -0.41, -0.04, 0.085)
        add("legs_lower", legs, f"{side}_knee", 0.09 * x, 0.062, -0.73, -0.4, 0.068)
        add("feet", None, f"{side}_foot", 0.09 * x, 0.06, -0.8, -0.72, 0.07, toe=0.09)
    return model


# ---- Clips. A negative angle about x swings a hanging limb forward. ----

def limbs(hip=(0,), knee=(0,), shoulder=(0,), elbow=(0,), spread=(0,), alternate=True):
    """Returns keys about x for all four limbs. With `alternate`, the left side is half a cycle behind the right."""
    angles = {}
    for side, x in SIDES.items():
        def shifted(keys):
            return keys[len(keys) // 2:] + keys[:len(keys) // 2] if alternate and x < 0 else keys
        for joint, keys in {"hip": hip, "knee": knee, "elbow": elbow}.items():
            angles[f"{side}_{joint}"] = [(key, 0, 0) for key in shifted(keys)]
        count = max(len(shoulder), len(spread))
        angles[f"{side}_shoulder"] = [(shifted(shoulder)[i % len(shoulder)], 0, x * spread[i % len(spread)])
                                      for i in range(count)]
    return angles


def add_clips(model):
    def stride(size):
        return limbs((-size, 0, size, 0), (0.1, 0.1, 0.3, 1.6 * size), (size, 0, -size, 0), (-size,))

    def right_arm(shoulder, elbow):
        return {"right_shoulder": shoulder, "right_elbow": elbow}

    lean = {"stomach": [(0.5, 0, 0)], "head": [(-0.4, 0, 0)]}
    lying = {"root": [(-1.57, 0, 0)]}
    clips = {
        "idle": limbs(spread=(0.06, 0.08), elbow=(-0.1,)),
        "idle_look_around": {"head": [(0, 0, 0), (0, 0.7, 0), (0, 0, 0), (0, -0.7, 0)]},
        "idle_stretch": limbs(spread=(0.06, 1.2, 2.4, 1.2)),
        "jump": limbs((-0.6,), (0.9,), (-0.5,), (-0.6,), (0.4,)),
        "fall": limbs((-0.4, 0.1), (0.5,), spread=(1.3, 1.6)),
        "parachute": limbs((-0.3, -0.2), (0.4,), spread=(2.7,)),
        "walk": stride(0.5),
        "run": stride(0.9) | {"stomach": [(0.2, 0, 0)]},
        "crouch_idle": limbs((-1.4,), (2.3,), (-0.5,), (-0.6,)) | lean,
        "crouch_walk": limbs((-1.7, -1.1), (2.2, 2.4), (-0.3, -0.7), (-0.6,)) | lean,
        "swim_idle": limbs((-0.4, 0.1), (0.6, 0.2), spread=(0.9, 1.4)),
        "swim": limbs((-0.3, 0.3), (0.3, 0.1), (-2.9, -1.5, -0.2, -1.5)) | {"root": [(1.2, 0, 0)], "head": [(-0.9, 0, 0)]},
        "ladder": limbs((-1.1, -0.3), (1.3, 0.4), (-1.6, -2.5), (-0.7, -0.2)),
        "sit": limbs((-1.57,), (1.57,), (-0.3,), (-0.9,)),
        "seat_bed": lying,
        "carried": limbs((-0.9,), (1.2,), (0.8,)) | {"root": [(-1.3, 1.57, 0)]},
        "lie": lying | limbs(spread=(0.4,)),
        "emote_wave": right_arm([(0, 0, 2.4)], [(0, 0, 0.1), (0, 0, 0.8)] * 2),
        "emote_yes": {"head": [(0, 0, 0), (0.5, 0, 0)] * 2},
        "emote_no": {"head": [(0, -0.5, 0), (0, 0.5, 0)] * 2},
        "emote_salute": right_arm([(-0.4, 0, 1.7)], [(0, 0, 2.3)]),
        "emote_point": right_arm([(-1.57, 0, 0)], [(0, 0, 0)]),
        "emote_point_aggressive": right_arm([(-1.2, 0, 0), (-1.6, 0, 0)] * 2, [(-1, 0, 0), (0, 0, 0)] * 2),
        "emote_facepalm": right_arm([(-1.2, -0.5, 0)], [(-2, 0, 0)]) | {"head": [(0.4, 0, 0)]},
        "emote_crash": limbs(shoulder=(-2.2,), elbow=(-1.8,)) | {"stomach": [(0.7, 0, 0)]},
        "take_on_me": limbs((-0.4, 0), (0.7, 0), (-1.2, 0.3), (-1.2,)) | {"root": [(0, -0.4, 0), (0, 0.4, 0)]},
    }
    for name, angles in clips.items():
        model.add_clip(name, angles)
    return model


# ---- What characters wear. The numbers are the mesh numbers of the appearance, as (male, female). ----

def numbers(*spans):
    return [number for first, last in spans for number in range(first, last + 1)]


HATS = (numbers((1, 13), (49, 65), (90, 96)) + list(range(27, 49, 2)), numbers((14, 26), (66, 89)) + list(range(28, 49, 2)))
CLOTHING = (numbers((1, 8), (35, 36), (39, 47), (89, 120), (136, 150)) + list(range(17, 35, 2)),
            numbers((9, 16), (37, 38), (48, 88), (121, 135)) + list(range(18, 35, 2)))
# Clothing that is worn over the body. All other clothing replaces it.
ACCESSORIES = {1, 2, 8, 9, 10, 16, 43, 44, 45, 52, 53, 54, 124, 139}
# Clothing of generated uniforms, whose sleeves have the same color: lab coat, police vest, suits and army uniform.
PLAIN_SLEEVES = {3, 11, 7, 15, 35, 37, 36, 38, 46, 55}
GLASSES = ([1, 2, 3, 4, 5, 11, 12], [6, 7, 8, 9, 10, 13, 14])
MASKS = ([1, 2], [3, 4])
HAIR = numbers((1, 13))  # for both sexes: a new player's default style doesn't depend on the sex
# Item stem: mesh numbers, color, and whether it is worn over the body.
OUTFITS = {
    "diving": ((1, 4), (190, 150, 60), False), "firefighter": ((2, 5), (170, 140, 70), False),
    "scuba": ((3, 6), (25, 28, 35), False), "parachute": ((7, 8), (70, 90, 60), True),
    "arctic": ((9, 10), (200, 60, 40), False), "hazmat": ((11, 12), (230, 200, 40), False),
    "plate_vest": ((13, 14), (120, 110, 80), False), "chest_rig": ((15, 16), (85, 95, 65), False),
    "bomb_disposal": ((17, 18), (60, 75, 55), False), "black_hawk_vest": ((19, 22), (30, 30, 32), True),
    "armour_vest": ((21, 20), (45, 55, 70), False),
}


def hue(number):
    return tuple(round(255 * value) for value in colorsys.hsv_to_rgb(number * 0.618 % 1, 0.55, 0.7))


def on_head(part, half_width, bottom, top, back, front, color=WHITE):
    return add_centered(Model(BONES), part, "head", 0, half_width, bottom, top, back, front, color)


def make_vest(part, color):
    vest = add_centered(Model(BONES), part, "chest", 0, 0.15, 0.24, 0.5, -0.12, 0.125, color)
    return add_centered(vest, part, "chest", 0, 0.12, 0.2, 0.48, -0.24, -0.12, color)


# ---- Hats. A box is (x, half width, bottom, top, back, front), and one beside the middle has its mirror image. It may end
# with a color of its own. ----

def crown(top, bottom=0.755, half_width=0.112):
    return 0, half_width, bottom, top, -half_width, half_width + 0.01


def brim(reach, bottom=0.745):
    return 0, reach, bottom, bottom + 0.015, -reach, reach + 0.01


def visor(bottom=0.745):
    return 0, 0.09, bottom, bottom + 0.012, 0.1, 0.19


def ears(bottom, top=0.76, depth=0.05):
    return 0.118, 0.014, bottom, top, -depth, depth


def cone(*half_widths, bottom=0.755, step=0.065):
    return [crown(bottom + step * (i + 1), bottom + step * i, half_width) for i, half_width in enumerate(half_widths)]


def badge(color, bottom=0.765):
    return 0, 0.018, bottom, bottom + 0.025, 0.12, 0.128, color


def officer_hat(color, bottom=0.745):
    return [crown(0.8, bottom), crown(0.835, 0.8, 0.135), visor(bottom), badge(color)]


def sidecap(color):
    return [(0, 0.1, 0.76, 0.81, -0.115, 0.125), (0, 0.05, 0.81, 0.86, -0.115, 0.125), (0.05, 0.015, 0.775, 0.795, 0.12, 0.13, color)]


GOLD, RED = (220, 175, 60), (190, 40, 40)
EDGE = crown(0.785, 0.745, 0.12)  # turned up
GOGGLES = (0, 0.09, 0.78, 0.815, 0.12, 0.135, DARK)
EARPHONES = (0.12, 0.02, 0.63, 0.71, -0.035, 0.035)
HELMET = [crown(0.86, 0.73, 0.125), ears(0.58, 0.73, 0.09)]
FACE_SHIELD = (0, 0.1, 0.66, 0.735, 0.1, 0.14, DARK)
# The eyebrows aren't drawn under hats 6, 8 and 9, which cover them.
HARD_HAT = [crown(0.85, 0.712, 0.122), (0, 0.02, 0.85, 0.87, -0.1, 0.11), brim(0.135, 0.712), visor(0.712)]
HAT_SHAPES = {  # by the number of the male mesh
    1: [EDGE, crown(0.85), crown(0.89, 0.85, 0.022)],  # beanie
    2: [crown(0.84), visor(), (0.14, 0.026, 0.75, 0.85, -0.03, 0.03, RED)],  # beer
    3: officer_hat(GOLD),  # captain
    4: [crown(0.86, 0.52, 0.15), (0, 0.08, 0.61, 0.74, 0.15, 0.165, DARK)],  # diving helmet
    5: [crown(0.84), brim(0.165)],  # fisherman
    6: HARD_HAT,
    7: [crown(0.82), brim(0.15), (0, 0.16, 0.75, 0.87, 0.13, 0.15), (0, 0.16, 0.75, 0.85, -0.15, -0.13)],  # pirate
    8: officer_hat(WHITE, 0.712),  # police
    9: [crown(0.86, 0.712, 0.12), (0, 0.012, 0.86, 0.95, -0.09, 0.01), (0, 0.09, 0.76, 0.83, 0.12, 0.2)],  # shark
    10: [crown(0.83), ears(0.58), GOGGLES],  # aviator
    11: [(0, 0.13, 0.83, 0.845, -0.015, 0.015), (0.125, 0.008, 0.7, 0.84, -0.015, 0.015), EARPHONES],  # headset
    12: [*HELMET, FACE_SHIELD],  # pilot
    13: [(0, 0.006, 0.79, 0.95, -0.006, 0.006), (0, 0.3, 0.95, 0.965, -0.3, 0.3), (0, 0.18, 0.965, 0.985, -0.18, 0.18)],  # umbrella
    27: [brim(0.2), *cone(0.112, 0.075, 0.035)],  # witch
    29: [crown(0.85, 0.52, 0.15), crown(0.9, 0.85, 0.02), (0.06, 0.025, 0.68, 0.73, 0.15, 0.165, DARK),
         (0, 0.08, 0.58, 0.61, 0.15, 0.165, DARK)],  # pumpkin
    31: [(0.07, 0.01, 0.79, 0.96, -0.01, 0.01), (0.12, 0.05, 0.88, 0.9, -0.01, 0.01)],  # antlers
    33: [(*EDGE, WHITE), *cone(0.112, 0.075, 0.035), (*crown(0.98, 0.95, 0.025), WHITE)],  # Santa
    35: [EDGE, crown(0.85), ears(0.6), crown(0.89, 0.85, 0.022)],  # winter hat
    37: cone(0.15, 0.11, 0.07, 0.03, bottom=0.745),  # tree
    39: [brim(0.15), crown(0.98), (*crown(0.56, 0.51, 0.115), RED)],  # top hat and scarf
    41: [crown(0.85, 0.745, 0.13), (*crown(0.875, 0.85, 0.1), WHITE), (*crown(0.9, 0.875, 0.02), RED)],  # pudding
    43: cone(0.08, 0.055, 0.03, bottom=0.785),  # party hat
    45: [(*EDGE, RED), *cone(0.112, 0.075), (0, 0.03, 0.86, 0.92, -0.17, -0.05)],  # elf
    47: [crown(0.96), visor(), badge(GOLD, 0.85), (*crown(1.03, 0.96, 0.015), RED)],  # nutcracker
    49: [crown(0.85), (0, 0.1, 0.75, 0.83, 0.12, 0.14), ears(0.6, depth=0.07)],  # ushanka
    50: [crown(0.88), brim(0.19), badge(GOLD)],  # sheriff
    51: sidecap(GOLD), 52: officer_hat(RED), 53: sidecap(WHITE), 54: officer_hat(DARK),
    58: [*HELMET, EARPHONES, FACE_SHIELD],  # helicopter helmet
    59: [crown(0.85, 0.745, 0.122), EARPHONES],  # helmet with a headset
    60: [crown(0.83), visor()],  # cap
    61: [crown(0.83), brim(0.145)],  # boonie hat
    63: [crown(0.785, 0.745), (0, 0.14, 0.785, 0.815, -0.14, 0.12)],  # beret
    64: sidecap(RED), 65: officer_hat((70, 110, 60)),
    90: [crown(0.87), brim(0.175), (*crown(0.785, 0.76, 0.114), DARK)],  # adventure hat
    91: [*HARD_HAT, EARPHONES, (0, 0.1, 0.6, 0.712, 0.17, 0.175, DARK)],  # chainsaw helmet
    92: [*cone(0.112, 0.08), brim(0.185)],  # park ranger
    93: officer_hat((60, 110, 180)),  # pilot hat
    94: [*cone(0.125, 0.09, bottom=0.745, step=0.06), brim(0.15, 0.73)],  # pith helmet
    95: [crown(0.785, 0.745, 0.114), GOGGLES],  # ski headwear
    96: [crown(0.81), brim(0.21)],  # straw hat
}


def make_hat(male_number):
    hat = Model(BONES)
    for x, half_width, bottom, top, back, front, *color in HAT_SHAPES.get(male_number, [crown(0.83), brim(0.13)]):
        for side in SIDES.values() if x else (1,):
            add_centered(hat, "hat_detail" if color else "hat", "head", side * x, half_width, bottom, top, back, front,
                         *color)
    return hat


def make_parts(is_male):
    """Yields the stem, the number and the model of everything that one sex can wear."""
    sex = 0 if is_male else 1
    for male_number, number in zip(HATS[0], HATS[sex]):
        yield "hat", number, make_hat(male_number)
    for number in CLOTHING[sex]:
        top = ("clothing", WHITE)
        yield "clothing", number, (make_vest("clothing", WHITE) if number in ACCESSORIES else
                                   make_body(is_male, top, top if number % 3 == 0 or number in PLAIN_SLEEVES else
                                             ("sleeves", hue(number)), grow=0.006))
    for mesh_numbers, color, is_accessory in OUTFITS.values():
        suit = ("suit", color)
        yield "outfit", mesh_numbers[sex], (make_vest(*suit) if is_accessory else
                                            make_body(is_male, suit, suit, suit, grow=0.015))
    for number in GLASSES[sex]:
        yield "glasses", number, on_head("glasses", 0.095, 0.675 - 0.004 * (number % 3), 0.715, 0.1, 0.122)
    for number in MASKS[sex]:
        yield "mask", number, on_head("mask", 0.07, 0.55, 0.665, 0.09, 0.15 + 0.02 * (number % 2))
    for number in HAIR:
        hair = on_head("hair", 0.108, 0.745, 0.805 + 0.008 * (number % 3), -0.108, 0.116)
        yield "hair", number, add_centered(hair, "hair", "head", 0, 0.108, 0.7 - 0.02 * number, 0.75, -0.12, -0.02)
    for number in range(1, 6):
        if number < 5:
            yield "eyebrows", number, on_head("hair", 0.07, 0.715, 0.72 + 0.004 * number, 0.1, 0.116)
        yield "moustache", number, on_head("hair", 0.025 + 0.008 * number, 0.615, 0.635, 0.1, 0.12)
        yield "beard", number, on_head("hair", 0.06 + 0.009 * number, 0.55 - 0.015 * number, 0.59, 0.04, 0.12)

    canopy = Model(BONES)
    for i in range(-2, 3):
        height = 4 - 0.12 * i * i
        add_centered(canopy, "canopy", "root", i, 0.5, height, height + 0.2, -1, 1, (220, 90, 40) if i % 2 else WHITE)
    for x in SIDES.values():
        add_centered(canopy, "canopy", "root", 0.25 * x, 0.008, 0.45, 4, -0.008, 0.008, DARK)
    yield "parachute", 1, canopy


# ---- Hands and held items ----

HELD_ITEMS = """
    binoculars compass first_aid flare flaregun flaregun_ammo flashlight night_vision_binoculars oxygen_mask radio
    remote_control strobe_light transponder coal geiger_counter c4 c4_detonator speargun_ammo pistol pistol_ammo smg_ammo
    rifle_ammo grenade glowstick whistle cable_end hose_end rope_end radio_signal_locator underwater_welding_torch
    welding_torch speargun speargun_unloaded smg rifle shell_l shell_xl defibrillator fire_extinguisher shell_xs shell_s
    shell_v shell_m
""".split()
# Items that share the hand pose of another stem.
BORROWED_HANDS = {"strobe_light", "speargun", "speargun_unloaded", "smg", "rifle", "speargun_ammo", "smg_ammo", "rifle_ammo"}
HANDS = ([stem.removesuffix("_end") for stem in HELD_ITEMS if stem not in BORROWED_HANDS and not stem.startswith("shell")] +
         ["ammo_box", "ammo_shell_l", "ammo_shell_xl"])


def make_hands(is_closed):
    hands = Model(BONES)
    for side, x in SIDES.items():
        is_fist = is_closed and side == "right"
        add_centered(hands, "skin", f"{side}_hand", 0.23 * x, 0.04 if is_fist else 0.025, -0.08 if is_fist else -0.13, 0,
                     -0.04, 0.045)
    return hands


def make():
    for is_male, name in ((True, "meshes/survivor_male"), (False, "meshes/survivor_female")):
        add_clips(make_body(is_male)).write(f"{name}.anim")
        for stem, number, model in make_parts(is_male):
            model.write(f"{name}_{stem}_{number}.anim", with_skeleton=False)
        make_hands(False).write(f"{name}_hands.anim", with_skeleton=False)
        for stem in HANDS:
            make_hands(True).write(f"{name}_hands_{stem}.anim", with_skeleton=False)

    for stem in HELD_ITEMS:
        ITEMS[stem].write(f"meshes/equipment_handitem_{stem}.mesh")
    for stem, (_, color, _) in OUTFITS.items():
        make_folded_outfit(color).write(f"meshes/component_inventory_outfit_{stem}.mesh")
