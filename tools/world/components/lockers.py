"""Equipment lockers (type 32): an empty one for each item class, and a stocked one for each item."""

from world.lib.definition import ORIGIN, SPECIALIST_EQUIPMENT, component, electric, span
from world.lib.items import ITEMS as ITEM_SHAPES, place
from world.lib.mesh import DARK, PAINT, Mesh

SMALL, LARGE, OUTFIT = 1, 2, 3
# The size of a locker in voxels, by item class.
CELLS = {SMALL: [ORIGIN], LARGE: span((0, 0, -1), (0, 0, 1)), OUTFIT: span((-1, 0, -1), (1, 0, 1))}

# In the order of the item ids from 1, as in item_list.h; a test checks that the two agree.
ITEMS = [
    ("inventory_outfit_diving", "Diving Equipment", OUTFIT),
    ("inventory_outfit_firefighting", "Firefighting Outfit", OUTFIT),
    ("inventory_outfit_scuba", "Scuba Gear", OUTFIT),
    ("inventory_outfit_parachute", "Parachute", OUTFIT),
    ("inventory_outfit_arctic", "Thermal Clothing", OUTFIT),
    ("inventory_equipment_binoculars", "Binoculars", SMALL),
    ("inventory_equipment_cable", "Cable", LARGE),
    ("inventory_equipment_compass", "Compass", SMALL),
    ("inventory_equipment_defibrillator", "Defibrillator", LARGE),
    ("inventory_equipment_fire_extinguisher", "Fire Extinguisher", LARGE),
    ("inventory_equipment_first_aid", "First Aid Kit", SMALL),
    ("inventory_equipment_flare", "Flare", SMALL),
    ("inventory_equipment_flaregun", "Flaregun", SMALL),
    ("inventory_equipment_flaregun_ammo", "Flaregun Ammo", SMALL),
    ("inventory_equipment_flashlight", "Flashlight", SMALL),
    ("inventory_equipment_hose", "Hose", LARGE),
    ("inventory_equipment_night_vision_binoculars", "Night Vision Binoculars", SMALL),
    ("inventory_equipment_oxygen_mask", "Oxygen Mask", SMALL),
    ("inventory_equipment_radio", "Radio", SMALL),
    ("inventory_equipment_radio_signal_locator", "Radio Signal Locator", LARGE),
    ("inventory_equipment_remote_control", "Remote Control Unit", SMALL),
    ("inventory_equipment_rope", "Rope", LARGE),
    ("inventory_equipment_strobe_light", "Strobe Light", SMALL),
    ("inventory_equipment_strobe_light_infrared", "Strobe Light (Infrared)", SMALL),
    ("inventory_equipment_transponder", "Transponder", SMALL),
    ("inventory_equipment_underwater_welding_torch", "Underwater Welding Torch", LARGE),
    ("inventory_equipment_welding_torch", "Welding Torch", LARGE),
    ("inventory_equipment_coal", "Coal", SMALL),
    ("inventory_outfit_hazmat", "Hazmat Outfit", OUTFIT),
    ("inventory_equipment_geiger_counter", "Radiation Detector", SMALL),
    ("inventory_equipment_c4", "C4", SMALL),
    ("inventory_equipment_c4_detonator", "C4 Detonator", SMALL),
    ("inventory_equipment_speargun", "Speargun", LARGE),
    ("inventory_equipment_speargun_ammo", "Speargun Ammo", SMALL),
    ("inventory_equipment_pistol", "Pistol", SMALL),
    ("inventory_equipment_pistol_ammo", "Pistol Ammo", SMALL),
    ("inventory_equipment_smg", "SMG", LARGE),
    ("inventory_equipment_smg_ammo", "SMG Ammo", SMALL),
    ("inventory_equipment_rifle", "Rifle", LARGE),
    ("inventory_equipment_rifle_ammo", "Rifle Ammo", SMALL),
    ("inventory_equipment_grenade", "Grenade", SMALL),
    ("inventory_equipment_shell_xs_k", "Machine Gun Ammo Box K", LARGE),
    ("inventory_equipment_shell_xs_he", "Machine Gun Ammo Box HE", LARGE),
    ("inventory_equipment_shell_xs_frag", "Machine Gun Ammo Box HE-FRAG", LARGE),
    ("inventory_equipment_shell_xs_ap", "Machine Gun Ammo Box AP", LARGE),
    ("inventory_equipment_shell_xs_i", "Machine Gun Ammo Box I", LARGE),
    ("inventory_equipment_shell_s_k", "Light Auto Ammo Box K", LARGE),
    ("inventory_equipment_shell_s_he", "Light Auto Ammo Box HE", LARGE),
    ("inventory_equipment_shell_s_frag", "Light Auto Ammo Box HE-FRAG", LARGE),
    ("inventory_equipment_shell_s_ap", "Light Auto Ammo Box AP", LARGE),
    ("inventory_equipment_shell_s_i", "Light Auto Ammo Box I", LARGE),
    ("inventory_equipment_shell_v_k", "Rotary Auto Ammo Box K", LARGE),
    ("inventory_equipment_shell_v_he", "Rotary Auto Ammo Box HE", LARGE),
    ("inventory_equipment_shell_v_frag", "Rotary Auto Ammo Box HE-FRAG", LARGE),
    ("inventory_equipment_shell_v_ap", "Rotary Auto Ammo Box AP", LARGE),
    ("inventory_equipment_shell_v_i", "Rotary Auto Ammo Box I", LARGE),
    ("inventory_equipment_shell_m_k", "Heavy Auto Ammo Box K", LARGE),
    ("inventory_equipment_shell_m_he", "Heavy Auto Ammo Box HE", LARGE),
    ("inventory_equipment_shell_m_frag", "Heavy Auto Ammo Box HE-FRAG", LARGE),
    ("inventory_equipment_shell_m_ap", "Heavy Auto Ammo Box AP", LARGE),
    ("inventory_equipment_shell_m_i", "Heavy Auto Ammo Box I", LARGE),
    ("inventory_equipment_shell_l_k", "Battle Shell K", LARGE),
    ("inventory_equipment_shell_l_he", "Battle Shell HE", LARGE),
    ("inventory_equipment_shell_l_frag", "Battle Shell HE-FRAG", LARGE),
    ("inventory_equipment_shell_l_ap", "Battle Shell AP", LARGE),
    ("inventory_equipment_shell_l_i", "Battle Shell I", LARGE),
    ("inventory_equipment_shell_xl_k", "Artillery Shell K", LARGE),
    ("inventory_equipment_shell_xl_he", "Artillery Shell HE", LARGE),
    ("inventory_equipment_shell_xl_frag", "Artillery Shell HE-FRAG", LARGE),
    ("inventory_equipment_shell_xl_ap", "Artillery Shell AP", LARGE),
    ("inventory_equipment_shell_xl_i", "Artillery Shell I", LARGE),
    ("inventory_equipment_glowstick", "Glowstick", SMALL),
    ("inventory_equipment_dog_whistle", "Dog Whistle", SMALL),
    ("inventory_outfit_wep_bomb_disposal", "Bomb disposal", OUTFIT),
    ("inventory_outfit_wep_chest_rig", "Chest rig", OUTFIT),
    ("inventory_outfit_wep_black_hawk_vest", "Black hawk vest", OUTFIT),
    ("inventory_outfit_wep_plate_vest", "Plate vest", OUTFIT),
    ("inventory_outfit_wep_armor_vest", "Armor vest", OUTFIT),
]

