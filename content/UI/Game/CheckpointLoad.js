// Covers the level while the game goes back to a checkpoint, of which the first is the start.

this.hidesLevel = true;
this.ShowRestart = function () { this.Message.text = '$LOADING_RESTART'; };
