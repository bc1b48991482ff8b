"""Creatures, sea animals, birds and fish: simple box models, with the bones and clips that src/wildlife looks up."""

import collections
import colorsys
import math
import zlib

from world.lib.anim import Bone, Capsule, Model
from world.lib.mesh import Mesh

# A creature's physical shape and the offset of its model from it, as in creature_definition.cpp.
Rig = collections.namedtuple("Rig", "is_upright radius length leg_height offset_y offset_z")

# File stems by rig. One star adds a Christmas file, and two stars also a Halloween file.
CREATURES = [
    (Rig(False, 0.15, 0.55, 0.03, 0.03, 0.2),
     "animal_badger"),
    (Rig(False, 0.15, 0.45, 0.13, 0.02, 0.23),
     "animal_bear_grizly animal_bear_black animal_bear_polarbear"),
    (Rig(False, 0.16, 0.0, 0.03, -0.06, 0.02),
     "animal_chicken_barnevelder** animal_chicken_marans** animal_chicken_orpington_fowl** "
     "animal_chicken_sussex_fowl**"),
    (Rig(False, 0.14, 0.42, 0.15, 0.03, 0.23),
     "animal_cow_angus** animal_cow_hereford** animal_cow_highland** animal_cow_holstein**"),
    (Rig(True, 0.35, 0.9, 0.45, -0.07, 0.0),
     "sasquatch abominable_snowman"),
    (Rig(False, 0.15, 0.4, 0.2, 0.02, 0.25),
     "animal_deer_red_f animal_deer_red_m* animal_deer_sika_f animal_deer_sika_m*"),
    (Rig(False, 0.25, 0.25, 0.04, 0.0, 0.2),
     "animal_dog_beagle** animal_dog_border_collie** animal_dog_boxer** animal_dog_dalmatian** "
     "animal_dog_dobermann** animal_dog_german_shepherd** animal_dog_greyhound** animal_dog_jack_russell** "
     "animal_dog_labrador** animal_dog_newfoundland** animal_dog_siberian_husky** animal_dog_st_bernard** "
     "animal_dog_vizla** animal_dog_yorkshire_terrier**"),
    (Rig(False, 0.2, 0.25, 0.02, 0.0, 0.2),
     "animal_dog_corgi**"),
    (Rig(False, 0.2, 0.25, -0.01, -0.05, 0.2),
     "animal_dog_dachschund**"),
    (Rig(False, 0.25, 0.25, 0.0, 0.0, 0.2),
     "animal_dog_pug**"),
    (Rig(False, 0.25, 0.25, 0.03, 0.0, 0.2),
     "animal_dog_shiba**"),
    (Rig(False, 0.22, 0.3, 0.06, 0.0, 0.2),
     "animal_fox animal_fox_arctic"),
    (Rig(False, 0.16, 0.35, 0.14, -0.01, 0.18),
     "animal_goat_alpine** animal_goat_bengal** animal_goat_oberhasli** animal_goat_saanen**"),
    (Rig(False, 0.3, 0.1, 0.0, -0.03, 0.18),
     "animal_hare_arctic animal_hare_irish animal_hare_mountain"),
    (Rig(False, 0.15, 0.35, 0.16, 0.0, 0.2),
     "animal_horse_clydesdale** animal_horse_friesian** animal_horse_haflinher** animal_horse_welara**"),
    (Rig(False, 0.2, 0.35, 0.1, 0.05, 0.2),
     "animal_muntjac_f animal_muntjac_m"),
    (Rig(True, 0.06, 0.11, 0.04, 0.0, -0.03),
     "animal_polar_penguin"),
    (Rig(False, 0.2, 0.5, 0.05, 0.05, 0.2),
     "animal_pig_angeln_saddleback animal_pig_old_spot** animal_pig_tamworth** animal_pig_yorkshire** "
     "animal_mountain_lion"),
    (Rig(False, 0.18, 0.6, 0.0, -0.08, 0.04),
     "animal_polar_seal"),
    (Rig(False, 0.2, 0.35, 0.09, 0.0, 0.2),
     "animal_sheep_black_nose** animal_sheep_highlander** animal_sheep_mule**"),
    (Rig(False, 0.2, 0.35, 0.07, 0.0, 0.2),
     "animal_scottish_wildcat"),
    (Rig(False, 0.2, 0.3, 0.12, -0.02, 0.2),
     "animal_wolf_arctic animal_wolf_costal animal_wolf_plains"),
    (Rig(True, 0.35, 0.9, 0.45, -0.07, 0.2),
     "survivor_male_halloween_undead survivor_male_halloween_undead_a survivor_male_halloween_undead_b "
     "survivor_male_halloween_undead_c survivor_male_halloween_undead_d survivor_male_halloween_undead_e "
     "survivor_male_halloween_undead_f survivor_male_halloween_undead_g "
     "survivor_male_halloween_undead__nurse survivor_male_halloween_undead_arctic "
     "survivor_male_halloween_undead_firefighter survivor_male_halloween_undead_pilot "
     "survivor_male_halloween_undead_police survivor_male_halloween_undead_ranger "
     "survivor_male_halloween_undead_scubar survivor_male_halloween_undead_tree_surgeon "
     "survivor_female_halloween_undead survivor_female_halloween_undead_a "
     "survivor_female_halloween_undead_b survivor_female_halloween_undead_c "
     "survivor_female_halloween_undead_d survivor_female_halloween_undead_e "
     "survivor_female_halloween_undead_f survivor_female_halloween_undead_arctic "
     "survivor_female_halloween_undead_firefighter survivor_female_halloween_undead_hazmat "
     "survivor_female_halloween_undead_pilot survivor_female_halloween_undead_pirate "
     "survivor_female_halloween_undead_police survivor_female_halloween_undead_safari "
     "survivor_female_halloween_undead_sar survivor_female_halloween_undead_scuba "
     "survivor_female_halloween_undead_surgeon"),
    (Rig(False, 0.2, 0.4, 0.09, 0.05, 0.27),
     "animal_buffalo"),
    (Rig(False, 0.2, 0.4, 0.16, -0.02, 0.22),
     "animal_sheep_big_horn"),
    (Rig(False, 0.2, 0.15, 0.0, -0.02, 0.1),
     "animal_greater_roadrunner"),
    (Rig(False, 0.17, 1.1, 0.0, 0.06, 0.2),
     "animal_salt_water_crocodile"),
    (Rig(False, 0.25, 0.5, 0.02, 0.1, 0.15),
     "animal_coyote"),
    (Rig(False, 0.2, 0.3, 0.0, -0.13, 0.1),
     "animal_gila_monster"),
    (Rig(False, 0.25, 0.15, 0.0, -0.08, 0.15),
     "animal_desert_tortoise"),
]

