"""The islands: the start island with its boat yard, four others, an oil rig and a volcano."""

import math

from world.lib.animals import (BADGER, BEAGLE, CHICKEN, COW, DOE, FOX, GOAT, HARE, PIG, SHEEP, STAG, WILDCAT, Wildlife,
                               choose_spots)
from world.lib.economy import BOAT_YARD_COST, OIL_RIG_COST
from world.lib.mesh import DARK, METAL, Mesh
from world.lib.output import write
from world.lib.texture import Noise, write_texture
from world.lib.tile import ROCK, Model, Random, Tile, rolling_noise, smoothstep, write_collision
from world.lib.vehicle import UPRIGHT, Y_TO_LEFT, Y_TO_RIGHT, Vehicle
from world.lib.xml import DECLARATION
from world.scenery import add_ellipsoid

WOOD, CONCRETE, WHITE, RED, YELLOW = (133, 94, 66), (170, 170, 165), (230, 230, 225), (170, 40, 35), (220, 180, 40)
RUST, KELP = (122, 62, 40), (96, 124, 48)
PAVEMENT = (120, 122, 120)
PALE_LIGHT, RED_LIGHT = (1, 0.95, 0.8), (1, 0.1, 0.05)

FAST_TRAVEL, POSITION, LOOT, NPC, MAP_LABEL, FUEL = 5, 8, 9, 11, 13, 14  # marker types
WORKBENCH, PURCHASE, WARDROBE = 2, 3, 4  # interactable types
CHAIR, LOOT_CRATE = 9, 24  # types of props
SINKING_CHEST = 1  # a loot type
COAL, IRON, ALUMINIUM, GOLD_ORE, GOLD_DIRT, URANIUM = range(6)  # ore types
STONE = (110, 106, 100)
SMALL_BOAT, SMALL_HANGAR, TRAIN = 1, 3, 7  # sizes of edit areas: 7.5 x 7.5 x 15, 16.5 x 6 x 18.5 and 5 x 6 x 25 m
PLAYER, UNINHABITED, CIVILIAN, OIL_RIG = 1, 2, 3, 7  # tile types
DIESEL, JET_FUEL, CRUDE_OIL = 1, 2, 5
SHALLOWS = -8  # the height of the ground just off the shore, where ships moor
SEA_FLOOR = -30  # of the sea around an island's center, which falls off to all sides
SLOPE_END = -55  # where an island's ground ends, below the sea floor
SLOPE_WIDTH = 110  # from the shallows to the end
YARD = 2  # the height of level ground near the shore
LOOKOUT_HEIGHT = 12.8  # of its platform, a multiple of a ladder's section


def get_shore_slope(offshore):
    """Returns what the ground has lost in height at a distance from the shallows."""
    return (SLOPE_END - SHALLOWS) * smoothstep(0, SLOPE_WIDTH, offshore)


def get_distance_outside(x, z, rectangles):
    """Returns the distance from the nearest of the rectangles (x, z, x, z), or 0 within one."""
    return min(math.hypot(max(x0 - x, 0, x - x1), max(z0 - z, 0, z - z1)) for x0, z0, x1, z1 in rectangles)


def island_height(seed, radius, peak, center=(0, 0), summit=None, yard=(), yard_height=YARD, quay=-math.inf):
    """Returns height(x, z) of a hilly island.

    The ground is level within `yard`, a list of rectangles (x, z, x, z). South of z = `quay` it drops, so that ships can
    come close.
    """
    coast, hills = rolling_noise(seed, radius * 1.5), rolling_noise(seed + 1, radius / 2)

    def height(x, z):
        distance = math.dist((x, z), center) / radius * (1 + 0.15 * coast(x, z))
        inland = 1 - smoothstep(0, 0.9, math.dist((x, z), summit) / radius if summit else distance)
        ground = SHALLOWS + (3 - SHALLOWS) * (1 - smoothstep(0.8, 1.3, distance)) + peak * inland * (1 + 0.35 * hills(x, z))
        if yard:
            ground += (yard_height - ground) * (1 - smoothstep(0, 40, get_distance_outside(x, z, yard)))
        ground += get_shore_slope((distance - 1.25) * radius)
        sea = SHALLOWS + get_shore_slope(quay - 60 - z)
        return ground if z >= quay else min(ground, sea + (ground - sea) * smoothstep(quay - 20, quay, z))

    return height


def get_reach(radius):
    """Returns half the side of the square that holds an island of `radius` and its slopes, as a multiple of 20."""
    return math.ceil((1.45 * radius + SLOPE_WIDTH) / 20) * 20


