"""The islands: the start island with its boat yard, four others, an oil rig and a volcano."""

import math

from world.lib.mesh import DARK, METAL, Mesh
from world.lib.output import write
from world.lib.texture import Noise, write_texture
from world.lib.tile import Model, Tile, rolling_noise, smoothstep, write_collision
from world.lib.xml import DECLARATION

WOOD, CONCRETE, WHITE, RED, YELLOW = (133, 94, 66), (170, 170, 165), (230, 230, 225), (170, 40, 35), (220, 180, 40)

FAST_TRAVEL, POSITION, LOOT, NPC, MAP_LABEL, FUEL = 5, 8, 9, 11, 13, 14  # marker types
WORKBENCH, PURCHASE, WARDROBE = 2, 3, 4  # interactable types
PLAYER, UNINHABITED, CIVILIAN, OIL_RIG = 1, 2, 3, 7  # tile types
DIESEL, JET_FUEL, CRUDE_OIL = 1, 2, 5
SEA_FLOOR = -8
YARD = 2  # the height of level ground near the shore


def island_height(seed, radius, peak, center=(0, 0), yard=None):
    """Returns height(x, z) of a hilly island. The ground is level within `yard`, a tuple (x, z, radius)."""
    coast, hills = rolling_noise(seed, radius * 1.5), rolling_noise(seed + 1, radius / 2)

    def height(x, z):
        distance = math.dist((x, z), center) / radius * (1 + 0.15 * coast(x, z))
        inland = 1 - smoothstep(0, 0.9, distance)
        ground = SEA_FLOOR + (3 - SEA_FLOOR) * (1 - smoothstep(0.8, 1.3, distance)) + peak * inland * (1 + 0.35 * hills(x, z))
        if yard:
            ground += (YARD - ground) * (1 - smoothstep(yard[2], 2 * yard[2], math.dist((x, z), yard[:2])))
        return ground

    return height


def make_models():
    dock = Model("dock").box((-3, 1.6, -20), (3, YARD + 0.05, 20), WOOD)
    for x in (-2.5, 2.5):
        for z in range(-18, 19, 9):
            dock.column((x, SEA_FLOOR, z), 0.3, 1.6 - SEA_FLOOR, DARK)

    # The doorway is in the middle of the -z wall.
    shed = Model("shed").box((-5.2, 3, -4.2), (5.2, 3.2, 4.2), RED).box((-5, 0, 3.8), (5, 3, 4), WHITE)
    shed.box((-5, 0, -4), (-4.8, 3, 4), WHITE).box((4.8, 0, -4), (5, 3, 4), WHITE)
    shed.box((-5, 0, -4), (-1, 3, -3.8), WHITE).box((1, 0, -4), (5, 3, -3.8), WHITE).box((-1, 2.4, -4), (1, 3, -3.8), WHITE)

    rig = Model("rig").box((-25, 14, -20), (25, 15, 20), METAL).column((12, 15, 8), 4, 28, RED, top_radius=0.8)
    for x in (-20, 20):
        for z in (-15, 15):
            rig.column((x, -40, z), 2.5, 54, YELLOW)

    models = {
        "dock": dock, "shed": shed, "rig": rig,
        "door": Model("door").box((-1, 0, -0.05), (1, 2.4, 0.05), METAL),
        "bench": Model("bench").box((-1, 0.8, -0.4), (1, 0.95, 0.4), WOOD).box((-0.9, 0, -0.3), (0.9, 0.8, 0.3), DARK),
        "sign": Model("sign").column((0, 0, 0), 0.05, 1.2, DARK).box((-0.6, 1.2, -0.04), (0.6, 1.9, 0.04), YELLOW),
        "crate": Model("crate").box((-0.5, -0.5, -0.5), (0.5, 0.5, 0.5), WOOD),
        "mast": Model("mast").column((0, 0, 0), 0.15, 6, METAL),
        "vane": Model("vane").box((-0.8, -0.1, -0.02), (0.8, 0.1, 0.02), RED).box((-0.02, -0.1, -0.8), (0.02, 0.1, 0.8), RED),
        "brazier": Model("brazier").column((0, 0, 0), 0.2, 0.8, DARK, top_radius=0.45),
        "boulder": Model("boulder").column((0, -1, 0), 2.8, 2, DARK, top_radius=1.5),
        "silo": Model("silo").column((0, -1, 0), 8, 13, WHITE),
        "lighthouse": Model("lighthouse").column((0, -3, 0), 3.5, 23, WHITE, top_radius=2).column((0, 22, 0), 2.4, 1.5, RED, top_radius=0.2),
    }
    rungs = Mesh()
    for x in (-0.35, 0.3):
        rungs.add_box((x, 0, -0.03), (x + 0.05, 3.2, 0.03), METAL)
    for step in range(1, 11):
        rungs.add_box((-0.3, 0.3 * step, -0.02), (0.3, 0.3 * step + 0.04, 0.02), METAL)
    rungs.write("meshes/tiles/ladder.mesh")
    return {name: model.write() for name, model in models.items()}


