"""The interface's sprites. They are white, so that widgets can tint them.

To add a sprite, add a line to one of the dictionaries and run `tools/make_world.py --only interface`. The shapes are
explained in lib/icon.py. The test `widget_sheets_slow.every_sprite` draws all of them to images/ in the build folder.
"""

from world.lib.icon import scaled, write_atlas, write_image

TICK = "width 3; line 3,13 9,19 21,6"
CROSS = "width 3; line 5,5 19,19; line 5,19 19,5"
PLUS = "width 3; line 12,3 12,21; line 3,12 21,12"
FLAME = "fill 13,1 15,7 20,13 20,18 16,23 8,23 4,18 5,12 8,8 10,11; -fill 12,13 15,18 14,21 10,21 9,18"
DROP = "disc 12,15.5 7; fill 12,1 18,12 6,12"
SNOWFLAKE = "rays 12,12 0 10 6; width 1.4; ring 12,12 5.5"
PERSON = "disc 12,6 4; fill 4,23 5,15 9,12 15,12 19,15 20,23"
HOUSE = "fill 12,2 23,12 20,12 20,22 4,22 4,12 1,12; -box 10,14 14,22"
FLAG = "line 5,22 5,2; fill 5,2 21,7.5 5,13"
CRATE = "rect 3,3 21,21; line 3,3 21,21; line 3,21 21,3"
FLASK = "line 8,2 16,2; line 10,2 10,9 4,21 20,21 14,9 14,2; fill 7,15 17,15 20,21 4,21"
CHIP = ("rect 6,6 18,18; width 1.6; line 9,2 9,6; line 15,2 15,6; line 9,18 9,22; line 15,18 15,22; line 2,9 6,9; "
        "line 2,15 6,15; line 18,9 22,9; line 18,15 22,15")
BOLT = "fill 14,1 4,14 11,14 9,23 20,9 13,9"
SHIRT = "fill 8,3 12,5 16,3 23,8 20,12 18,11 18,22 6,22 6,11 4,12 1,8"
CAR = "fill 1,17 1,12 5,11 8,6 16,6 19,11 23,12 23,17; disc 6.5,17.5 3; disc 17.5,17.5 3; -fill 9,8 15,8 17,11 7.5,11"
HELICOPTER = "line 6,4 22,4; line 14,4 14,9; disc 15,13 5; line 2,8 3,12 12,13; line 9,21 21,21; line 15,17 15,21"
RADIATION = "disc 12,12 2; fill 10,9 6.5,2.5 3,6 1,12 8.5,12; fill 14,9 17.5,2.5 21,6 23,12 15.5,12; fill 10,15 14,15 17.5,21.5 12,23 6.5,21.5"
WAVES = "line 2,{0} 6,{1} 10,{0} 14,{1} 18,{0} 22,{1}".format
QUESTION = "text 12,12 26 ?"
CLOCK = "ring 12,12 10; line 12,6 12,12 16,15"
CUBE = "poly 12,2 21,7 21,17 12,22 3,17 3,7; line 3,7 12,12 21,7; line 12,12 12,22"
GEAR = "width 4; rays 12,12 6 9 8; disc 12,12 8; -disc 12,12 3.5"
SPEECH = "poly 2,3 22,3 22,16 10,16 5,21 5,16 2,16"
DASHED_CIRCLE = "width 1.4; " + "; ".join(f"arc 12,12 11 {start} {start + 22}" for start in range(0, 360, 45))
TARGET = "ring 12,12 7; rays 12,12 5 11 4; disc 12,12 1.5"


def badge(main, extra):
    """Returns the main icon with a small second one in its bottom right corner."""
    return f"{scaled(main, 10, 10, 0.82)}; -disc 18,18 7; {scaled(extra, 18, 18, 0.48)}"


