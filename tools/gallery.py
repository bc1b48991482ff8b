#!/usr/bin/env python3
"""Saves screenshots of what a player on a real server sees, as images/gallery/NAME.png in a build folder."""
import argparse
import pathlib
import random
import re
import subprocess
import sys
import tempfile
import time

PROJECT = pathlib.Path(__file__).resolve().parent.parent
NOON, EVENING, NIGHT = 0.5, 0.76, 0.02
CLEAR, FRESH, RAIN, FOG, STORM = (0, 0, 0.1), (0, 0, 0.3), (0.1, 0.8, 0.3), (0.9, 0, 0.05), (0.2, 1, 0.8)
FLARE = 57

ADDON = """
function onCustomCommand(message, peer, is_admin, is_auth, command, a, b, c, d, e, f)
    a, b, c, d = tonumber(a), tonumber(b), tonumber(c), tonumber(d)
    if command == "?weather" then
        server.setWeather(a, b, c)
    elseif command == "?object" then
        server.spawnObject(matrix.translation(a, b, c), d)
    elseif command == "?fire" then
        server.spawnFire(matrix.translation(a, b, c), d, 1, true, false, 0, 0)
    end
end
"""

# Name, time of day, weather, where the player stands, what they look at, and commands of headless_client before.
SCENES = [
    ("start_noon", NOON, CLEAR, (12, 3, 8), (-2, 4, -40), ()),
    ("start_yard", NOON, CLEAR, (32, 3, -18), (-10, 5, 30), ()),
    ("start_evening", EVENING, CLEAR, (2, 3, -22), (12, 3, -60), ()),
    ("start_night", NIGHT, CLEAR, (12, 3, 2), (-6, 4, 16), ()),
    ("shade_noon", NOON, CLEAR, (40, 3, 18), (40, 2, 28), ("spawn ROOM 40 2.2 28",)),
    ("shade_evening", EVENING, CLEAR, (40, 3, 18), (40, 2, 28), ()),
    ("hill", NOON, CLEAR, (-40, 30, 170), (0, 5, 0), ()),
    ("shore_from_sea", NOON, FRESH, (60, 1, -130), (0, 12, 40), ()),
    ("shore_from_below", NOON, CLEAR, (20, -5, -75), (0, -4, -40), ()),
    ("lamps_from_below", NIGHT, CLEAR, (0, -15, -200), (0, 6, 12), ()),
    ("rain", NOON, RAIN, (20, 3, -5), (0, 4, -45), ()),
    ("fog", NOON, FOG, (20, 3, -5), (0, 4, -45), ()),
    ("storm", NOON, STORM, (0, 3, -50), (60, 4, -160), ()),
    ("flare_night", NIGHT, CLEAR, (25, 3, 30), (0, 3, 55), ("say ?object 5 3 50 57",)),
    ("fire_night", NIGHT, CLEAR, (0, 3, 40), (-25, 3, 55), ("say ?fire -25 2.5 55 10",)),
]
PAD, BERTH = (21, 5, -5), (7.25, 1, -50)  # of the start island's workbenches


def read_arguments(description):
    """Returns the build folder and the names of the wanted pictures, which are all if there are none."""
    parser = argparse.ArgumentParser(description=description)
    parser.add_argument("build", metavar="BUILD_FOLDER", nargs="?", type=pathlib.Path, default=PROJECT / "build/release",
                        help="holds tidewright_server and headless_client; by default build/release")
    parser.add_argument("names", metavar="NAME", nargs="*", help="a picture to take, without .png; by default all")
    arguments = parser.parse_args()
    for program in ("tidewright_server", "headless_client"):
        if not (arguments.build / program).is_file():
            parser.error(f"{arguments.build} has no {program}")
    return arguments.build.resolve(), arguments.names


class Program:
    def __init__(self, log, *command):
        self.log = log
        with open(log, "wb") as output:
            self.process = subprocess.Popen([str(word) for word in command], cwd=PROJECT, stdin=subprocess.PIPE,
                                            stdout=output, stderr=subprocess.STDOUT, text=True)

    def say(self, line):
        self.process.stdin.write(line + "\n")
        self.process.stdin.flush()

    def wait_for(self, pattern, seconds=120, start=0):
        end = time.monotonic() + seconds
        while True:
            text = self.log.read_text(errors="replace")
            match = re.search(pattern, text[start:])
            if match:
                return match
            if self.process.poll() is not None or time.monotonic() > end:
                sys.exit(f"No \"{pattern}\" in the output of {self.process.args[0]}:\n{text[-2000:]}")
            time.sleep(0.05)

    def ask(self, line, pattern, seconds=120):
        start = len(self.log.read_text(errors="replace"))
        self.say(line)
        return self.wait_for(pattern, seconds, start)

    def stop(self):
        self.process.terminate()
        try:
            self.process.wait(60)
        except subprocess.TimeoutExpired:
            self.process.kill()


