#pragma once

// Ends a visitor's game on a show floor. It signals the show-control device that the option "osc" names, writes
// the program's running time to "trailer_time.txt" in the working folder, and opens the survey screen.
void BeginSurvey();