def above(position, height):
    return position[0], position[1] + height, position[2]


def add_ladder(tile, foot, sections, yaw=0):
    tile.add("ladders", foot, yaw, height=round(3.2 * sections, 1))
    for section in range(sections):
        tile.add("meshes", above(foot, 3.2 * section), yaw, file_name="meshes/tiles/ladder.mesh")


def add_base(tile, models, label, arrival, sign, bench, area, grid_size, yaw=0):
    """Adds what makes an island a player base: a point of arrival, a sale sign, and a workbench with its edit area."""
    tile.add("tile_markers", above(arrival, 1), marker_type=FAST_TRAVEL, string_data=label)
    tile.add("tile_markers", arrival, marker_type=MAP_LABEL, string_data=label, icon=11)
    tile.add("interactables", above(sign, 1.5), id="for_sale", interact_type=PURCHASE, label="Buy island", size=(1.2, 0.8, 0.3))
    tile.add("meshes", sign, file_name=models["sign"].path + ".mesh", parent_id="for_sale")
    tile.add_model(models["bench"], bench)
    tile.add("edit_areas", area, yaw, id=tile.name + "_area", grid_size=grid_size)
    tile.add("interactables", above(bench, 0.6), id="workbench", interact_type=WORKBENCH, label="Workbench",
             target_object_id=tile.name + "_area", purchase_interactable_id="for_sale", size=(2.1, 1.2, 0.9))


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
    tile.add("dynamic_markers", (x - 3, y + 0.6, z + 2), item_type=9)  # a chair


def add_fuel_station(tile, position, fluid, is_sell=False):
    tile.add("edit_areas", position, id=f"fuel_{fluid}", size=(2, 2, 2), is_static=True,
             default_vehicle="fuel_station" if is_sell else f"fuel_station_{fluid}")
    tile.add("tile_markers", position, marker_type=FUEL, fluid_type=fluid, fluid_is_sell=is_sell)


def add_deposit(tile, models, position, ore_type):
    tile.add_model(models["boulder"], position)
    tile.add("mineral_rocks", above(position, 0.5), ore_type=ore_type)


def on_ground(height, x, z, lift=0):
    return x, height(x, z) + lift, z