def draw_shed_walls(mesh):
    """Adds the visible sides of the shed's walls and its floor. The doorway is in the middle of the -z wall.

    Boxes would also have sides within the walls. Their edges, lit from inside, show as bright dots on the outside.
    """
    door, lintel, top = 1, 2.4, 3
    for x, z, is_inner in ((5, 4, False), (4.8, 3.8, True)):
        sides = [[(a, 0, b), (c, 0, d), (c, top, d), (a, top, b)]
                 for a, b, c, d in ((x, -z, x, z), (x, z, -x, z), (-x, z, -x, -z))]
        sides += [[(-x, 0, -z), (-door, 0, -z), (-door, lintel, -z), (-door, top, -z), (-x, top, -z)],
                  [(-door, lintel, -z), (door, lintel, -z), (door, top, -z), (-door, top, -z)],
                  [(x, 0, -z), (x, top, -z), (door, top, -z), (door, lintel, -z), (door, 0, -z)]]
        for first, *others in sides:
            mesh.add_polygon([first, *(others[::-1] if is_inner else others)], WHITE)
    for side, a, b in ((door, -3.8, -4), (-door, -4, -3.8)):
        mesh.add_polygon([(side, 0, a), (side, 0, b), (side, lintel, b), (side, lintel, a)], WHITE)
    mesh.add_polygon([(-door, lintel, -4), (-door, lintel, -3.8), (door, lintel, -3.8), (door, lintel, -4)], WHITE)
    for x, back, front in ((4.8, -3.8, 3.8), (door, -4, -3.8)):
        mesh.add_polygon([(-x, 0.03, back), (x, 0.03, back), (x, 0.03, front), (-x, 0.03, front)], WOOD)


def make_lookout():
    """A platform above the trees, and a shelter below it that is open to +z. A ladder fits its +x side."""
    deck, eaves = LOOKOUT_HEIGHT, LOOKOUT_HEIGHT + 2.4
    lookout = Model("lookout").column((0, eaves, 0), 3.9, 1.5, RED, top_radius=0.1)
    for x in (-2.5, 2.3):
        for z in (-2.5, 2.3):
            lookout.box((x, -1.5, z), (x + 0.2, eaves, z + 0.2), DARK)
    for low, high in ((-1.5, 2.6), (deck, deck + 0.9)):
        lookout.box((-2.3, low, -2.45), (2.3, high, -2.35), WOOD).box((-2.45, low, -2.3), (-2.35, high, 2.3), WOOD)
    lookout.box((2.35, -1.5, -2.3), (2.45, 2.6, 2.3), WOOD).box((-2.3, deck, 2.35), (2.3, deck + 0.9, 2.45), WOOD)
    for left, right in ((-2.3, -0.6), (0.6, 2.3)):
        lookout.box((2.35, deck, left), (2.45, deck + 0.9, right), WOOD)
    lookout.box((-2.6, 2.6, -2.6), (2.6, 2.7, 2.6), RED).box((-2.6, deck - 0.2, -2.6), (2.6, deck, 2.6), WOOD)
    for low in (2.35, eaves + 1.5):
        lookout.mesh.add_box((-0.12, low, -0.12), (0.12, low + 0.25, 0.12), YELLOW)
    return lookout


def make_wreck():
    """A fishing boat that lies on its side, 10 m long, with the bow to +z."""
    wreck, heel = Model("wreck"), 0.6

    def add(outline, bottom, top, color, flare=1.0):
        """Adds a part between two heights, which is wider at the top by the factor `flare`."""
        rings = [[(x * scale * math.cos(heel) + y * math.sin(heel), y * math.cos(heel) - x * scale * math.sin(heel), z * scale)
                  for x, z in outline] for y, scale in ((bottom, 1), (top, flare))]
        wreck.add_solid(wreck.mesh.add_prism, *rings, color)

    hull = [(0, 4), (0.9, 1.5), (0.9, -3.6), (-0.9, -3.6), (-0.9, 1.5)]
    add(hull, -0.4, 0.5, RUST, 1.2)
    add([(1.2 * x, 1.2 * z) for x, z in hull], 0.5, 1.5, WHITE, 1.15)
    add([(0.9, 0.2), (0.9, -2.6), (-0.9, -2.6), (-0.9, 0.2)], 1.5, 3.3, WHITE)
    add([(0.95, 0.25), (0.95, -1.2), (-0.95, -1.2), (-0.95, 0.25)], 2.3, 2.9, DARK)
    add([(0.08, 2.4), (0.08, 2.24), (-0.08, 2.24), (-0.08, 2.4)], 1.5, 4.5, WOOD)
    return wreck


def letter_sign(mesh):
    """Writes "FOR SALE" on both sides of the board."""
    rows = ("### ### ##      ", "#   # # # #     ", "##  # # ##      ", "#   # # # #     ", "#   ### # #     ", "",
            "### ### #   ### ", "#   # # #   #   ", "### ### #   ##  ", "  # # # #   #   ", "### # # ### ### ")
    size = 0.056
    for y, row in enumerate(rows):
        width = max(map(len, map(str.rstrip, rows[:5] if y < 5 else rows[6:])))
        for x, dot in enumerate(row):
            if dot == "#":
                left, top = (x - width / 2) * size, 1.86 - y * size
                for side in (-1, 1): # A reader who faces -z has +x to their left.
                    ends = sorted((-side * left, -side * (left + size)))
                    depth = sorted((side * 0.04, side * 0.045))
                    mesh.add_box((ends[0], top - size, depth[0]), (ends[1], top, depth[1]), DARK)


