#pragma once

// Finds wrong names in the descriptions of towers, mobs, projectiles and events. Most of them would otherwise only show
// as something that does not turn, does not fire or cannot be seen, and the game would look for them in every frame.

class EventsSystem;

// Logs each mistake once, with the names of both sides. Call it when everything that a mission needs has loaded.
void ReportContentMistakes(const EventsSystem& missionEvents);