def make_start_island(models):
    tile = Tile("island12", is_island=True, tile_type=PLAYER, is_purchasable=True, purchase_cost=20000, sea_floor_height=SEA_FLOOR - 1)
    land = island_height(12, 170, 28, center=(0, 135), yard=(0, 20, 35))
    ground = tile.add_terrain(lambda x, z: SEA_FLOOR + (land(x, z) - SEA_FLOOR) * smoothstep(-40, -20, z), 380, 20)
    tile.plant_trees(ground, 250, 300, 12, lambda x, z: math.dist((x, z), (0, 20)) > 55)

    tile.add_model(models["dock"], (0, 0, -38))
    tile.draw_rectangle_on_map((-3, -58), (3, -18))
    add_ladder(tile, (-3.15, -1.1, -52), 1, -math.pi / 2)
    add_base(tile, models, "Boat Yard", arrival=(0, YARD, 0), sign=(4, YARD, 4), bench=(1.5, YARD, -44), area=(9, 1, -50), grid_size=1,
             yaw=math.pi)  # boats leave with the bow to the sea
    add_shed(tile, models, -12, YARD, 20)
    add_fuel_station(tile, (-8, YARD + 0.25, -2), DIESEL)

    tile.add_model(models["mast"], (14, YARD, 12))
    tile.add("lights_omni", (14, YARD + 5.5, 11.6), color=(1, 0.85, 0.6), radius=20, is_render_halo=True)
    tile.add("meshes", (14, YARD + 6.1, 12), id="vane", file_name=models["vane"].path + ".mesh")
    tile.add("rotation_logic_nodes", (14, YARD + 6.1, 12), target="vane", is_on=True, is_use_wind_speed=True, delta_rotation=(0, 1, 0))
    for x, magnitude in ((16, 0.15), (24, 0)):
        tile.add_model(models["brazier"], (x, YARD, 26))
        tile.add("fires", (x, YARD + 0.8, 26), magnitude=magnitude, size=0.5)
    tile.add("physics_dynamics", (8, YARD + 0.5, 16), 0.4, id="crate", size=(1, 1, 1), mass=20)
    tile.add("meshes", (8, YARD + 0.5, 16), 0.4, file_name=models["crate"].path + ".mesh", parent_id="crate")

    add_deposit(tile, models, on_ground(ground, 60, 110), 0)
    for x, z in ((-70, 90), (20, 200), (110, 150)):
        tile.add("tile_markers", on_ground(ground, x, z, 1), marker_type=LOOT)
    tile.add("tile_markers", (-6, YARD + 1, 10), marker_type=NPC)
    tile.write()


def make_wild_island(models, name, seed, radius, peak, tile_type=UNINHABITED):
    tile = Tile(name, is_island=True, tile_type=tile_type, sea_floor_height=SEA_FLOOR - 1)
    ground = tile.add_terrain(island_height(seed, radius, peak), round(radius * 1.6 / 20) * 20, 20)
    tile.plant_trees(ground, radius, radius, seed, lambda x, z: math.hypot(x, z) > 15)
    tile.add("tile_markers", on_ground(ground, radius / 3, -radius / 4, 1), marker_type=LOOT)
    return tile, ground


def make_small_islands(models):
    make_wild_island(models, "island11", 11, 90, 9)[0].write()

    tile, ground = make_wild_island(models, "island_13", 13, 160, 45)
    add_deposit(tile, models, on_ground(ground, -40, 30), 5)
    tile.write()

    tile, ground = make_wild_island(models, "island_15", 15, 120, 18, CIVILIAN)
    summit = on_ground(ground, 0, 0)
    tile.add_model(models["lighthouse"], summit)
    tile.add("lights_omni", above(summit, 21), id="beacon", color=(1, 1, 0.8), radius=80, is_render_halo=True)
    tile.add("light_logic_nodes", summit, target="beacon", is_on=True, is_flashing=True, flash_on_duration=30, flash_off_duration=150)
    tile.add("tile_markers", summit, marker_type=MAP_LABEL, string_data="Gull Light", icon=12)
    tile.write()


def make_refinery(models):
    tile = Tile("island_36_oil_refinery", is_island=True, tile_type=CIVILIAN, sea_floor_height=SEA_FLOOR - 1)
    tile.add_terrain(island_height(36, 130, 6, yard=(0, 0, 70)), 220, 20)
    for x in (-30, -10, 10, 30):
        tile.add_model(models["silo"], (x, YARD, 25))
    add_shed(tile, models, 0, YARD, -15)
    for x, fluid in ((-45, DIESEL), (0, JET_FUEL), (45, CRUDE_OIL)):
        add_fuel_station(tile, (x, YARD + 0.25, -45), fluid, is_sell=fluid == CRUDE_OIL)
    tile.add("tile_markers", (0, YARD, 0), marker_type=MAP_LABEL, string_data="Refinery", icon=7)
    tile.write()