def make_models():
    dock = Model("dock").box((-3, 1.6, -20), (3, YARD + 0.05, 20), WOOD)
    for x in (-2.5, 2.5):
        for z in range(-18, 19, 9):
            dock.column((x, SHALLOWS, z), 0.3, 1.6 - SHALLOWS, DARK)

    shed = Model("shed").box((-5.2, 3, -4.2), (5.2, 3.2, 4.2), RED)
    walls = Model("walls").box((-5, 0, 3.8), (5, 3, 4), WHITE).box((-5, 0, -4), (-4.8, 3, 4), WHITE)
    walls.box((4.8, 0, -4), (5, 3, 4), WHITE).box((-5, 0, -4), (-1, 3, -3.8), WHITE)
    walls.box((1, 0, -4), (5, 3, -3.8), WHITE).box((-1, 2.4, -4), (1, 3, -3.8), WHITE)
    shed.hulls += walls.hulls
    draw_shed_walls(shed.mesh)
    # What add_shed makes usable: the door's button on both sides of its wall, the light switch and the wardrobe.
    shed.mesh.add_box((-1.58, 1.12, -4.03), (-1.22, 1.48, -3.77), DARK)
    shed.mesh.add_box((-1.5, 1.2, -4.08), (-1.3, 1.4, -3.72), YELLOW)
    shed.mesh.add_box((-2.1, 1.2, -3.8), (-1.9, 1.4, -3.77), DARK).add_box((-2.04, 1.24, -3.8), (-1.96, 1.36, -3.73), YELLOW)
    shed.mesh.add_box((4.7, 0, 1.3), (4.8, 2, 2.7), WOOD)
    for left, right in ((1.34, 1.98), (2.02, 2.66)):
        shed.mesh.add_box((4.67, 0.04, left), (4.7, 1.96, right), METAL)

    # The deck has a hole of 2 m for drill rods, in a corner of the workbench's area.
    rig = Model("rig").column((12, 15, 8), 4, 28, RED, top_radius=0.8)
    for left, right, back, front in ((-25, 5, -20, 20), (7, 25, -20, 20), (5, 7, -20, -16), (5, 7, -14, 20)):
        rig.box((left, 14, back), (right, 15, front), METAL)
    for x in (-20, 20):
        for z in (-15, 15):
            rig.column((x, -40, z), 2.5, 54, YELLOW)

    models = {
        "dock": dock, "shed": shed, "rig": rig, "lookout": make_lookout(), "wreck": make_wreck(),
        "door": Model("door").box((-1, 0, -0.05), (1, 2.4, 0.05), METAL),
        "bench": Model("bench").box((-1, 0.8, -0.4), (1, 0.95, 0.4), WOOD).box((-0.9, 0, -0.3), (0.9, 0.8, 0.3), DARK),
        "sign": Model("sign").column((0, 0, 0), 0.05, 1.2, DARK).box((-0.6, 1.2, -0.04), (0.6, 1.9, 0.04), YELLOW),
        "crate": Model("crate").box((-0.5, -0.5, -0.5), (0.5, 0.5, 0.5), WOOD),
        "mast": Model("mast").column((0, 0, 0), 0.15, 6, METAL),
        "runway_light": Model("runway_light").column((0, 0, 0), 0.12, 0.4, YELLOW),
        "vane": Model("vane").box((-0.8, -0.1, -0.02), (0.8, 0.1, 0.02), RED).box((-0.02, -0.1, -0.8), (0.02, 0.1, 0.8), RED),
        "brazier": Model("brazier").column((0, 0, 0), 0.2, 0.8, DARK, top_radius=0.45),
        **{f"boulder_{ore}": Model(f"boulder_{ore}").column((0, -1, 0), 2, 3, STONE, top_radius=1.5) for ore in range(6)},
        "silo": Model("silo").column((0, -1, 0), 8, 13, WHITE),
        "lighthouse": Model("lighthouse").column((0, -3, 0), 3.5, 23, WHITE, top_radius=2).column((0, 22, 0), 2.4, 1.5, RED, top_radius=0.2),
    }
    letter_sign(models["sign"].mesh)
    rungs = Mesh()
    for x in (-0.35, 0.3):
        rungs.add_box((x, 0, -0.03), (x + 0.05, 3.2, 0.03), METAL)
    for step in range(1, 11):
        rungs.add_box((-0.3, 0.3 * step, -0.02), (0.3, 0.3 * step + 0.04, 0.02), METAL)
    rungs.write("meshes/tiles/ladder.mesh")
    return {name: model.write() for name, model in models.items()}


def add_pavement(tile, name, rectangle):
    """Adds a concrete surface on level ground, 4 cm above it, with a white border."""
    x0, z0, x1, z1 = rectangle
    tile.draw_pavement_on_map((x0, z0), (x1, z1))
    border, mesh = 0.4, Mesh()
    for a, b, c, d, color in ((x0, z0, x1, z0 + border, WHITE), (x0, z1 - border, x1, z1, WHITE),
                              (x0, z0 + border, x0 + border, z1 - border, WHITE),
                              (x1 - border, z0 + border, x1, z1 - border, WHITE),
                              (x0 + border, z0 + border, x1 - border, z1 - border, PAVEMENT)):
        mesh.add_polygon([(x, YARD + 0.04, z) for x, z in ((a, b), (c, b), (c, d), (a, d))], color)
    path = f"meshes/tiles/{tile.name}_{name}.mesh"
    mesh.write(path)
    tile.add("meshes", file_name=path)
    tile.draw_pavement_on_map((x0, z0), (x1, z1))


def above(position, height):
    return position[0], position[1] + height, position[2]


def add_ladder(tile, foot, sections, yaw=0, **attributes):
    tile.add("ladders", foot, yaw, height=round(3.2 * sections, 1), **attributes)
    for section in range(sections):
        tile.add("meshes", above(foot, 3.2 * section), yaw, file_name="meshes/tiles/ladder.mesh", **attributes)