# The renderer enlarges the models of fish and birds by these factors.
FISH_DRAWN_SCALE, BIRD_DRAWN_SCALE = 5, 3

FISH_LENGTHS = {
    "anchovie": 0.25, "anglerfish": 0.83, "arctic_char": 0.73, "ballan_lizardfish": 1.15, "ballan_wrasse": 0.7,
    "barreleye_fish": 0.25, "black_bream": 0.3, "black_dragonfish": 0.51, "clown_fish": 0.25, "cod": 1.0,
    "dolphinfish": 0.65, "gulper_eel": 3.0, "haddock": 0.32, "hake": 0.28, "herring": 0.25, "john_dory": 0.66,
    "labrus": 0.3, "lanternfish": 0.25, "mackerel": 0.29, "midshipman": 0.37, "perch": 0.51, "pike": 1.01,
    "pinecone_fish": 0.25, "pollack": 0.61, "red_mullet": 0.3, "rockfish": 0.52, "sablefish": 0.84, "salmon": 1.2,
    "sardine": 0.15, "scad": 0.27, "sea_bream": 0.34, "sea_halibut": 1.31, "sea_piranha": 0.42, "seabass": 0.69,
    "slimehead": 0.6, "snapper": 0.42, "snapper_gold": 0.6, "snook": 0.78, "spadefish": 0.84, "trout": 0.23,
    "tubeshoulders_fish": 0.3, "viperfish": 0.27, "yellowfin_tuna": 0.81}

