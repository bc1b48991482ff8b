"""Particle definitions."""

from world.lib.output import write
from world.lib.xml import element


def write_particles(name, **values):
    """Writes a particle definition. Speeds are in meters per tick (1/60 s); omitted values keep their defaults."""
    attributes = {key: str(value).lower() if isinstance(value, bool) else f"{value:.4g}"
                  for key, value in values.items() if not isinstance(value, tuple)}
    children = [element(key, {axis: f"{component:.4g}" for axis, component in
                              zip("rgba" if key.startswith("color") else "xyz", value)})
                for key, value in values.items() if isinstance(value, tuple)]
    write(f"graphics/particles/{name}.xml", (element("definition", attributes, children) + "\n").encode())


def smoke(name, grey, seconds, size, up=0.03, **more):
    """Writes particles that rise, grow, drift with the wind and get lighter."""
    write_particles(name, **{
        "lifetime": seconds, "lifetime_variation": seconds / 4, "velocity_damping": 0.98, "wind_factor": 0.02,
        "scale_start": size / 4, "scale_end": size, "velocity_base": (0, up, 0),
        "velocity_variation": (up / 3, up / 3, up / 3), "color_start": (grey, grey, grey),
        "color_end": (grey // 2 + 100, grey // 2 + 100, grey // 2 + 100), "color_variation": (0, 0, 0, 12), **more})


def spray(name, color, seconds, size, speed, **more):
    """Writes particles that are thrown up and fall back."""
    write_particles(name, **{
        "lifetime": seconds, "lifetime_variation": seconds / 4, "velocity_damping": 0.99, "wind_factor": 0.002,
        "scale_start": size, "scale_end": size / 2, "velocity_base": (0, speed, 0),
        "velocity_variation": (speed / 2, speed / 2, speed / 2), "velocity_acceleration": (0, -0.0027, 0),
        "color_start": color, "color_end": color, "color_variation": (0, 0, 0, 16), **more})


def blaze(name, seconds, size, up=0.02, **more):
    """Writes particles that glow and then darken."""
    write_particles(name, **{
        "lifetime": seconds, "lifetime_variation": seconds / 3, "velocity_damping": 0.97, "wind_factor": 0.01,
        "is_fire": True, "scale_start": size, "scale_end": size / 5, "velocity_base": (0, up, 0),
        "velocity_variation": (up, up / 2, up), "color_start": (255, 210, 120), "color_end": (190, 50, 20), **more})


def make():
    water, foam, blood = (200, 220, 230), (235, 242, 245), (130, 12, 10)

    blaze("fire", 0.8, 0.6)
    blaze("explosion", 0.6, 3, 0.1)
    blaze("main_explosion", 1.2, 8, 0.2)
    blaze("main_explosion_fire_plume", 2.5, 5, 0.35)
    blaze("weapon_muzzle_blast", 0.15, 0.8, 0.2)
    blaze("flare", 0.5, 0.3)
    blaze("flare_launch", 0.4, 0.5, 0.15)
    blaze("flash", 0.3, 4, 0.05, color_start=(255, 250, 235), color_end=(255, 220, 160))

    smoke("exhaust", 90, 2.5, 0.8)
    smoke("exhaust_damage_1", 35, 4, 1.4)
    smoke("exhaust_strip", 110, 2, 0.6, is_strip=True, strip_threshold=0.5)
    smoke("exhaust_damage_1_strip", 40, 3, 1, is_strip=True, strip_threshold=0.5)
    smoke("tyre_smoke", 200, 1.5, 1.2, 0.01)
    smoke("vehicle_impact_smoke", 150, 1.5, 1)
    smoke("vehicle_damage", 60, 2, 0.9)
    smoke("main_explosion_smoke", 45, 9, 12, 0.08)
    smoke("main_explosion_smoke_plume", 55, 12, 9, 0.25)
    smoke("steam", 235, 2, 1.2, 0.04)
    smoke("coal_dust", 25, 2, 0.8, 0.01)
    smoke("darkness", 0, 3, 2, 0.002)
    smoke("ash", 70, 8, 0.08, -0.01, wind_factor=0.05)
    smoke("volcanic_ash_lite", 80, 15, 6, 0.1)
    smoke("volcanic_smoke", 40, 25, 30, 0.3)
    smoke("volcanic_steam", 225, 10, 12, 0.15)

    spray("splash", foam, 0.8, 0.4, 0.06)
    spray("big_splash", foam, 2, 2, 0.2)
    spray("vehicle_impact_splash", foam, 1.2, 0.9, 0.1)
    spray("main_explosion_splash", foam, 4, 5, 0.45)
    spray("door_spray", water, 0.6, 0.25, 0.03)
    spray("water_jet_strip", water, 1.5, 0.3, 0.02, is_strip=True)
    spray("shark_blood", blood, 3, 0.8, 0.01, velocity_acceleration=(0, 0, 0), velocity_damping=0.95)
    spray("player_blood", blood, 0.8, 0.08, 0.04)
    spray("player_blood_splash", blood, 0.6, 0.2, 0.05)
    spray("player_blood_splash_underwater", blood, 3, 0.5, 0.01, velocity_acceleration=(0, 0, 0), velocity_damping=0.94)
    spray("sparks", (255, 200, 90), 0.7, 0.04, 0.09, is_dissolve=False)
    spray("lava_splash", (255, 110, 20), 2.5, 1.2, 0.2, is_fire=True)
    spray("lava_splash_small", (255, 120, 30), 1.2, 0.4, 0.1, is_fire=True)