def write_room(path):
    """Writes a white room of 6 x 3 x 6 m that is open to two sides."""
    cells = [(x, y, z) for x in range(-12, 13) for y in range(13) for z in range(-12, 13) if y in (0, 12) or z == 12 or x == -12]
    parts = "".join(f'<c d="01_block"><o r="1,0,0,0,1,0,0,0,1" bc="FFFFFF"><vp x="{x}" y="{y}" z="{z}"/></o></c>' for x, y, z in cells)
    path.write_text(f'<vehicle data_version="3"><bodies><body unique_id="1"><components>{parts}</components></body></bodies></vehicle>')


def take_pictures(build, root, names):
    pictures = build / "images/gallery"
    pictures.mkdir(parents=True, exist_ok=True)
    addon = root / "data/missions/gallery"
    addon.mkdir(parents=True)
    (addon / "playlist.xml").write_text('<playlist name="Gallery"/>')
    (addon / "script.lua").write_text(ADDON)
    port = random.randrange(30000, 59999)
    client = (build / "headless_client", port, root / "player", "Ada")
    (root / "player").mkdir()
    visitor = Program(root / "account.log", *client)  # An account needs no server.
    account = visitor.wait_for(r"account (\d+)")[1]
    visitor.stop()
    (root / "server_config.xml").write_text(
        f'<server_data port="{port}" seed="3" override_time="true" override_weather="true" override_wind="true" '
        'infinite_resources="true" infinite_fuel="true" infinite_batteries="true" '
        'cleanup_vehicle="true">'
        '<playlists><path path="data/missions/gallery"/><path path="rom/data/missions/default_wildlife"/></playlists>'
        f'<admins><id value="{account}"/></admins></server_data>')
    programs = []
    try:
        server = Program(root / "server.log", build / "tidewright_server", "+server_dir", root, "+bind_ip", "127.0.0.1")
        programs.append(server)
        server.wait_for("Server created")
        player = Program(root / "player.log", *client)
        programs.append(player)
        player.wait_for("self ")
        time.sleep(2)
        player.say("dress")
        time.sleep(20)  # until the first messages have gone
        room = root / "room.xml"
        write_room(room)

        def take(name, time_of_day, weather, place, target, actions):
            if names and name not in names:
                return
            player.say(f"time {time_of_day}")
            player.say("say ?weather {} {} {}".format(*weather))
            player.say("go {} {} {}".format(*place))
            for action in actions:
                player.say(action.replace("ROOM", str(room)))
            time.sleep(30 if weather == STORM else 6)  # The waves grow slowly.
            player.say("go {} {} {}".format(*place))
            player.say("face {} {} {}".format(*target))
            time.sleep(1)
            player.ask(f"screenshot {pictures / name}.png", "saved")
            print(pictures / f"{name}.png", flush=True)

        for scene in SCENES:
            take(*scene)
        for path in sorted((PROJECT / "rom/data/vehicles").glob("*.xml")):
            is_submarine = path.stem == "submarine"
            if (names and path.stem not in names and not (is_submarine and "inside_hold" in names) or
                    path.stem == "train"):  # It needs a track.
                continue
            is_afloat = re.search("boat|ship|submarine", path.stem)
            vehicle = player.ask("spawn {}{} {} {} {}".format(path, "@" if is_afloat else "", *(BERTH if is_afloat else PAD)),
                                 r"vehicle (\d+) has come")[1]
            take(path.stem, NOON, CLEAR, (2.7, 3, -55.2) if is_afloat else (33, 3, 8), BERTH if is_afloat else (21, 3, -5), ())
            if is_submarine:
                inside, seat = (player.ask(f"part {vehicle} 0 {y} {z}", r"part is at ([-\d]\S*) (\S+) (\S+)").groups()
                                for y, z in ((13, -1), (8, 1)))
                take("inside_hold", NOON, CLEAR, inside, seat, ())
            player.ask(f"despawn {vehicle}", f"vehicle {vehicle} has gone")
    finally:
        for program in reversed(programs):
            program.stop()


if __name__ == "__main__":
    build_folder, wanted = read_arguments(__doc__)
    with tempfile.TemporaryDirectory(prefix="gallery-") as folder:
        take_pictures(build_folder, pathlib.Path(folder), wanted)