def add_workbench(tile, models, bench, area, grid_size, bench_yaw=0, area_yaw=0, prefix="", purchase="for_sale",
                  label="Workbench"):
    """Adds a workbench with its edit area. Builders return to the free ground 1 m beyond the bench's +x side."""
    tile.add_model(models["bench"], bench, bench_yaw)
    tile.add("edit_areas", area, area_yaw, id=f"{tile.name}_{prefix}area", grid_size=grid_size)
    tile.add("interactables", above(bench, 0.6), bench_yaw, id=prefix + "workbench", interact_type=WORKBENCH, label=label,
             target_object_id=f"{tile.name}_{prefix}area", purchase_interactable_id=purchase, size=(2.1, 1.2, 0.9))


def add_base(tile, models, label, arrival, sign):
    """Adds what makes an island a player base: a point of arrival and a sale sign. It also needs a workbench."""
    tile.add("tile_markers", above(arrival, 1), marker_type=FAST_TRAVEL, string_data=label)
    tile.add("tile_markers", arrival, marker_type=MAP_LABEL, string_data=label, icon=11)
    tile.add("interactables", above(sign, 1.5), id="for_sale", interact_type=PURCHASE, label="Buy island", size=(1.2, 0.8, 0.3))
    tile.add("meshes", sign, file_name=models["sign"].path + ".mesh", parent_id="for_sale")


def add_shed(tile, models, x, y, z):
    """Adds a heated shed with a sliding door, a light, a wardrobe and a ladder to its roof."""
    tile.add_model(models["shed"], (x, y, z))
    tile.add_model(models["door"], (x, y, z - 4.1), id="door", is_kinematic=True)
    for pose, offset in (("door_closed", 0), ("door_open", 2)):
        tile.add("tile_markers", (x + offset, y, z - 4.1), id=pose, marker_type=POSITION)
    tile.add("door_logic_nodes", (x, y, z - 4.1), id="door_motor", target_movable="door", target_a="door_closed",
             target_b="door_open", anim_duration=60)
    tile.add("audio_logic_nodes", (x, y + 2, z - 4.1), id="door_sound", start_filename="audio/fx2/tidewright_door_open_02.ogg",
             range_inner=2, range_outer=25, audio_gain=1, play_duration=60)
    tile.add("hangar_door_logic_nodes", (x, y, z - 4.1), id="door_control", target_id_0="door_motor",
             target_id_1="door_sound", cooldown_time=60)
    tile.add("interactables", (x - 1.4, y + 1.3, z - 3.9), id="door_button", label="Door", target_object_id="door_control",
             is_ignore_purchased=True, size=(0.3, 0.3, 0.5))

    tile.add("lights_tube", (x, y + 2.8, z), id="ceiling_light", color=(1, 1, 0.9), length=2, radius=8)
    tile.add("light_logic_nodes", (x, y + 2.8, z), id="light_control", target="ceiling_light", is_on=True, flicker_duration=30)
    tile.add("interactables", (x - 2, y + 1.3, z - 3.7), id="light_switch", label="Light", target_object_id="light_control",
             is_ignore_purchased=True, size=(0.2, 0.2, 0.2))
    tile.add("lights_spot", (x, y + 2.8, z - 4.3), math.pi, color=(1, 0.9, 0.7), range=25, fov=0.7)
    tile.add("screens", (x, y + 1.7, z + 3.75), width=1.2, height=0.8, resolution_x=384, resolution_y=256)
    tile.add("interactables", (x + 4.3, y + 1, z + 2), interact_type=WARDROBE, label="Wardrobe", is_ignore_purchased=True, size=(0.8, 2, 1.5))
    tile.add("mission_zones", (x, y + 1.5, z), size=(9.6, 3, 7.6), outer_scale=(1.2, 1.2, 1.2), audio_reverb_gain=0.3, audio_reverb_amount=0.4)
    tile.add("mission_zones", (x, y + 1.5, z), zone_type=4, size=(9.6, 3, 7.6), outer_scale=(1, 1, 1))
    add_ladder(tile, (x + 5.35, y, z), 1, math.pi / 2)
    tile.add("perches", (x, y + 3.2, z))
    tile.add("dynamic_markers", (x - 3, y + 0.6, z + 2), item_type=CHAIR)


def add_lamp(tile, models, foot):
    """Adds a mast with a lamp, which shines at a distance of 20 m."""
    x, y, z = foot
    tile.add_model(models["mast"], foot)
    tile.add("lights_omni", (x, y + 5.5, round(z - 0.4, 3)), color=(1, 0.85, 0.6), radius=20, is_render_halo=True)


def add_ground_light(tile, models, foot, color=PALE_LIGHT, radius=8):
    """Adds a low light without collision, so that people and wheels pass over it."""
    tile.add("meshes", foot, file_name=models["runway_light"].path + ".mesh", is_decoration=True)
    tile.add("lights_omni", above(foot, 0.6), color=color, radius=radius, is_render_halo=True, is_decoration=True)


def add_runway_lights(tile, models, rectangle):
    """Adds white lights along both sides of a runway that leads along the x axis, and red ones at its ends."""
    x0, z0, x1, z1 = rectangle
    for x in range(x0, x1 + 1, 40):
        for z in (z0 - 1, z1 + 1):
            add_ground_light(tile, models, (x, YARD, z), RED_LIGHT if x in (x0, x1) else PALE_LIGHT)


