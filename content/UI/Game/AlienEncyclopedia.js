// Every kind of drifter, from the weakest to the strongest.

this.onOpen = function () {
    this.Book.open(function (mob, table) {
        table.columns = [{}, {width: 120, align: 'end'}];
        table.rows = [['$ROW_HEALTH', mob.health], ['$ROW_SPEED', mob.speed], ['$ROW_CORES', mob.cores],
            ['$ROW_REWARD', mob.reward]].map(function (row) { return [row[0], formatNumber(row[1])]; });
    });
};