MENU_ICONS = {
    "resume": "fill 5,2 22,12 5,22",
    "save": "line 3,15 3,21 21,21 21,15; arrow 12,3 12,15",
    "load": "poly 2,20 22,20 22,7 12,7 10,4 2,4",
    "new": PLUS,
    "trash": "line 3,6 21,6; line 9,6 9,2 15,2 15,6; line 5,6 7,22 17,22 19,6; line 12,10 12,18",
    "mechanics": GEAR,
    "camera": "rect 2,7 22,20; ring 12,13.5 3.2; line 9,4 15,4",
    "wake": "disc 12,12 5; rays 12,12 8 10.5 8",
    "snooze": "disc 12,12 10; -disc 17,8 8.5",
    "mission": FLAG,
    "missions": "rect 4,2 20,22; line 8,8 16,8; line 8,12 16,12; line 8,16 13,16",
    "mainmenu": "arc 12,13 9 125 415; line 12,2 12,11",
    "action_tick": TICK,
    "action_cross": CROSS,
    "activate": "disc 12,12 7",
    "loading": "width 3; arc 12,12 9.5 0 270",
    "warning": "width 3.6; line 12,3 12,14; line 12,21",
    "video_logic": "rect 2,4 22,20; fill 9,8 16,12 9,16",
    "bugs": "disc 12,14 6; disc 12,6 3; line 3,8 21,20; line 21,8 3,20; line 2,14 22,14",
    "discord": SPEECH + "; disc 7.5,9.5 1.4; disc 12,9.5 1.4; disc 16.5,9.5 1.4",
    "steam": "width 3; line 4,20 15,9; width 5; line 13,4 20,11",
    "messages": SPEECH + "; width 1.6; line 7,7.5 17,7.5; line 7,11.5 14,11.5",
    "calendar": "rect 3,5 21,21; box 3,5 21,10; line 8,2 8,5; line 16,2 16,5; box 7,13 11,17",
    "group_none": "box 3,3 11,11; box 13,3 21,11; box 3,13 11,21; box 13,13 21,21",
    "group_atoz": "text 12,12 12 A-Z",
    "undo": "arrow 14,8 3,8; arc 14,14 6 -90 90; line 14,20 8,20",
    "redo": "arrow 10,8 21,8; arc 10,14 6 90 270; line 10,20 16,20",
    "orbit": "disc 12,12 3; arc 12,12 9 60 360; fill 17,13 24,13 20.5,7",
    "arrow_left": "width 3.4; line 16,3 7,12 16,21",
    "arrow_right": "width 3.4; line 8,3 17,12 8,21",
    "lua": "line 8,6 2,12 8,18; line 16,6 22,12 16,18; line 13.5,4 10.5,20",
    "network": "disc 12,5 3; disc 4,19 3; disc 20,19 3; width 1.6; poly 12,5 4,19 20,19",
    "star": "fill 12,1 15,9 23,9 16.5,14.5 19,22.5 12,17.5 5,22.5 7.5,14.5 1,9 9,9",
    "research": FLASK,
    "research_helicopters": HELICOPTER,
    "money": "text 12,11.5 23 $",
    "blueprint": "rect 2,4 22,20; width 1.2; rect 6,8 13,16; line 13,12 18,12 18,16",
    "controller": "width 11; line 6,12 18,12; width 1.6; -line 4,12 10,12; -line 7,9 7,15; -disc 16,13.5 1.4; -disc 19,10.5 1.4",
    "speaker": "fill 2,9 7,9 13,3 13,21 7,15 2,15; arc 13,12 4.5 -45 45; arc 13,12 9 -45 45",
    "map": "poly 2,5 9,3 15,5 22,3 22,19 15,21 9,19 2,21; line 9,3 9,19; line 15,5 15,21",
    "padlock": "box 4,11 20,22; line 7,11 7,7; line 17,11 17,7; arc 12,7 5 0 180; -disc 12,16 2",
    "timer": CLOCK,
    "distance": "arrow 12,12 2,12; arrow 12,12 22,12",
    "difficulty": "box 2,15 7,22; box 9.5,9 14.5,22; box 17,2 22,22",
    "cold": SNOWFLAKE,
    "fire": FLAME,
    "wet": DROP,
    "fog": "line 5,5 21,5; line 2,10 17,10; line 7,15 22,15; line 3,20 16,20",
    "oxygen": "text 9,11 18 O; text 20,17 10 2",
    "high_pressure": "arc 12,14 10 -30 210; line 12,14 18,8; disc 12,14 2.5",
    "heater": "line 3,21 21,21; line 7,16 5,12 8,7 6,3; line 13,16 11,12 14,7 12,3; line 19,16 17,12 20,7 18,3",
    "radiation": RADIATION,
    "dlc_weapons": TARGET,
    "tsunami": "fill 1,22 4,10 9,4 15,2 21,6 16,7 13,11 15,17 23,22",
    "whirlpool": "arc 12,12 10 90 270; arc 12,14 8 -90 90; arc 12,11.5 5.5 90 270; arc 12,14 3 -90 90",
    "tornado": "line 2,3 22,3; line 4,8 18,8; line 8,13 17,13; line 11,17.5 16,17.5; line 11,22 12,22",
    "meteor": "disc 8,16 6; line 13,11 22,2; line 9,7 14,2; line 17,15 22,10",
    "volcanic_eruption": "fill 1,23 9,11 15,11 23,23; line 12,7 12,2; line 8,7 5,3; line 16,7 19,3",
    "shark": "fill 4,16 9,7 18,2 16,10 19,16; " + WAVES(21, 19),
    "kraken": "disc 12,8 6.5; line 8,13 6,19 2,20; line 11,13 9.5,22; line 13,13 14.5,22; line 16,13 18,19 22,20; -disc 9.5,9 1.3; -disc 14.5,9 1.3",
}

