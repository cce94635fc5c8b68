// Waits for the player's button, and then for the other player's.

this.ShowWaitingMessage = function () {
    this.Box.Prompt.text = '$WAITING_FOR_PLAYER';
    this.Box.Prompt.color = style.quiet;
};