# The meshes of stored items, as named in definition_meshes.cpp. Those of outfits are made with the characters.
ITEM_MESHES = """
    equipment_binoculars equipment_cable equipment_compass equipment_defibrillator equipment_fire_extinguisher
    equipment_first_aid equipment_flare equipment_flaregun equipment_flaregun_ammo equipment_flashlight
    equipment_hose equipment_night_vision_binoculars equipment_oxygen_mask equipment_radio
    equipment_radio_signal_locator equipment_remote_control equipment_rope equipment_strobe equipment_transponder
    equipment_underwater_welding_torch equipment_welding_torch equipment_coal equipment_geiger_counter equipment_c4
    equipment_c4_detonator equipment_speargun equipment_speargun_ammo equipment_pistol equipment_pistol_ammo
    equipment_smg equipment_smg_ammo equipment_rifle equipment_rifle_ammo equipment_grenade equipment_glowstick
    equipment_whistle equipment_speargun_unloaded
    equipment_shell_xs equipment_shell_s equipment_shell_v equipment_shell_m equipment_shell_l equipment_shell_xl
""".split()

# What an item's title doesn't tell. How long a full tank lasts and how deep the outfit protects its wearer, as in
# survival.cpp, and the mask's breaths, as in equipment_use.cpp.
DETAILS = {"inventory_outfit_diving": ", with air for 20 minutes, down to 250 m",
           "inventory_outfit_scuba": ", with air for 5 minutes, down to 50 m",
           "inventory_equipment_oxygen_mask": ", with ten breaths, each for 10 seconds under water",
           "inventory_equipment_welding_torch": ", to repair torn hulls and damaged parts",
           "inventory_equipment_underwater_welding_torch": ", to repair torn hulls and damaged parts, also under water"}