def make_oil_rig(models):
    deck = 15
    tile = Tile("oil_rig_playerbase", is_island=True, tile_type=OIL_RIG, is_purchasable=True, purchase_cost=60000, sea_floor_height=-38)
    tile.add_model(models["rig"])
    tile.draw_rectangle_on_map((-25, -20), (25, 20))
    add_base(tile, models, "Oil Rig", arrival=(-4, deck, 0), sign=(-2, deck, 3), bench=(-3, deck, -8), area=(12, deck + 3.1, -8), grid_size=3)
    add_shed(tile, models, -16, deck, 12)
    add_ladder(tile, (0, -1, 20.15), 5)
    tile.write()


def make_volcano():
    peak, rim, reach, lake = 170, 50, 480, 135
    ridges = rolling_noise(42, 160)

    def height(x, z):
        distance = math.hypot(x, z)
        slope = max(0, 1 - max(0, distance - rim) / (reach - rim)) ** 1.6
        cone = SEA_FLOOR + (peak - SEA_FLOOR) * slope + 24 * slope * (1 - slope) * ridges(x, z)
        return cone - 50 * (1 - smoothstep(15, rim, distance))

    tile = Tile("island_42_volcano_tile_22", is_island=True, is_volcanic=True, tile_type=UNINHABITED, sea_floor_height=SEA_FLOOR - 1)
    tile.add_terrain(height, reach, 24, color=(62, 56, 54))
    square = [(-45, lake, -45), (45, lake, -45), (45, lake, 45), (-45, lake, 45)]
    Mesh().add_polygon(square, (255, 90, 10)).write("meshes/tiles/lava_lake.mesh")
    write_collision("meshes/tiles/lava_lake.phys", [[square[i] for i in (0, 1, 2, 0, 2, 3)]])
    tile.add("meshes", file_name="meshes/tiles/lava_lake.mesh", is_volcanic_additive=True)
    tile.add("physics_meshes", file_name="meshes/tiles/lava_lake.phys", physics_material_type=1)

    side, heightmap = 64, "graphics/volcano_heightmap.txtr"
    write_texture(heightmap, side, lambda i, j: (height(i * 1000 / side - 500, j * 1000 / side - 500) / peak,) * 3 + (1,))
    noise = Noise(side, 8, 42)
    write_texture("graphics/noise/fractal_noise_0.txtr", side, lambda i, j: (noise(i, j),) * 3 + (1,))
    tile.add("volcano_markers", (0, lake, 0), radius=40, height=40, heightmap_filename=heightmap,
             heightmap_size=(1000, peak, 1000), eruption_radius=1500)
    tile.write()


def make_fuel_station_vehicle(name, fluid=None):
    """A hollow box with a pipe port. A fuel station trades with its largest compartment.

    A station that sells `fluid` must start full, because the players pay for every refill.
    """
    cells = [(x, y, z) for x in range(-2, 3) for y in range(5) for z in range(-2, 3) if 2 in (abs(x), abs(y - 2), abs(z))]
    parts = [f'<c><o r="1,0,0,0,1,0,0,0,1"><vp x="{x}" y="{y}" z="{z}"/></o></c>' for x, y, z in cells
             if (x, y, z) != (-2, 2, 0)]
    parts.append('<c d="fluid_port"><o r="0,-1,0,1,0,0,0,0,1"><vp x="-2" y="2"/></o></c>')  # opens into the box
    if fluid is not None:
        parts.append(f'<c d="fluid_spawner"><o r="1,0,0,0,1,0,0,0,1" fluid_type="{fluid}"><vp y="1"/></o></c>')
    write(f"data/debris/{name}.xml", DECLARATION + '<vehicle data_version="3"><bodies><body unique_id="1"><components>\n' +
          "\n".join(parts) + "\n</components></body></bodies></vehicle>\n")


def make():
    models = make_models()
    make_start_island(models)
    make_small_islands(models)
    make_refinery(models)
    make_oil_rig(models)
    make_volcano()
    make_fuel_station_vehicle("fuel_station")
    for fluid in (DIESEL, JET_FUEL):
        make_fuel_station_vehicle(f"fuel_station_{fluid}", fluid)
