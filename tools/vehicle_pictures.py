#!/usr/bin/env python3
"""Draws the pictures that the editor shows beside the example vehicles, as rom/data/vehicles/NAME.png. A player loads
each vehicle in the editor and saves it, which draws the picture.
"""
import pathlib
import random
import re
import shutil
import sys
import tempfile
import time

from gallery import PROJECT, Program, read_arguments

VEHICLES = PROJECT / "rom/data/vehicles"
# The start island's workbenches and where the player stands: by the water, and on land.
BENCHES = [(True, "1.5 2.5 -44", "0 3 -43"), (False, "6 2.6 -12", "7.5 3 -12")]
NEW_FILE, CONFIRM = "pointer 348 330", "pointer 867 535"  # in the dialog for saving


def draw_pictures(build, root, names):
    port = random.randrange(30000, 59999)
    players, accounts = [root / "builder", root / "sailor"], ""
    for folder in players:
        folder.mkdir()
        visitor = Program(root / "account.log", build / "headless_client", port, folder, folder.name)  # needs no server
        accounts += '<id value="' + visitor.wait_for(r"account (\d+)")[1] + '"/>'
        visitor.stop()
    (root / "server_config.xml").write_text(f'<server_data port="{port}" infinite_resources="true">'
                                            f'<admins>{accounts}</admins></server_data>')
    server = Program(root / "server.log", build / "tidewright_server", "+server_dir", root, "+bind_ip", "127.0.0.1")
    try:
        server.wait_for("Server created")
        for folder, (is_afloat, bench, place) in zip(players, BENCHES):
            paths = [path for path in sorted(VEHICLES.glob("*.xml")) if (not names or path.stem in names) and
                     bool(re.search("boat|submarine", path.stem)) == is_afloat]
            player = Program(root / "player.log", build / "headless_client", port, folder, folder.name)
            try:
                player.wait_for("self ")
                draw_at_bench(player, folder, bench, place, paths)
            finally:
                player.stop()
    finally:
        server.stop()


def draw_at_bench(player, folder, bench, place, paths):
    def click(label):
        end = time.monotonic() + 60
        while not player.ask(f"click {label}", r"click .*: (.*)\n")[1].startswith("done"):
            if time.monotonic() > end:
                sys.exit(f"There is no \"{label}\" to click.")
            time.sleep(0.5)
        time.sleep(0.5)

    time.sleep(2)
    player.say("dress")
    while "Workbench" not in player.ask("prompt", r"prompt (.*)\n")[1]:
        player.say(f"go {place}")
        player.say(f"face {bench}")
        time.sleep(2)
    player.say("key e")
    for path in paths:
        for label in ("LOAD", "Example Vehicles", re.search(' title="([^"]*)"', path.read_text())[1]):
            click(label)
        player.ask(f"screenshot {folder / 'editor.png'}", "saved")  # Starts the renderer.
        click("SAVE")
        for command in (NEW_FILE, "button lmb", f"text {path.stem}", CONFIRM, "button lmb"):
            player.say(command)
            time.sleep(1)
        saved = []
        while not saved:
            time.sleep(0.5)
            saved = list(folder.rglob(f"{path.stem}.png"))
        shutil.copy(saved[0], VEHICLES / f"{path.stem}.png")
        print(VEHICLES / f"{path.stem}.png", flush=True)


if __name__ == "__main__":
    build_folder, wanted = read_arguments(__doc__)
    with tempfile.TemporaryDirectory(prefix="pictures-") as folder:
        draw_pictures(build_folder, pathlib.Path(folder), wanted)
