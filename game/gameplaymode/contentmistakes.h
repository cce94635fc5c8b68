#pragma once

// Finds names of effects, projectiles, bones and animations (game/core/descriptions/names.h) that do not exist. Most of
// them would otherwise only show as something that does not turn, does not fire or cannot be seen, and the game would look
// for them in every frame.

class EventsSystem;

// Logs each mistake once, with the names of both sides. Call it when the mission and its blocks have loaded.
void ReportContentMistakes(const EventsSystem& missionEvents);