def add_mooring_post(tile, name, foot, **attributes):
    tile.add("edit_areas", foot, id=name, size=(0.5, 1, 0.5), is_static=True, default_vehicle="mooring_post", **attributes)


def add_dock(tile, models, z, x=0):
    """Adds a dock, 40 m long and 6 m wide, whose middle is at (x, z). Ships can be tied to the two posts on its east side.

    Low lights show its outer end and the side of the posts at night.
    """
    tile.add_model(models["dock"], (x, 0, z))
    for name, along in (("outer", -18), ("inner", -3)):
        add_mooring_post(tile, f"{name}_mooring_post", (x + 2.8, YARD + 0.13, z + along))
    for side, along in ((-2.8, -19.8), (2.8, -19.8), (2.8, -9), (2.8, 6)):
        add_ground_light(tile, models, (round(x + side, 3), YARD + 0.05, round(z + along, 3)))
    tile.draw_rectangle_on_map((x - 3, z - 20), (x + 3, z + 20))
    add_ladder(tile, (x - 3.15, -1.1, z - 14), 1, -math.pi / 2)
    # Crews climb ashore between the posts. As a decoration, this ladder leaves the tile's saved state as it was.
    add_ladder(tile, (x + 3.15, -1.1, z - 10), 1, math.pi / 2, is_decoration=True)
    # This one is for crews who climb over the bow. Many bows are too low to jump from.
    add_ladder(tile, (x, -1.1, z - 20.15), 1, math.pi, is_decoration=True)


# The fuel stations on the docks of these islands, as z and the fluid.
FUEL_STATIONS = {
    "island12": [(-46, DIESEL)],
    "island_36_oil_refinery": [(-72, DIESEL), (-80, JET_FUEL), (-88, CRUDE_OIL)],
}
STATION_X = -2.2  # at the west side of the dock


def add_fuel_station(tile, z, fluid, is_sell=False):
    """Adds a fuel station where ships can reach its connector and its hose anchor."""
    position = (STATION_X, YARD + 0.18, z)
    tile.add("edit_areas", position, id=f"fuel_station_{fluid}", size=(2, 2, 2), is_static=True,
             default_vehicle="fuel_station" if is_sell else f"fuel_station_{fluid}")
    tile.add("tile_markers", position, marker_type=FUEL, fluid_type=fluid, fluid_is_sell=is_sell)


def move_trees_away(tile, ground, x, z, least=13):
    """Leaves a truck room to back away from a place and to turn. Saved worlds count the trees, so none is removed."""
    for tree in tile.trees:
        if (distance := math.dist((x, z), tree[::2][:2])) < least:
            tree[0], tree[2] = (round(middle + (at - middle) * least / distance, 2) for middle, at in ((x, tree[0]), (z, tree[2])))
            tree[1] = round(ground(tree[0], tree[2]) - 0.2, 2)


def add_deposits(tile, models, ground, ores, reach, seed, is_allowed=lambda x, z: True):
    """Adds a rock of each ore on the open ground, in the ore's color. Their sides are too steep for wheels to climb."""
    for ore, position in zip(ores, choose_spots(ground, len(ores), reach, seed, 2.5, is_allowed=is_allowed)):
        move_trees_away(tile, ground, position[0], position[2])
        tile.add_model(models[f"boulder_{ore}"], position)
        tile.add("mineral_rocks", above(position, 0.5), ore_type=ore)


def add_perches(tile, ground, reach, seed):
    """Adds places for birds along the beach and on the hills. About every third has one when players come."""
    for position in choose_spots(ground, 30, reach, seed, 0.6, 2.2) + choose_spots(ground, 30, reach, seed + 1, 3):
        tile.add("perches", position)


def on_ground(height, x, z, lift=0):
    return x, height(x, z) + lift, z


def add_kelp(mesh, foot, height, angle):
    """Adds a leaf that bends to the side of `angle` and can be seen from both sides."""
    cos, sin = math.cos(angle), math.sin(angle)
    at = lambda side, up, lean: (foot[0] + side * cos - lean * sin, foot[1] + up, foot[2] + side * sin + lean * cos)
    middle = [at(side, height / 2, 0.2) for side in (-0.2, 0.2)]
    for outline in ([at(0.2, 0, 0), at(-0.2, 0, 0), *middle], [*middle, at(0, height, 1)]):
        mesh.add_polygon(outline, KELP).add_polygon(outline[::-1], KELP)


def add_reefs(tile, models, ground, places, seed):
    """Adds rocks and kelp to the sea floor around the places, and a sunken boat with a chest at the first one."""
    random, reef = Random(seed), Model(f"{tile.name}_reef")
    for x, z in places:
        for _ in range(6):
            size = random(0.5, 1.5)
            rock = on_ground(ground, x + random(-12, 12), z + random(-12, 12))
            reef.add_solid(add_ellipsoid, reef.mesh, rock, (size, 0.8 * size, size), ROCK, 4, 6, 0.15, len(reef.hulls))
        for _ in range(8):
            foot = on_ground(ground, x + random(-12, 12), z + random(-12, 12))
            for leaf in range(4):
                height = min(random(2, 5), -1.5 - foot[1])
                leaf_foot = (foot[0] + random(-0.5, 0.5), foot[1] - 0.3, foot[2] + random(-0.5, 0.5))
                add_kelp(reef.mesh, leaf_foot, height, 1.6 * leaf)
    tile.add_model(reef.write(), is_decoration=True)
    x, z = places[0]
    tile.add_model(models["wreck"], on_ground(ground, x, z), 1, is_decoration=True)
    tile.add("tile_markers", on_ground(ground, x + 3, z + 3, 1), marker_type=LOOT, loot_type=SINKING_CHEST,
             is_decoration=True)