BIRDS = "albatross pelican pelican_01 puffin swallow seagull seagull_01 seagull_02 seagull_03 seagull_04".split()
SWING = (1, 0, -1, 0)

# The creatures whose coat isn't some brown, by the end of the file's stem.
COATS = {
    (225, 220, 210): "bear_polarbear chicken_sussex_fowl cow_holstein dog_dalmatian dog_jack_russell fox_arctic "
                     "goat_saanen hare_arctic sheep_black_nose sheep_highlander sheep_mule wolf_arctic "
                     "abominable_snowman",
    (45, 45, 50): "bear_black chicken_marans cow_angus dog_border_collie dog_dobermann dog_newfoundland horse_friesian "
                  "polar_penguin",
    (135, 135, 135): "badger dog_greyhound dog_siberian_husky hare_mountain horse_welara polar_seal wolf_costal "
                     "wolf_plains",
    (220, 170, 160): "pig_old_spot pig_yorkshire",
    (90, 100, 65): "salt_water_crocodile desert_tortoise",
}


def pick_color(name, hue, hue_range):
    """Returns a muted color that depends only on the name."""
    a, b, c, _ = (byte / 255 for byte in zlib.crc32(name.encode()).to_bytes(4, "little"))
    return tuple(round(255 * value) for value in colorsys.hsv_to_rgb(hue + hue_range * a, 0.2 + 0.4 * b, 0.3 + 0.5 * c))


def pick_coat(stem):
    coats = [color for color, stems in COATS.items() if stem.endswith(tuple(stems.split()))]
    return coats[0] if coats else pick_color(stem, 0.25 if "undead" in stem else 0.04, 0.08)


def add_block(model, bone, center, half_size, color):
    model.add_box("body", bone, [c - h for c, h in zip(center, half_size)], [c + h for c, h in zip(center, half_size)],
                  color)


def swing(axis, amount, rest=0):
    """Returns the keys of one swing about an axis (0 to 2)."""
    return [tuple(rest + amount * share if i == axis else 0 for i in range(3)) for share in SWING]