ITEM_ICONS = {
    "outfit": SHIRT,
    "outfit_fire": badge(SHIRT, FLAME),
    "outfit_deepdiver": "ring 12,10 8; ring 12,10 3.5; box 4,19 20,23",
    "outfit_diver": "poly 2,8 17,8 17,15 12,15 9.5,12.5 7,15 2,15; line 21,2 21,18 18,21 11,21",
    "outfit_parachute": "disc 12,12 11; -box 0,11 24,24; width 1.4; line 2,11 12,22 22,11; line 12,11 12,22",
    "outfit_arctic": badge(SHIRT, SNOWFLAKE),
    "outfit_hazmat": badge(SHIRT, RADIATION),
    "outfit_bomb_disposal": badge(SHIRT, "disc 11,14 8; line 15,8 21,2"),
    "outfit_chest_rig": "line 7,2 7,12; line 17,2 17,12; box 3,12 8,21; box 9.5,12 14.5,21; box 16,12 21,21",
    "outfit_black_hawk": "fill 6,2 9,2 12,9 15,2 18,2 21,10 21,22 3,22 3,10; -box 11.3,8 12.7,22",
    "outfit_plate_vest": "fill 6,2 9,2 12,6 15,2 18,2 21,10 21,22 3,22 3,10; width 1.2; -rect 8,10 16,19",
    "outfit_armour_vest": "fill 6,2 18,2 21,10 21,22 3,22 3,10; -disc 12,2 3; -box 3,12 21,13.3; -box 3,17 21,18.3",
    "item_large": "rect 2,7 22,20; line 8,7 8,3 16,3 16,7",
    "item_small": "rect 7,7 17,17",
    "item_binocular": "ring 6.5,16 4.3; ring 17.5,16 4.3; line 3,13 7,4 10,4 10.5,14; line 21,13 17,4 14,4 13.5,14",
    "item_binocular_nv": "ring 6.5,17 4.3; ring 17.5,17 4.3; disc 12,6 5; -disc 15,4 4.5",
    "item_cable": "line 9,2 9,7; line 15,2 15,7; fill 5,7 19,7 17,15 7,15; line 12,15 12,22",
    "item_compass": "ring 12,12 10; fill 17,7 14,14 7,17 10,10",
    "item_defib": "disc 7,8 5.7; disc 17,8 5.7; fill 2.3,11 21.7,11 12,22; " + scaled("-" + BOLT, 12, 11.5, 0.5),
    "item_extinguisher": "width 8; line 13,11 13,19; width 2; line 13,7 13,3 19,2; line 13,4 7,5 4,13",
    "item_firstaid": "box 2,4 22,21; -box 10,7 14,18; -box 6.5,10.5 17.5,14.5",
    "item_flare": "width 4; line 4,20 13,11; width 1.5; rays 17,7 2 5.5 8",
    "item_flaregun": "box 3,5 21,11; fill 4,11 10,11 8,21 2,21; width 1.4; line 10,14.5 13,14.5 13,11",
    "item_flaregun_ammo": "box 8,3 16,17; box 6.5,18.5 17.5,22",
    "item_torch": "box 1,10 11,14; fill 11,10 15,7 15,17 11,14; width 1.5; line 18,12 23,12; line 18,8 22,5; line 18,16 22,19",
    "item_hose": "ring 10,11 7; ring 10,11 3; line 10,18 18,20; width 4; line 18,20 21,20",
    "item_air": "width 9; line 12,11 12,18.5; width 2; line 12,7 12,2; line 9,2 15,2",
    "item_radio": "rect 7,8 17,22; line 9,8 9,1.5; box 9.5,11 14.5,15",
    "item_trans_finder": "arc 12,14 10 30 150; arc 12,14 5.5 30 150; disc 12,14 2; line 12,14 12,22",
    "item_remote": "rect 3,10 21,21; line 12,10 12,2; disc 8,15.5 2; disc 16,15.5 2",
    "item_rope": "ring 12,8 5.5; line 9,13 15,17 15,22; line 15,13 9,17 9,22",
    "item_strobe_light": "box 8,13 16,22; disc 12,12 4; line 12,5 12,2; line 6,8 3,6; line 18,8 21,6",
    "item_strobe_ir": "box 8,16 16,23; disc 12,16 4; text 12,5.5 11 IR",
    "item_strobe_trans": "box 8,15 16,23; line 12,15 12,10; arc 12,10 4.5 30 150; arc 12,10 8.5 30 150",
    "item_welder_electric": badge("width 4; line 3,21 11,13; width 2; line 11,13 17,5 22,5", BOLT),
    "item_welder_gas": badge("width 4; line 3,21 11,13; width 2; line 11,13 17,5 22,5", FLAME),
    "item_coal": "fill 2,16 5,8 12,4 19,7 22,15 17,21 7,21",
    "item_geiger_counter": "rect 4,2 20,22; " + scaled(RADIATION, 12, 11, 0.52),
    "item_c4": "rect 2,6 22,19; text 12,12.5 10 C4",
    "item_c4_detonator": "box 5,12 19,22; line 12,12 12,3; line 6,3 18,3",
    "item_speargun": "arrow 2,9 22,9; fill 3,10 15,10 15,13 8,13 6,20 2,20",
    "item_speargun_ammo": "arrow 3,21 21,3",
    "item_pistol": "box 3,6 22,10.5; fill 4,10 10,10 8.5,20 3,20; width 1.3; line 9,14 13,14 13,10",
    "item_pistol_ammo": "fill 9,5 16,5 14,21 7,21; box 10,2 15,4",
    "item_smg": "box 2,6 19,11; line 19,8 23,8; box 12,11 15,22; fill 4,11 8,11 7,18 3,18",
    "item_smg_ammo": "box 9,4 15,23; box 10,1 14,3",
    "item_rifle": "fill 0,9 17,9 17,13 6,13 0,16; line 17,10 23,10; fill 12,13 15,13 17,19 14,20; box 8,6 14,8",
    "item_rifle_ammo": "fill 6,4 13,4 14,12 19,19 13,23 7,14; box 7,1 12,3",
    "item_grenade": "disc 11,15 7.5; box 8,4 14,8; width 1.5; line 14,4 19,7 21,14",
    "item_glowstick": "width 4; line 6,18 18,6; width 1.3; line 4,10 2,8; line 10,4 8,2; line 20,14 22,16; line 14,20 16,22",
    "item_whistle": "disc 8,14 6.5; box 8,7.5 22,12; -disc 8,14 2",
    **{f"item_ammo_{size}": f"fill 2,22 2,9 5,2 8,9 8,22; text 16.5,16 9.5 {size.upper()}"
       for size in ("xs", "s", "v", "m", "l", "xl")},
}

