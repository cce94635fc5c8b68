// The figures of the queue.

this.callbacks('GetMultiplayerQueueTotalPlayers', 'GetMultiplayerQueueAverageWait', 'GetMultiplayerQueueYourWait');

this.onOpen = function () {
    this.Box.Figures.text = formatText('$MP_QUEUE_FIGURES', this.GetMultiplayerQueueTotalPlayers(),
        this.GetMultiplayerQueueAverageWait(), this.GetMultiplayerQueueYourWait());
};