def make_creature(rig, color):
    """Returns a four-legged or an upright model that faces -z and fills its rig."""
    r, y, z = rig.radius, -rig.offset_y, -rig.offset_z
    sole = y - rig.leg_height - 0.06 - r
    if rig.is_upright:
        half_height = y + rig.length / 2 + r - sole
        half_height, width, depth = half_height * 0.17, r * 0.55, r * 0.35
        y = sole + half_height * 4
        neck, head_size = (0, y + half_height, z), half_height * 0.4
        head, spine = (0, neck[1] + head_size, z), ((0, y - half_height, z), neck)
        limbs = [(side * x, top, z, bottom) for x, top, bottom in ((width * 1.3, neck[1], y - half_height * 1.3),
                                                                   (width / 2, y - half_height, sole))
                 for side in (1, -1)]
    else:
        half_height, width, depth = r * 0.6, r * 0.6, rig.length / 2 + r * 0.5
        neck, head_size = (0, y + r * 0.3, z - depth), r * 0.42
        head, spine = (0, y + r * 0.7, z - depth - r * 0.2), ((0, y, z + depth), (0, y, z - depth))
        limbs = [(side * width * 0.7, y, z + end * depth * 0.75, sole) for end in (-1, 1) for side in (1, -1)]
    jaw = (0, head[1] - head_size / 2, head[2] - head_size)
    bones = [Bone("root", None, spine[0], Capsule(spine[1], width)), Bone("neck", "root", neck),
             Bone("head", "neck", head), Bone("jaw", "head", jaw)]
    bones += [Bone(f"limb_{i}", "root", (x, top, along), Capsule((x, bottom, along), width * 0.3))
              for i, (x, top, along, bottom) in enumerate(limbs)]

    model = Model(bones)
    add_block(model, "root", (0, y, z), (width, half_height, depth), color)
    add_block(model, "head", head, (head_size,) * 3, color)
    add_block(model, "jaw", jaw, (head_size / 2,) * 3, tuple(value // 2 for value in color))
    for i, (x, top, along, bottom) in enumerate(limbs):
        add_block(model, f"limb_{i}", (x, (top + bottom) / 2, along), (width * 0.28, (top - bottom) / 2, width * 0.28), color)

    def stride(amount, rest=0):
        return {f"limb_{i}": swing(0, amount * sign, rest) for i, sign in enumerate((1, -1, -1, 1))}

    folded = {f"limb_{i}": [(1.4, 0, 0)] for i in range(4)}
    sitting = {"limb_2": folded["limb_2"], "limb_3": folded["limb_3"]}
    clips = {"idle": {"head": swing(0, 0.04)}, "walk": stride(0.4), "run": stride(0.8), "jump_idle": stride(0.05, 0.5),
             "sit": sitting, "laydown": folded, "laydown_sit": sitting, "sit_idle": sitting | {"head": swing(0, 0.04)},
             "swim_idle": stride(0.2), "swim": stride(0.6), "picked_up": stride(0.1),
             "idle_happy": {"head": swing(2, 0.3), "jaw": swing(0, 0.2)}}
    for name, angles in clips.items():
        model.add_clip(name, angles)
    return model


def write_creatures():
    for rig, stems in CREATURES:
        for entry in stems.split():
            stem = entry.rstrip("*")
            model = make_creature(rig, pick_coat(stem))
            model.write(f"meshes/{stem}.anim")
            for suffix in ("_xmas", "_halloween")[:entry.count("*")]:
                model.write(f"meshes/{stem.replace('vizla', 'vizsla')}{suffix}.anim")


def make_swimmer(size, forward, tail_axis, color):
    """Returns a shark or a whale. `forward` is the sign of x that it faces; the tail beats about `tail_axis`."""
    def at(along, y=0):
        return (along * size * forward, y * size, 0)

    def sized(*half_size):
        return [value * size for value in half_size]

    model = Model([Bone("root", None, at(0)), Bone("jaw", "root", at(1, -0.15)), Bone("tail", "root", at(-0.5)),
                   Bone("fluke", "tail", at(-1.4))])
    add_block(model, "root", at(0.55, 0.05), sized(1.1, 0.28, 0.3), color)
    add_block(model, "root", at(0.1, 0.45), sized(0.2, 0.2, 0.02), color)
    add_block(model, "root", at(0.5, -0.15), sized(0.18, 0.02, 0.8), color)
    add_block(model, "jaw", at(1.28, -0.25), sized(0.3, 0.06, 0.24), (225, 225, 220))
    add_block(model, "tail", at(-0.95), sized(0.5, 0.17, 0.17), color)
    add_block(model, "fluke", at(-1.58), sized(0.17, 0.5, 0.02) if tail_axis == 1 else sized(0.17, 0.02, 0.5), color)

    def beat(amount):
        return {"tail": swing(tail_axis, amount), "fluke": swing(tail_axis, amount)}

    clips = {"swimming": beat(0.2), "swimming_aggressive": beat(0.4), "beached": beat(0.6), "deceased": beat(0),
             "attack_underwater": beat(0.4) | {"jaw": swing(2, 0.3, -0.3 * forward)},
             "turn_left": {"tail": swing(1, 0.1, 0.3)}, "turn_right": {"tail": swing(1, 0.1, -0.3)}}
    for name, angles in clips.items():
        model.add_clip(name, angles)
    return model


def make_kraken():
    """Returns a ragdoll without clips. It swims towards -x, and its eight tentacles trail towards +x."""
    color, segment_length = (120, 45, 60), 10
    bones = [Bone("body", None, (-8, 0, 0), Capsule((8, 0, 0), 6, up=(0, 1, 0))),
             Bone("head", "body", (-8, 0, 0), Capsule((-42, 0, 0), 7.6, 0.2, 0.05, up=(0, 1, 0)))]
    blocks = [("body", (0, 0, 0), (8, 5, 5)), ("head", (-25, 0, 0), (17, 6.5, 6.5))]
    for i, letter in enumerate("abcdefgh"):
        y, z = (5 * function(i * math.pi / 4) for function in (math.cos, math.sin))
        parent = "body"
        for segment in range(5):
            name, x, radius = f"leg_{letter}" + f"_{segment}" * (segment > 0), 8 + segment * segment_length, 2 - segment / 3
            bones.append(Bone(name, parent, (x, y, z), Capsule((x + segment_length, y, z), radius, 0.9, is_reversed=True)))
            blocks.append((name, (x + segment_length / 2, y, z), (segment_length / 2, radius * 0.8, radius * 0.8)))
            parent = name
    model = Model(bones)
    for bone, center, half_size in blocks:
        add_block(model, bone, center, half_size, color)
    return model


def make_bird(color):
    """Returns a bird that stands on the origin and faces +z."""
    def shrink(*meters):
        return [value / BIRD_DRAWN_SCALE for value in meters]

    wings = {"wing_right": 1, "wing_left": -1}
    model = Model([Bone("root", None, shrink(0, 0.1, 0)), Bone("head", "root", shrink(0, 0.17, 0.12))] +
                  [Bone(name, "root", shrink(0.05 * side, 0.14, 0)) for name, side in wings.items()])
    add_block(model, "root", shrink(0, 0.09, 0), shrink(0.06, 0.07, 0.16), (235, 235, 230))
    add_block(model, "head", shrink(0, 0.2, 0.15), shrink(0.035, 0.035, 0.045), (235, 235, 230))
    add_block(model, "head", shrink(0, 0.19, 0.22), shrink(0.01, 0.01, 0.035), (230, 170, 40))
    for name, side in wings.items():
        add_block(model, name, shrink(0.25 * side, 0.14, 0), shrink(0.2, 0.008, 0.07), color)

    def flap(amount):
        return {name: swing(2, amount * side) for name, side in wings.items()}

    folded = {name: [(0, 1.45 * side, 0)] for name, side in wings.items()}
    clips = {"sitting_idle": folded, "preening_idle": folded | {"head": swing(1, 1.5)}, "taking_off": flap(0.9),
             "flapping": flap(0.7), "gliding": flap(0.05), "landing": flap(0.4)}
    for name, angles in clips.items():
        model.add_clip(name, angles)
    return model


def write_fish():
    """Each fish faces +z."""
    for name, length in FISH_LENGTHS.items():
        color, mesh = pick_color(name, 0.45, 0.2), Mesh()
        for low, high in (((-0.05, -0.11, -0.35), (0.05, 0.11, 0.5)), ((-0.01, -0.15, -0.5), (0.01, 0.15, -0.35))):
            size = length / FISH_DRAWN_SCALE
            mesh.add_box([value * size for value in low], [value * size for value in high], color)
        mesh.write(f"meshes/fish/animal_fish_{name}.mesh")


def make():
    write_creatures()
    for suffix, color in (("", (95, 110, 125)), ("_megalodon", (70, 75, 85)), ("_halloween", (215, 210, 195))):
        make_swimmer(1, 1, 1, color).write(f"meshes/animal_fish_shark{suffix}.anim")
    make_swimmer(5, -1, 2, (60, 85, 120)).write("meshes/animal_blue_whale.anim")
    make_kraken().write("meshes/animal_kraken.anim")
    for name in BIRDS:
        make_bird(pick_color(name, 0.55, 0.1)).write(f"meshes/animal_bird_{name}.anim")
    write_fish()
