// The list of all items, in id order starting at 1: key, name, category and the non-zero properties. Ammunition for
// vehicle weapons has five kinds per caliber: kinetic, high explosive, fragmentation, armor piercing and incendiary.
#pragma once

// clang-format off
#define INVENTORY_ITEMS(row) \
    row(inventory_outfit_diving, "Diving Equipment", outfit, .full_amount = 100, .description = "Air for 20 minutes, down to 250 m") \
    row(inventory_outfit_firefighting, "Firefighting Outfit", outfit) \
    row(inventory_outfit_scuba, "Scuba Gear", outfit, .full_amount = 100, .description = "Air for 5 minutes, down to 50 m") \
    row(inventory_outfit_parachute, "Parachute", outfit, .full_count = 1, .flags = item_works_when_put_away) \
    row(inventory_outfit_arctic, "Thermal Clothing", outfit) \
    row(inventory_equipment_binoculars, "Binoculars", small) \
    row(inventory_equipment_cable, "Cable", large, .description = "[$[action_equipment_use]] Attach to a Cable Anchor") \
    row(inventory_equipment_compass, "Compass", small) \
    row(inventory_equipment_defibrillator, "Defibrillator", large, .full_count = 4) \
    row(inventory_equipment_fire_extinguisher, "Fire Extinguisher", large, .full_amount = 9, .duration = 30) \
    row(inventory_equipment_first_aid, "First Aid Kit", small, .full_count = 4, .stack_limit = 4) \
    row(inventory_equipment_flare, "Flare", small, .full_count = 4, .stack_limit = 4, .flags = item_used_up) \
    row(inventory_equipment_flaregun, "Flaregun", small, .full_count = 1) \
    row(inventory_equipment_flaregun_ammo, "Flaregun Ammo", small, .full_count = 4, .stack_limit = 4, .flags = item_used_up) \
    row(inventory_equipment_flashlight, "Flashlight", small, .full_amount = 100, .duration = 1800) \
    row(inventory_equipment_hose, "Hose", large) \
    row(inventory_equipment_night_vision_binoculars, "Night Vision Binoculars", small, .full_amount = 100, .duration = 1800) \
    row(inventory_equipment_oxygen_mask, "Oxygen Mask", small, .full_amount = 100) \
    row(inventory_equipment_radio, "Radio", small, .full_amount = 100, .duration = 1800) \
    row(inventory_equipment_radio_signal_locator, "Radio Signal Locator", large, .full_amount = 100, .duration = 1800, .description = "[$[action_equipment_use]] Switch on/off\nShows the signal of the nearest Transponder") \
    row(inventory_equipment_remote_control, "Remote Control Unit", small, .full_amount = 100, .duration = 1800) \
    row(inventory_equipment_rope, "Rope", large, .description = "[$[action_equipment_use]] Attach to a Rope Anchor\n[$[action_equipment_secondary]] Change length") \
    row(inventory_equipment_strobe_light, "Strobe Light", small, .full_amount = 100, .duration = 1800, .flags = item_works_when_put_away) \
    row(inventory_equipment_strobe_light_infrared, "Strobe Light (Infrared)", small, .full_amount = 100, .duration = 1800, .flags = item_works_when_put_away) \
    row(inventory_equipment_transponder, "Transponder", small, .full_amount = 100, .duration = 1800, .flags = item_works_when_put_away) \
    row(inventory_equipment_underwater_welding_torch, "Underwater Welding Torch", large, .full_amount = 100, .duration = 100, .description = "Hold [$[action_equipment_use]] to repair, or to join and cut drill rods") \
    row(inventory_equipment_welding_torch, "Welding Torch", large, .full_amount = 100, .duration = 100, .description = "Hold [$[action_equipment_use]] to repair, or to join and cut drill rods\nNot while you stand in water") \
    row(inventory_equipment_coal, "Coal", small) \
    row(inventory_outfit_hazmat, "Hazmat Outfit", outfit) \
    row(inventory_equipment_geiger_counter, "Radiation Detector", small, .full_amount = 100, .duration = 1800, .description = "[$[action_equipment_use]] Switch on/off") \
    row(inventory_equipment_c4, "C4", small, .full_count = 4, .stack_limit = 4, .flags = item_used_up, .description = "[$[action_equipment_use]] Place") \
    row(inventory_equipment_c4_detonator, "C4 Detonator", small, .description = "[$[action_equipment_use]] Detonate") \
    row(inventory_equipment_speargun, "Speargun", large, .full_count = 1, .description = "[$[action_equipment_use]] Fire\n[$[action_equipment_secondary]] Reload") \
    row(inventory_equipment_speargun_ammo, "Speargun Ammo", small, .full_count = 8, .stack_limit = 8, .flags = item_used_up, .description = "[$[action_equipment_use]] Load the speargun") \
    row(inventory_equipment_pistol, "Pistol", small, .full_count = 17, .description = "[$[action_equipment_use]] Fire\n[$[action_equipment_secondary]] Reload") \
    row(inventory_equipment_pistol_ammo, "Pistol Ammo", small, .full_count = 17, .stack_limit = 17, .flags = item_used_up, .description = "[$[action_equipment_use]] Load the pistol") \
    row(inventory_equipment_smg, "SMG", large, .full_count = 40, .description = "Hold [$[action_equipment_use]] to fire\n[$[action_equipment_secondary]] Reload") \
    row(inventory_equipment_smg_ammo, "SMG Ammo", small, .full_count = 40, .stack_limit = 40, .flags = item_used_up, .description = "[$[action_equipment_use]] Load the SMG") \
    row(inventory_equipment_rifle, "Rifle", large, .full_count = 30, .description = "Hold [$[action_equipment_use]] to fire\n[$[action_equipment_secondary]] Reload") \
    row(inventory_equipment_rifle_ammo, "Rifle Ammo", small, .full_count = 30, .stack_limit = 30, .flags = item_used_up, .description = "[$[action_equipment_use]] Load the rifle") \
    row(inventory_equipment_grenade, "Grenade", small, .full_count = 4, .stack_limit = 4, .flags = item_used_up, .description = "[$[action_equipment_use]] Throw") \
    row(inventory_equipment_shell_xs_k, "Machine Gun Ammo Box K", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_xs_he, "Machine Gun Ammo Box HE", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_xs_frag, "Machine Gun Ammo Box HE-FRAG", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_xs_ap, "Machine Gun Ammo Box AP", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_xs_i, "Machine Gun Ammo Box I", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_s_k, "Light Auto Ammo Box K", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_s_he, "Light Auto Ammo Box HE", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_s_frag, "Light Auto Ammo Box HE-FRAG", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_s_ap, "Light Auto Ammo Box AP", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_s_i, "Light Auto Ammo Box I", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_v_k, "Rotary Auto Ammo Box K", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_v_he, "Rotary Auto Ammo Box HE", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_v_frag, "Rotary Auto Ammo Box HE-FRAG", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_v_ap, "Rotary Auto Ammo Box AP", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_v_i, "Rotary Auto Ammo Box I", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_m_k, "Heavy Auto Ammo Box K", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_m_he, "Heavy Auto Ammo Box HE", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_m_frag, "Heavy Auto Ammo Box HE-FRAG", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_m_ap, "Heavy Auto Ammo Box AP", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_m_i, "Heavy Auto Ammo Box I", large, .full_count = 50, .stack_limit = 50, .flags = item_used_up) \
    row(inventory_equipment_shell_l_k, "Battle Shell K", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_l_he, "Battle Shell HE", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_l_frag, "Battle Shell HE-FRAG", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_l_ap, "Battle Shell AP", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_l_i, "Battle Shell I", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_xl_k, "Artillery Shell K", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_xl_he, "Artillery Shell HE", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_xl_frag, "Artillery Shell HE-FRAG", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_xl_ap, "Artillery Shell AP", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_shell_xl_i, "Artillery Shell I", large, .full_count = 1, .stack_limit = 1, .flags = item_used_up) \
    row(inventory_equipment_glowstick, "Glowstick", small, .full_count = 4, .stack_limit = 12, .flags = item_used_up | item_merges_by_color, .description = "[$[action_equipment_use]] Throw") \
    row(inventory_equipment_dog_whistle, "Dog Whistle", small, .description = "[$[action_equipment_use]] twice to call dogs\nHold [$[action_equipment_use]] to stop them") \
    row(inventory_outfit_wep_bomb_disposal, "bomb disposal", outfit) \
    row(inventory_outfit_wep_chest_rig, "chest rig", outfit) \
    row(inventory_outfit_wep_black_hawk_vest, "black hawk vest", outfit) \
    row(inventory_outfit_wep_plate_vest, "plate vest", outfit) \
    row(inventory_outfit_wep_armor_vest, "armor vest", outfit)
// clang-format on