def make_start_island(models, wildlife):
    tile = Tile("island12", is_island=True, tile_type=PLAYER, is_purchasable=True, purchase_cost=BOAT_YARD_COST, sea_floor_height=SEA_FLOOR)
    runway = (-140, 60, 140, 80)
    yard = [(-40, -20, 60, 60), runway]
    ground = tile.add_terrain(island_height(12, 170, 28, center=(0, 110), summit=(0, 195), yard=yard, quay=-20), 480, 20)
    tile.plant_trees(ground, 250, 300, 12, lambda x, z: get_distance_outside(x, z, yard) > 15)
    add_pavement(tile, "runway", runway)
    add_runway_lights(tile, models, runway)

    add_dock(tile, models, -38)
    add_base(tile, models, "Boat Yard", arrival=(0, YARD, 0), sign=(4, YARD, 4))
    # Boats leave with the bow to the sea, and other vehicles along 100 m of open ground, where planes can take off.
    add_workbench(tile, models, (1.5, YARD, -44), (7.25, 1, -50), SMALL_BOAT, bench_yaw=math.pi, area_yaw=math.pi,
                  label="Boat Workbench")
    add_workbench(tile, models, (6, YARD, -12), (21, YARD + 3.1, -5), SMALL_HANGAR, area_yaw=math.pi / 2, prefix="land_",
                  label="Land Workbench")
    add_pavement(tile, "vehicle_pad", (11, -14, 31, 4))
    add_shed(tile, models, -12, YARD, 20)
    for z, fluid in FUEL_STATIONS[tile.name]:
        add_fuel_station(tile, z, fluid)

    add_lamp(tile, models, (3, YARD, 12))
    tile.add("meshes", (3, YARD + 6.1, 12), id="vane", file_name=models["vane"].path + ".mesh")
    tile.add("rotation_logic_nodes", (3, YARD + 6.1, 12), target="vane", is_on=True, is_use_wind_speed=True, delta_rotation=(0, 1, 0))
    for x, magnitude in ((2, 0.15), (8, 0)):
        tile.add_model(models["brazier"], (x, YARD, 26))
        tile.add("fires", (x, YARD + 0.8, 26), magnitude=magnitude, size=0.5)
    tile.add("physics_dynamics", (8, YARD + 0.5, 16), 0.4, id="crate", size=(1, 1, 1), mass=20)
    tile.add("meshes", (8, YARD + 0.5, 16), 0.4, file_name=models["crate"].path + ".mesh", parent_id="crate")

    is_wild = lambda x, z: get_distance_outside(x, z, yard) > 15
    add_deposits(tile, models, ground, (COAL, COAL, IRON, IRON, ALUMINIUM), 150, 1, is_wild)
    add_perches(tile, ground, 320, 12)
    wildlife.add_herds(tile, ground, 150, {CHICKEN: 5, BEAGLE: 1, SHEEP: 6, GOAT: 4, HARE: 3, DOE: 3},
                       homes={CHICKEN: (-25, 12), BEAGLE: (-10, 8)})
    for x, z in ((-70, 90), (20, 200), (110, 150)):
        tile.add("tile_markers", on_ground(ground, x, z, 1), marker_type=LOOT)
    tile.add("tile_markers", (-6, YARD + 1, 10), marker_type=NPC)
    add_reefs(tile, models, ground, [(-40, -93), (-24, -50), (50, -60), (-100, -60), (110, -70)], 12)
    tile.write()


def add_sights(tile, models, ground, reach, seed, camp):
    """Adds a lookout at `camp`, a wreck on the northern beach, and reefs.

    All of it is decoration, so that the tile's saved states still fit. The camp is a small level place between trees,
    where no vehicle of a saved world is likely to be parked.
    """
    foot = on_ground(ground, *camp)
    tile.add_model(models["lookout"], foot, is_decoration=True)
    add_ladder(tile, (foot[0] + 2.75, foot[1], foot[2]), 4, math.pi / 2, is_decoration=True)
    for height, radius in ((2.2, 8), (LOOKOUT_HEIGHT + 4.4, 40)):
        tile.add("lights_omni", above(foot, height), color=(1, 0.85, 0.6), radius=radius, is_render_halo=True, is_decoration=True)
    for x, y, z, prop in ((-1.2, LOOKOUT_HEIGHT + 0.6, -1.2, LOOT_CRATE), (1.4, 0.8, -1.4, CHAIR)):
        tile.add("dynamic_markers", (foot[0] + x, foot[1] + y, foot[2] + z), item_type=prop, is_decoration=True)

    wreck = max(choose_spots(ground, 40, reach, seed, -0.2, 0.3), key=lambda spot: spot[2])
    tile.add_model(models["wreck"], wreck, 2, is_decoration=True)
    tile.add("tile_markers", on_ground(ground, wreck[0] + 4, wreck[2] - 4, 1), marker_type=LOOT, is_decoration=True)
    shallows = [(x, z) for x, _, z in choose_spots(ground, 5, 1.2 * reach, seed, -12, -8)]
    add_reefs(tile, models, ground, sorted(shallows, key=lambda place: math.dist(place, wreck[::2])), seed)