EDITOR_ICONS = {
    "component": CUBE,
    "tags": "poly 2,2 12,2 22,12 12,22 2,12; disc 7.5,7.5 1.8",
    "mass": "fill 6,9 18,9 22,22 2,22; ring 12,5.5 3",
    "force": "box 16,5 23,19; arrow 2,12 13,12",
    "power": BOLT,
    "range": "arrow 12,12 4,12; arrow 12,12 20,12; line 1.5,5 1.5,19; line 22.5,5 22.5,19",
    "motor": "ring 12,12 10; text 12,12 13 M",
    "motorspeed": "arc 12,14 10 -30 210; line 12,14 17,8; disc 12,14 2.5",
    "move_axis": "width 1.8; arrow 12,12 12,1.5; arrow 12,12 12,22.5; arrow 12,12 1.5,12; arrow 12,12 22.5,12",
    "rotate": "arc 12,12 9 60 360; fill 17,13 24,13 20.5,7",
    "paint_mode": "box 3,2 19,8; line 19,5 22,5 22,11 12,13 12,16; width 4; line 12,17 12,21",
    "paint_fill": "poly 10,3 18,11 10,19 2,11; fill 2,11 18,11 10,19; " + scaled(DROP, 20, 18, 0.4),
    "paint_add": badge(DROP, PLUS),
    "paint_replace": badge(DROP, "arrow 2,7 21,7; arrow 22,17 3,17"),
    "symmetry_off": "poly 9,6 9,18 2,18; poly 15,6 15,18 22,18; line 3,3 21,22",
    "section_plane_off": "rect 4,4 20,20; line 2,2 22,22",
    **{f"symmetry_{plane}": f"fill 10,1 10,12 2,12; fill 14,1 14,12 22,12; text 12,19 11 {plane.upper()}"
       for plane in ("yz", "xz", "xy")},
    **{f"section_plane_{plane}": f"width 1.6; rect 5,2 19,12; box 5,7 19,12; text 12,19 11 {plane.upper()}"
       for plane in ("yz", "xz", "xy")},
    "arithmetic": "line 2,7 10,7; line 6,3 6,11; line 14,7 22,7; line 3,15 9,21; line 3,21 9,15; line 14,16 22,16; line 14,20 22,20",
    "logical": "line 12,5 6,5 6,19 12,19; arc 12,12 7 -90 90; line 1,9 6,9; line 1,15 6,15; line 19,12 23,12",
    "control": "line 2,7 22,7; line 2,17 22,17; disc 8,7 3.5; disc 16,17 3.5",
    "composite": "line 2,4 8,4 14,12 22,12; line 2,12 14,12; line 2,20 8,20 14,12",
    "property": "line 9,5 22,5; line 9,12 22,12; line 9,19 22,19; disc 4,5 2; disc 4,12 2; disc 4,19 2",
    "other": "disc 4,12 2.5; disc 12,12 2.5; disc 20,12 2.5",
    "select": "fill 5,1 20,14 12.5,14.5 16,21.5 12.5,23 9.3,16 5,19.5",
    "erase": "poly 9,5 21,13 14,21 3,13; line 7.5,8.5 18,16.5; line 3,22 21,22",
    "microcontroller": CHIP,
    "merge": "rect 2,2 15,15; rect 9,9 22,22; box 9,9 15,15",
    "selection_grid": "width 1.8; rect 4,4 20,20; box 2,2 6,6; box 18,2 22,6; box 2,18 6,22; box 18,18 22,22",
    "export": "line 3,15 3,21 21,21 21,15; arrow 12,15 12,2",
    "clear": "line 3,20 21,20; box 9,12 15,18; width 1.4; rect 9,2 15,8; line 4,11 7,14; line 20,11 17,14",
    "copy": "width 1.8; rect 3,3 15,16; rect 9,8 21,21",
    "cut": "ring 6,18 3.5; ring 18,18 3.5; line 8,15 17,2; line 16,15 7,2",
    "paste": "rect 4,4 20,22; box 8,1 16,6; width 1.6; line 8,11 16,11; line 8,15 16,15",
    "resize": "arrow 12,12 21,3; arrow 12,12 3,21; width 1.4; rect 2,2 22,22",
    "unlink": "width 1.8; ring 6,18 4; ring 18,6 4; line 9,15 10.5,13.5; line 13.5,10.5 15,9; line 5,5 19,19",
    "visible": "width 1.8; fill 1,12 7,6 12,4.5 17,6 23,12 17,18 12,19.5 7,18; -disc 12,12 5; disc 12,12 2.8",
}

