// Covers the level while the game goes back to a checkpoint.

this.hidesLevel = true;
