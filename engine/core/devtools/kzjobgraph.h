#pragma once

class KZJobProfiler;

// Draws the jobs of the last frame on the screen, one row for each thread. Call it from End Frame.
void KZDrawJobGraph(const KZJobProfiler& profiler);