JET = "fill 12,1 14.5,9 23,19 14.5,17.5 13.5,22 10.5,22 9.5,17.5 1,19 9.5,9"
PLANE = "width 3; line 12,2.5 12,20; fill 12,7 23,14 23,16 12,13 1,16 1,14; fill 12,18 17,23 7,23"
SHIP = "fill 1,14 23,14 19,21 3,21; box 5,8 15,13; box 8,3 11,8"
LIFEBUOY = "width 5; ring 12,12 8; width 1.2; -line 3,3 21,21; -line 3,21 21,3"
ECHO = "disc 5,19 3; arc 5,19 8 0 90; arc 5,19 14 0 90"
DISPLAY = "rect 2,4 22,17; line 12,17 12,21; line 7,21 17,21"
TRACK = ("arc 6,14 5 90 270; arc 18,14 5 -90 90; line 6,9 18,9; line 6,19 18,19; disc 6,14 1.8; disc 12,14 1.8; "
         "disc 18,14 1.8")

# Of technologies, which share the plain flask if they have no icon.
RESEARCH_ICONS = {
    "research_planes": PLANE,
    "research_heavy_aircraft": PLANE + "; box 5,8 8,15; box 16,8 19,15",
    "research_jets": JET,
    "research_jet_afterburner": "fill 7,1 17,1 20,9 4,9; " + scaled(FLAME, 12, 17, 0.55),
    "research_vtol_jet": badge(JET, "arrow 12,1 12,23"),
    "research_large_jets": "ring 12,12 10; rays 12,12 3 9 8; disc 12,12 3",
    "research_jet_ducting": "width 6; line 3,6 14,6 18,10 18,21; width 1.4; -line 9,1 9,11; -line 13,15 23,15",
    "research_solid_rockets": "fill 12,1 16,8 16,18 8,18 8,8; fill 7,12 7,18 3,21; fill 17,12 17,18 21,21; line 12,20 12,23",
    "research_doors": "rect 6,2 18,22; disc 14.5,12 1.4",
    "research_docking_doors": "rect 2,3 11,21; rect 13,3 22,21; disc 8,12 1.3; disc 16,12 1.3",
    "research_custom_doors": "rect 3,2 21,22; line 3,9 21,9; line 3,15 21,15",
    "research_large_boats": SHIP,
    "research_shipping": "fill 1,15 23,15 20,22 4,22; box 3,9 8,14; box 9,9 14,14; box 9,3 14,8; box 16,5 20,14",
    "research_navigation": "ring 12,12 10; fill 17,7 14,14 7,17 10,10",
    "research_rescue_equipment": LIFEBUOY,
    "research_advanced_rescue_equipment": badge(LIFEBUOY, PLUS),
    "research_arctic_rescue": badge(LIFEBUOY, SNOWFLAKE),
    "research_diving_equipment": ITEM_ICONS["outfit_diver"],
    "research_deep_sea_diving": ITEM_ICONS["outfit_deepdiver"],
    "research_firefighting_equipment": ITEM_ICONS["item_extinguisher"],
    "research_sensors": ECHO,
    "research_advanced_sensors": badge(ECHO, PLUS),
    "research_weather_sensors": "disc 7,11 5; disc 13,8 6; disc 18,12 4; box 7,11 18,16; line 8,19 7,22; line 13,19 12,22; line 18,19 17,22",
    "research_buttons": "rect 3,3 21,21; disc 12,12 5.5",
    "research_keypads": "; ".join(f"box {x},{y} {x + 5},{y + 5}" for y in (2, 9.5, 17) for x in (2, 9.5, 17)),
    "research_displays": DISPLAY,
    "research_advanced_displays": DISPLAY + "; width 1.6; line 5,13 9,8 13,12 19,7",
    "research_basic_mechanics": GEAR,
    "research_compact_mechanics": f"{scaled(GEAR, 8.5, 8.5, 0.68)}; {scaled(GEAR, 18, 18, 0.48)}",
    "research_land_vehicles": CAR,
    "research_heavy_land_vehicles": "box 1,6 14,17; fill 15,9 20,9 23,13 23,17 15,17; disc 6,18.5 3; disc 18.5,18.5 3",
    "research_arctic_land_vehicles": badge(CAR, SNOWFLAKE),
    "research_trains": "rect 5,2 19,17; line 5,9 19,9; disc 9,13 1.3; disc 15,13 1.3; line 8,18 5,22; line 16,18 19,22",
    **{f"research_tank_tracks{suffix}": f"{TRACK}; text 12,4 8 {size}"
       for suffix, size in (("", "S"), ("_medium", "M"), ("_large", "L"))},
    "research_decorations": "rect 2,4 22,20; disc 7.5,9 2; fill 4,18 10,11 13,14.5 16,10 20,18",
    "research_railings": "line 2,5 22,5; line 2,13 22,13; line 5,5 5,21; line 12,5 12,21; line 19,5 19,21",
    "research_basic_logic": EDITOR_ICONS["logical"],
    "research_functions": "text 12,11 12 f(x)",
    "research_behaviour": "line 3,3 3,21 21,21; width 1.8; line 3,18 8,6 12,12 16,9 21,10",
    "research_advanced_logic": CHIP,
    "research_electrics": BOLT,
    "research_high_capacity_electrics": "rect 2,7 20,18; box 20,10 23,15; box 5,10 8,15; box 9.5,10 12.5,15; box 14,10 17,15",
    "research_fluid_management": DROP,
    "research_advanced_fluid_management": badge(DROP, GEAR),
    "research_water_jets": "fill 2,4 11,6 11,12 2,14; line 13,9 22,9; line 13,5 20,2; line 13,13 20,16; " + WAVES(22, 20),
}

