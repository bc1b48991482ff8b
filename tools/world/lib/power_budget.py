"""What the machines make, store and use. Every definition takes these numbers from here.

Charge is in kJ, so a consumer that draws 0.001 in a tick is rated at 60 W. The consumers' draws are constants of the
program (see docs/power.md); what stores and makes the charge has to fit them:

    a lamp or a gyro 60 W, a monitor or a camera 30 W, the instruments 6 W, a radar screen 300 W, a winch 600 W,
    a starting jet engine 6 kW, a radar sensor 6 or 12 kW, a velocity pivot at full speed 38 kW

On a shaft, a part of inertia m at w revolutions per second holds m * w * w / 2 units of work, each worth SHAFT_KJ.
With this value no propeller turns an engine's power into more thrust power. The program has it, too (charge_per_work).
"""

TICKS_PER_SECOND = 60
SHAFT_KJ = 0.01


def per_tick(kilowatts):
    return round(kilowatts / TICKS_PER_SECOND, 6)


# A lithium battery holds 110 Wh/kg.
BATTERY_KJ_PER_KG = 400
BATTERY_KG = {"battery_small": 4, "battery_large": 60}
BATTERY_KJ = {name: mass * BATTERY_KJ_PER_KG for name, mass in BATTERY_KG.items()}

# Rated kilowatts: of a generator at 20 revolutions per second or more, of a solar panel of 0.56 square meters at noon.
GENERATOR_KW = {"generator_small": 1.5, "generator_large": 40}
SOLAR_KW = 0.1
MOTOR_KW = {"motor_small": 3, "motor_large": 40}

# What an engine's starter draws in a tick, in kJ, is this x the missing speed, of at most 5 revolutions per second,
# x the engine's inertia / 10. It has to pay for turning a load.
STARTER_KJ = round(10 * 5 * SHAFT_KJ / 0.75, 6)

# Engines. A definition's force is 2,000 times its inertia, and an engine gains a tenth of its missing speed in a tick.
ENGINE_INERTIA = {"engine": 10, "engine_diesel": 40}
ENGINE_KW = {name: 25 * inertia for name, inertia in ENGINE_INERTIA.items()} # with a limit of 20 revolutions per second
ENGINE_FORCE = {name: 2000 * inertia for name, inertia in ENGINE_INERTIA.items()}


def torque_for(kilowatts, speed):
    """Returns the work per revolution per second and tick."""
    return kilowatts / (speed * SHAFT_KJ * TICKS_PER_SECOND)


# A cylinder of a modular engine at 20 revolutions per second. Its torque is a fiftieth of its force.
CYLINDER_KW = 48
CYLINDER_FORCE = round(torque_for(CYLINDER_KW, 20) * 50)

# The work of 10 liters of steam in a piston or turbine, and the heat of a fuel rod.
STEAM_KJ = 1650
FUEL_ROD_KW = 2000