def make_wild_island(models, wildlife, name, seed, radius, peak, ores, species, camp, tile_type=UNINHABITED):
    tile = Tile(name, is_island=True, tile_type=tile_type, sea_floor_height=SEA_FLOOR)
    ground = tile.add_terrain(island_height(seed, radius, peak), get_reach(radius), 20)
    tile.plant_trees(ground, radius, radius, seed, lambda x, z: math.hypot(x, z) > 15)
    add_deposits(tile, models, ground, ores, radius * 0.8, seed, lambda x, z: math.hypot(x, z) > 15)
    add_perches(tile, ground, radius * 1.3, seed)
    wildlife.add_herds(tile, ground, radius * 0.7, species)
    tile.add("tile_markers", on_ground(ground, radius / 3, -radius / 4, 1), marker_type=LOOT)
    add_sights(tile, models, ground, radius * 1.3, seed, camp)
    return tile, ground


def make_small_islands(models, wildlife):
    make_wild_island(models, wildlife, "island11", 11, 90, 9, (COAL, ALUMINIUM), {HARE: 4, GOAT: 3}, (-26, -8))[0].write()
    make_wild_island(models, wildlife, "island_13", 13, 160, 45, (IRON, GOLD_ORE, GOLD_DIRT, URANIUM, URANIUM),
                     {STAG: 2, DOE: 5, FOX: 1, BADGER: 2, WILDCAT: 1}, (92, 54))[0].write()

    tile, ground = make_wild_island(models, wildlife, "island_15", 15, 120, 18, (COAL, IRON, ALUMINIUM),
                                    {COW: 5, PIG: 4, CHICKEN: 4, FOX: 1}, (92, -36), CIVILIAN)
    summit = on_ground(ground, 0, 0)
    tile.add_model(models["lighthouse"], summit)
    tile.add("lights_omni", above(summit, 21), id="beacon", color=(1, 1, 0.8), radius=80, is_render_halo=True)
    tile.add("light_logic_nodes", summit, target="beacon", is_on=True, is_flashing=True, flash_on_duration=30, flash_off_duration=150)
    tile.add("tile_markers", summit, marker_type=MAP_LABEL, string_data="Gull Light", icon=12)
    tile.write()


def make_refinery(models, wildlife):
    tile = Tile("island_36_oil_refinery", is_island=True, tile_type=CIVILIAN, sea_floor_height=SEA_FLOOR)
    ground = tile.add_terrain(island_height(36, 130, 6, yard=[(-60, -60, 60, 60)], quay=-60), get_reach(130), 20)
    add_perches(tile, ground, 170, 36)
    wildlife.add_herds(tile, ground, 120, {HARE: 3, SHEEP: 4})
    add_dock(tile, models, -78)
    add_lamp(tile, models, (-2.6, YARD, -59))
    for x in (-30, -10, 10, 30):
        tile.add_model(models["silo"], (x, YARD, 25))
    add_shed(tile, models, 0, YARD, -15)
    for z, fluid in FUEL_STATIONS[tile.name]:
        add_fuel_station(tile, z, fluid, is_sell=fluid == CRUDE_OIL)
    tile.add("tile_markers", (0, YARD, 0), marker_type=MAP_LABEL, string_data="Refinery", icon=7)
    tile.write()


def make_oil_rig(models):
    deck = 15
    tile = Tile("oil_rig_playerbase", is_island=True, tile_type=OIL_RIG, is_purchasable=True, purchase_cost=OIL_RIG_COST, sea_floor_height=-38)
    tile.add_model(models["rig"])
    tile.draw_rectangle_on_map((-25, -20), (25, 20))
    add_base(tile, models, "Oil Rig", arrival=(-4, deck, 0), sign=(-2, deck, 3))
    add_workbench(tile, models, (-3, deck, -8), (12, deck + 3.1, -8), SMALL_HANGAR, label="Aircraft Workbench")
    add_shed(tile, models, -16, deck, 12)
    add_ladder(tile, (0, -1, 20.15), 5)
    add_mooring_post(tile, "mooring_post", (1.5, deck + 0.08, 19.8), is_decoration=True)
    # Pilots see the deck's corners and the tower at night, and crews of boats the ladder.
    for x in (-24.5, 24.5):
        for z in (-19.5, 19.5):
            add_ground_light(tile, models, (x, deck, z), RED_LIGHT)
    for x in (3.5, 20.5):
        for z in (-17.5, 1.5):
            add_ground_light(tile, models, (x, deck, z))
    add_ground_light(tile, models, (12, 43, 8), RED_LIGHT)
    for lamp in ((0.45, 4, 20.15), (0.8, deck, 19.8)):
        add_ground_light(tile, models, lamp, radius=15)
    tile.write()


