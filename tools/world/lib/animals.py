"""The addon that puts land animals on the islands of a new world."""

from world.lib.output import write
from world.lib.tile import Random
from world.lib.xml import DECLARATION, element, vector

CREATURE = 12  # component type
FOLDER = "data/missions/default_wildlife"
# Numbers in the table of src/wildlife/creatures/creature_definition.cpp.
BADGER, CHICKEN, COW, DOE, STAG, BEAGLE, FOX, GOAT, HARE, PIG, SHEEP, WILDCAT = 0, 4, 10, 14, 15, 18, 36, 38, 43, 53, 58, 60


def choose_spots(ground, count, reach, seed, lowest, highest=1000, is_allowed=lambda x, z: True):
    """Returns random points on dry ground of the given heights."""
    random, spots = Random(seed), []
    for _ in range(10000):
        if len(spots) == count:
            break
        x, z = round(random(-reach, reach), 1), round(random(-reach, reach), 1)
        if lowest <= ground(x, z) <= highest and is_allowed(x, z):
            spots.append((x, round(ground(x, z), 2), z))
    return spots


class Wildlife:
    def __init__(self):
        self.locations = []
        self.count = 0

    def add_herds(self, tile, ground, reach, species, homes=()):
        """Puts a herd of each species on the tile's grass, or at its home (x, z). `species` maps them to the herds' sizes."""
        components = []
        for species_id, size in species.items():
            spots = [(x, z) for x, _, z in choose_spots(ground, 1, reach, 100 + species_id, 2.5)]
            for x, z in [dict(homes)[species_id]] if species_id in dict(homes) else spots:
                random = Random(species_id)
                for _ in range(size):
                    at = (round(x + random(-5, 5), 1), round(z + random(-5, 5), 1))
                    self.count += 1
                    components.append(element("c", {"id": self.count, "component_type": CREATURE, "creature_type": species_id}, [
                        vector("spawn_local_offset", (at[0], round(ground(*at) + 0.3, 2), at[1]))]))
        attributes = {"id": len(self.locations) + 1, "name": "Animals", "tile": f"data/tiles/{tile.name}.xml",
                      "is_env_mod": True, "env_mod_spawn_num": "0"}
        self.locations.append(element("l", attributes, [element("components", {}, components)]))

    def write(self):
        counters = {"location_id_counter": len(self.locations), "component_id_counter": self.count}
        write(f"{FOLDER}/playlist.xml", DECLARATION + element("playlist", {"name": "Wildlife"}, [
            element("locations", counters, [element("locations", {}, self.locations)])]) + "\n")
        write(f"{FOLDER}/script.lua", "-- The playlist alone puts animals on the islands of a new world.\n")