TAGS = {"inventory_equipment_c4": "bomb,explosive,mine,torpedo,warhead",
        "inventory_equipment_first_aid": "medkit",
        "inventory_equipment_radio": "walkie talkie",
        "inventory_equipment_speargun": "harpoon",
        "inventory_equipment_underwater_welding_torch": "welder,toolbox,wrench",
        "inventory_equipment_welding_torch": "welder,toolbox,wrench"}
STORAGE = "storage,cupboard,shelf,container"

# By caliber: the price of a Kinetic round, and the rounds in a locker. Other rounds cost twice as much.
SHELLS = {"xs": (1, 50), "s": (1, 50), "v": (2, 50), "m": (5, 50), "l": (50, 1), "xl": (100, 1)}


def locker(name, title, description, item_class, item, value, **rest):
    cells = CELLS[item_class]
    x, _, z = (0.25 * extent + 0.125 for extent in cells[-1])
    tray = Mesh().add_box((-x, -0.125, -z), (x, -0.08, z), PAINT).add_box((-x + 0.02, -0.08, -z + 0.02),
                                                                         (x - 0.02, -0.07, z - 0.02), DARK)
    tray_path = f"meshes/component_locker_{item_class}.mesh"
    tray.write(tray_path)
    component(name, title, description, type=32, category=SPECIALIST_EQUIPMENT, mass=len(cells), value=value, cells=cells,
              nodes=[electric("Not needed. A locker works without power.")], mesh=tray_path, watertight=False,
              inventory_class=item_class, inventory_default_item=item, **rest)


def make():
    locker("inventory_small", "Small Equipment Locker", "Holds one small item. It is empty at first.", SMALL, 0, 10, tags=STORAGE)
    locker("inventory_large", "Large Equipment Locker", "Holds one large item. It is empty at first.", LARGE, 0, 20, tags=STORAGE)
    locker("inventory_outfit", "Outfit Locker", "Holds one outfit. It is empty at first.", OUTFIT, 0, 30, tags="wardrobe")
    for item, (name, title, item_class) in enumerate(ITEMS, 1):
        # The vehicle's first spawn pays for coal and ammunition, and the refund for what is left of them.
        is_bulk = name == "inventory_equipment_coal" or "_shell_" in name
        description = f"A locker stocked with: {title}{DETAILS.get(name, '')}. It is full again when the vehicle returns to its workbench."
        if item_class == OUTFIT:
            description += " To take the outfit off, select it and press [$[action_equipment_drop]]."
        if "_shell_" in name:
            caliber, kind = name.split("_")[-2:]
            price, rounds = SHELLS[caliber]
            description += f" It holds {rounds} rounds." if rounds > 1 else " It holds one shell."
            description += f" The ammunition costs ${price * rounds * (1 if kind == 'k' else 2)} more."
        if name == "inventory_equipment_c4":
            description += " A charge that sticks to a vehicle weighs 25 kg. The C4 Detonator sets it off."
        locker(name, title, description, item_class, item, (10 if is_bulk else 50) * item_class,
               **({"tags": TAGS[name]} if name in TAGS else {}))
    for name in ITEM_MESHES:
        is_shell = "_shell_" in name  # made standing; this lays it down
        place(ITEM_SHAPES[name.removeprefix("equipment_")], is_shell).write(f"meshes/component_inventory_{name}.mesh")