GRAPH = "width 1.6; line 3,2 3,21 22,21; width 2.4; "  # the axes of a diagram
SWITCH = "disc 4,12 2; disc 20,5 2; disc 20,19 2; line 4,12 19,5.5"
LOGIC_ICONS = {
    "mp_not": "poly 5,5 16,12 5,19; width 1.5; ring 19,12 2.2",
    "mp_and": "text 12,12 9 AND",
    "mp_or": "text 12,12 11 OR",
    "mp_xor": "text 12,12 9 XOR",
    "mp_nand": "text 12,12 7 NAND",
    "mp_nor": "text 12,12 9 NOR",
    "mp_add": PLUS,
    "mp_subtract": "width 3; line 3,12 21,12",
    "mp_multiply": CROSS,
    "mp_divide": "width 3; line 3,12 21,12; disc 12,5 2.2; disc 12,19 2.2",
    "mp_modulo": "text 12,12 20 %",
    "mp_abs": "text 12,12 14 |x|",
    "mp_delta": "width 3; poly 12,4 21,20 3,20",
    "mp_function": "text 12,11 12 f(x)",
    "mp_clamp": GRAPH + "line 4,18 8,18 16,6 21,6",
    "mp_threshold": GRAPH + "line 4,18 9,18 9,6 16,6 16,18 21,18",
    "mp_equal": "width 3; line 3,8 21,8; line 3,16 21,16",
    "mp_greater_than": "width 3; line 5,4 20,12 5,20",
    "mp_less_than": "width 3; line 19,4 4,12 19,20",
    "mp_memory": "rect 3,5 21,19; text 12,12 9 123",
    "mp_constant_number": "text 12,12 12 123",
    "mp_constant_bool": "rect 2,6 22,18; box 13,9 19,15",
    "mp_numerical_junction": SWITCH,
    "mp_numerical_switchbox": "disc 20,12 2; disc 4,5 2; disc 4,19 2; line 20,12 5,5.5",
    "mp_audio_switchbox": badge("disc 20,12 2; disc 4,5 2; disc 4,19 2; line 20,12 5,5.5", "fill 3,9 8,9 15,3 15,21 8,15 3,15"),
    "mp_video_switchbox": badge("disc 20,12 2; disc 4,5 2; disc 4,19 2; line 20,12 5,5.5", "rect 2,4 22,20; fill 9,8 16,12 9,16"),
    "mp_pid_controller": "text 12,12 11 PID",
    "mp_sr_latch": "rect 3,3 21,21; text 12,12 10 SR",
    "mp_jk_flipflop": "rect 3,3 21,21; text 12,12 10 JK",
    "mp_capacitor": "width 3; line 9,4 9,20; line 15,4 15,20; width 2; line 1,12 9,12; line 15,12 23,12",
    "mp_blinker": GRAPH + "line 4,18 7,18 7,7 11,7 11,18 15,18 15,7 19,7 19,18",
    "mp_push_to_toggle": "rect 2,7 22,17; disc 16.5,12 3; arrow 12,1 12,6",
    "mp_pulse": GRAPH + "line 4,18 11,18 11,6 13,6 13,18 21,18",
    "mp_timer_on": badge(CLOCK, "fill 5,2 22,12 5,22"),
    "mp_timer_off": badge(CLOCK, "box 4,4 20,20"),
    "mp_up_down": "arrow 7,21 7,3; arrow 17,3 17,21",
    "mp_binary": "text 12,12 11 101",
    "mp_composite_read": "width 1.6; line 2,6 9,6; line 2,12 9,12; line 2,18 9,18; width 2.4; arrow 9,12 22,12",
    "mp_composite_write": "width 1.6; line 15,6 22,6; line 15,12 22,12; line 15,18 22,18; width 2.4; arrow 2,12 14,12",
    "mp_property_number": "rect 2,6 22,18; text 12,12 9 12",
    "mp_property_number_selector": "rect 2,6 22,18; fill 13,10 20,10 16.5,15; line 5,12 10,12",
    "mp_property_number_slider": "line 2,12 22,12; disc 15,12 4",
    "mp_property_toggle": "rect 2,6 22,18; box 5,9 11,15",
    "mp_tooltip_number": SPEECH + "; text 12,9.5 8 12",
    "mp_tooltip_bool": SPEECH + "; " + scaled(TICK, 12, 9.5, 0.45),
    "mp_lua_script": "line 8,6 2,12 8,18; line 16,6 22,12 16,18; line 13.5,4 10.5,20",
}

