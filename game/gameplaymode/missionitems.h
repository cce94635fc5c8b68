#pragma once

struct MissionDescription;

// Replaces the active items and commanders by those of the player's choices and of the mission, which may be null.
void ActivateMissionItems(const MissionDescription* mission);

// Activates the commander that the player has chosen, and creates its special weapon. Kiosk mode has none.
void ActivateSelectedCommander();