def make_volcano(models, wildlife):
    peak, rim, reach, lake = 170, 50, 480, 135
    ridges = rolling_noise(42, 160)

    def height(x, z):
        distance = math.hypot(x, z)
        slope = max(0, 1 - max(0, distance - rim) / (reach - rim)) ** 1.6
        cone = SHALLOWS + (peak - SHALLOWS) * slope + 24 * slope * (1 - slope) * ridges(x, z)
        return cone - 50 * (1 - smoothstep(15, rim, distance)) + (SLOPE_END - SHALLOWS) * smoothstep(400, reach, distance)

    tile = Tile("island_42_volcano_tile_22", is_island=True, is_volcanic=True, tile_type=UNINHABITED, sea_floor_height=SEA_FLOOR)
    ground = tile.add_terrain(height, reach, 24, color=(62, 56, 54))
    is_slope = lambda x, z: 150 < math.hypot(x, z) < 380
    add_deposits(tile, models, ground, (IRON, GOLD_ORE, GOLD_DIRT, URANIUM), 380, 42, is_slope)
    add_perches(tile, ground, 420, 42)
    wildlife.add_herds(tile, ground, 300, {GOAT: 5, HARE: 3})
    square = [(-45, lake, -45), (45, lake, -45), (45, lake, 45), (-45, lake, 45)]
    Mesh().add_polygon(square, (255, 90, 10)).write("meshes/tiles/lava_lake.mesh")
    # Lava doesn't hold anybody up. A layer in each meter down to the ground burns those who sink.
    layers = [(square[i][0], lake - depth, square[i][2]) for depth in range(15) for i in (0, 1, 2, 0, 2, 3)]
    write_collision("meshes/tiles/lava_lake.phys", [layers])
    tile.add("meshes", file_name="meshes/tiles/lava_lake.mesh", is_volcanic_additive=True)
    tile.add("physics_meshes", file_name="meshes/tiles/lava_lake.phys", physics_material_type=1)

    side, heightmap = 64, "graphics/volcano_heightmap.txtr"
    write_texture(heightmap, side, lambda i, j: (height(i * 1000 / side - 500, j * 1000 / side - 500) / peak,) * 3 + (1,))
    noise = Noise(side, 8, 42)
    write_texture("graphics/noise/fractal_noise_0.txtr", side, lambda i, j: (noise(i, j),) * 3 + (1,))
    tile.add("volcano_markers", (0, lake, 0), radius=40, height=40, heightmap_filename=heightmap,
             heightmap_size=(1000, peak, 1000), eruption_radius=1500)
    tile.write()


def make_fuel_station_vehicle(name, label, fluid=None):
    """A hollow box with a fluid connector and a hose anchor on the sea's side, and another anchor on the dock's. Players
    who look at an anchor see the label. A fuel station trades with its largest compartment.

    A station that sells `fluid` must start full, because the players pay for every refill. Fluids run downhill, so its
    dock side delivers from high up: the tanks of cars are above the dock.
    """
    top = 8 if fluid else 4
    dock_y = 6 if fluid else 2
    cells = [(x, y, z) for x in range(-2, 3) for y in range(top + 1) for z in range(-2, 3)
             if 2 in (abs(x), abs(z)) or y in (0, top)]
    ports = {(-2, 2, -1): Y_TO_RIGHT, (-2, 2, 1): Y_TO_RIGHT, (2, dock_y, 0): Y_TO_LEFT}
    color = "DCB428" if fluid else "AA2823"
    parts = [f'<c><o r="{UPRIGHT}" bc="{color}"><vp x="{x}" y="{y}" z="{z}"/></o></c>' for x, y, z in cells
             if (x, y, z) not in ports]
    parts += [f'<c d="fluid_port"><o r="{rotation}"><vp x="{x}" y="{y}" z="{z}"/></o></c>'
              for (x, y, z), rotation in ports.items()]
    parts.append(f'<c d="connector_water"><o r="{Y_TO_LEFT}"><vp x="-4" y="2" z="-1"/></o></c>')
    for rotation, x, y, z in ((Y_TO_LEFT, -3, 2, 1), (Y_TO_RIGHT, 3, dock_y, 0)):
        parts.append(f'<c d="rope_hook_fluid"><o r="{rotation}" custom_name="{label}"><vp x="{x}" y="{y}" z="{z}"/></o></c>')
    if fluid is not None:
        parts.append(f'<c d="fluid_spawner"><o r="1,0,0,0,1,0,0,0,1" fluid_type="{fluid}"><vp y="1"/></o></c>')
    write(f"data/debris/{name}.xml", DECLARATION + '<vehicle data_version="3"><bodies><body unique_id="1"><components>\n' +
          "\n".join(parts) + "\n</components></body></bodies></vehicle>\n")


def make_mooring_post():
    post = Vehicle()
    post.fill([(0, y, 0) for y in (0, 1)], color="3A3D42")
    post.add("rope_hook", (0, 2, 0))
    write("data/debris/mooring_post.xml", post.to_text())


def make():
    models = make_models()
    make_mooring_post()
    wildlife = Wildlife()
    make_start_island(models, wildlife)
    make_small_islands(models, wildlife)
    make_refinery(models, wildlife)
    make_oil_rig(models)
    make_volcano(models, wildlife)
    wildlife.write()
    make_fuel_station_vehicle("fuel_station", "Crude Oil Wanted")
    for fluid, label in ((DIESEL, "Diesel for Sale"), (JET_FUEL, "Jet Fuel for Sale")):
        make_fuel_station_vehicle(f"fuel_station_{fluid}", label, fluid)