MAP_ICONS = {
    "waypoint": "disc 12,9 7.5; fill 5.5,13 18.5,13 12,23; -disc 12,9 3",
    "targetcircle": "width 1.8; ring 12,12 9.4; rays 12,12 9.4 11.4 4",  # an icon of 0.6 times its size lies inside
    "survivoricon": PERSON,
    "fireicon": FLAME,
    "iceicon": SNOWFLAKE,
    "mysteryicon": QUESTION,
    "crateicon": CRATE,
    "survivor": PERSON,
    "delivery_object": CRATE,
    "firemarker": FLAME,
    "icemarker": SNOWFLAKE,
    "playercircle": "fill 12,1 21,22 12,17 3,22",
    "circle": "disc 12,12 11",
    "dashedcircle": DASHED_CIRCLE,
    "missionmarker": FLAG,
    "questionmark": QUESTION,
    "vehicle": "ring 12,12 9.5; rays 12,12 0 9 3; disc 12,12 3",
    "hangar": "disc 12,17 11; -box 0,20 24,30; -box 7,12 17,21",
    "home": HOUSE,
    "home_purchase": badge(HOUSE, "text 12,12 26 $"),
    "network": MENU_ICONS["network"],
    "cargo_dropoff": "box 5,14 19,23; arrow 12,2 12,11",
    "cargo_pickup": "box 5,14 19,23; arrow 12,11 12,2",
    "flag1": FLAG,
    "flag2": "line 5,22 5,2; box 5,2 21,13",
    "house": HOUSE,
    "car": CAR,
    "plane2": PLANE,
    "tank": "width 6; line 5,17 19,17; box 6,8 15,13; width 1.8; line 15,10 23,9",
    "helicopter": HELICOPTER,
    "ship2": SHIP,
    "small_boat": "fill 2,13 23,11 18,18 4,18; line 10,12 12,7 16,11",
    "attack": "line 3,3 20,20; line 21,3 4,20; line 14,19 19,14; line 5,14 10,19",
    "defence": "fill 12,1 21,5 20,15 12,23 4,15 3,5",
    "iconcross": CROSS,
    "iconwreckage": "fill 6,15 15,3 20,8 19,15; line 9,11 5,6; " + WAVES(20, 18),
    "iconterminal": "line 6,22 6,3 21,3; line 2,22 10,22; line 17,3 17,10; box 12,11 22,17",
    "iconmilitary": "width 3; line 4,11 12,4 20,11; line 4,20 12,13 20,20",
    "iconheritage": "fill 12,2 23,8 1,8; line 5,10 5,19; line 12,10 12,19; line 19,10 19,19; line 2,21 22,21",
    "iconrig": "line 8,13 12,2 16,13; box 2,13 22,16; line 6,16 6,22; line 18,16 18,22",
    "iconindustrial": "fill 2,22 2,10 8,14 8,10 15,14 16,2 21,2 22,22",
    "iconhospital": "box 9,2 15,22; box 2,9 22,15",
    "iconscience": FLASK,
    "iconairport": "fill 5,4 19,4 16,11 8,11; box 10,11 14,22; line 5,22 19,22; line 12,4 12,1.5",
    "iconcoastguard": LIFEBUOY,
    "iconlighthouse": "fill 10,9 14,9 16,23 8,23; box 9.5,3 14.5,7.5; width 1.5; line 2,3 6,5; line 22,3 18,5",
    "iconfuel": "box 3,2 15,22; -box 6,5 12,10; line 15,12 18,12 18,19 21.5,19 21.5,8 19,5",
}

BOX_ICONS = {
    "box_filled": "box 2,2 22,22",
    "box_outline": "rect 3,3 21,21",
}

ATLASES = {
    "graphics/ui/gameicons/atlas_gameicons": MENU_ICONS,
    "graphics/ui/gameicons2/atlas_gameicons2": ITEM_ICONS,
    "graphics/ui/gameicons3/atlas_gameicons3": EDITOR_ICONS | RESEARCH_ICONS,
    "graphics/ui/microprocessors/component_icons/atlas_logic": LOGIC_ICONS,
    "graphics/ui/map/atlas_mapicons": MAP_ICONS,
    "graphics/ui/boxes/atlas_box_icon": BOX_ICONS,
}

# Whole textures, by their path below graphics/. Discs have a radius of 8.4, a margin that the widgets count on.
IMAGES = {
    "main_ui/main_ui_circle_d": "disc 12,12 8.4",
    "main_ui/main_ui_circle_outline_d": "disc 12,12 9; -disc 12,12 7.8",
    "main_ui/main_ui_rectangle_outline_d": "box 0,0 24,24; -box 1.5,1.5 22.5,22.5",
    "main_ui/main_ui_tooltip_up_d": "fill 0,24 24,24 12,0",
    "main_ui/main_ui_tooltip_down_d": "fill 0,0 24,0 12,24",
    "main_ui/main_ui_tooltip_left_d": "fill 24,0 24,24 0,12",
    "main_ui/main_ui_tooltip_right_d": "fill 0,0 0,24 24,12",
    "main_ui/main_ui_fail_d": CROSS,
    "main_ui/main_ui_success_d": TICK,
    "main_ui/main_ui_progress_d": EDITOR_ICONS["other"],
    "main_ui/main_ui_sundial_d": "width 2; ring 12,12 9.2",
    "main_ui/main_ui_map_ring_d": "width 0.6; ring 12,12 11; rays 12,12 10 11 12",
    "main_ui/main_ui_map_compass_d": "fill 12,7 15,15 12,23 9,15; -fill 12,21 13.8,15.5 10.2,15.5; text 12,3.5 7 N",
    "main_ui/main_ui_semicircle_d": "disc 12,12 8.4; -box 0,12 24,24",
    "ui/checkbox_empty_d": "width 1.3; rect 6,6 18,18",
    "ui/checkbox_tick_d": "line 8.5,12 11,15 16,8.5",
    "ui/checkbox_cross_d": "line 9,9 15,15; line 9,15 15,9",
    "ui/microprocessors/microprocessor_d": CHIP,
    "ui/microprocessors/logic_input_d": "width 3; ring 12,12 8",
    "ui/microprocessors/logic_output_d": "disc 12,12 9.5",
    "ui/highlight_arrow_d": "width 3; line 5,11 12,4 19,11",
    "ui/slider/slider_bar_d": "width 1.1; line 1.4,12.4 22.6,12.4",
    "effects/facemask_d": "box 0,0 24,24; -fill 5,3.2 19,3.2 21,5.5 21,18 19,20.8 5,20.8 3,18 3,5.5",
    "ui/map/map_solid_line_d": "box 0,0 24,24",
    "ui/map/map_dashed_line_d": "box 0,0 12,24",
    "placeholder_file": "width 0.5; rect 6,7 18,17; disc 9.5,10.2 1.1; fill 7,16 10.5,12.5 12,14 14.5,11 17,16",
}


def make():
    for path, description in IMAGES.items():
        write_image(f"graphics/{path}.txtr", description, 128 if "circle" in path or "placeholder" in path else 64)
    write_image("graphics/ui/logo_d.txtr", "text 12,10.5 3.8 Tidewright; width 0.6; " + WAVES(15, 14), 256)
    write_image("../system/icons.txtr", "; ".join(
        scaled(icon, x, y, 0.25) for icon, x, y in ((TICK, 12, 7), (CROSS, 7, 11), (PLUS, 3.5, 15.5))))
    for path, icons in ATLASES.items():
        write_atlas(path, icons)
