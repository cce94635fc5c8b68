// Resources and power cores. The game sends them every other frame, so nothing is redrawn unless it changed.

var box = this.Pin.Box;
var purses = [];
var cores = {total: 0, housed: -1, lost: 0};

function hexagon(x, y, radius, color) {
    var side = radius * 0.87;
    return {polygon: [x, y - radius, x + side, y - radius / 2, x + side, y + radius / 2, x, y + radius,
        x - side, y + radius / 2, x - side, y - radius / 2], fill: color};
}

function makePurses(count) {
    var height = 48 / count;
    box.Purses.clear();
    purses = (count === 1 ? [style.resource] : style.players).map(function (color, index) {
        var y = 32 + index * height;
        var radius = count === 1 ? 11 : 8;
        box.Purses.add({type: 'shape', draw: [hexagon(26, y + height / 2, radius, color),
            hexagon(26, y + height / 2, radius / 2, '#10161C80')]});
        return {field: box.Purses.add({type: 'text', x: 40, y: y, width: 100, height: height,
            bold: true, align: 'end', verticalAlign: 'center', color: style.ink})};
    });
}

function showResources(count, index, amount) {
    if (purses.length !== count)
        makePurses(count);
    if (purses[index].amount !== amount) {
        purses[index].amount = amount;
        fitText(purses[index].field, formatNumber(amount), count === 1 ? 26 : 18);
    }
}

this.SetResourceCount = function (amount) { showResources(1, 0, amount); };
this.SetCoopResourceCount = function (player, amount) { showResources(2, player === 2 ? 1 : 0, amount); };

this.DoBonusFlash = function () {
    box.Flash.alpha = 1;
    box.Flash.tween({alpha: 0}, 0.8);
};

this.SetNumTotalCores = function (total) {
    if (total !== cores.total)
        cores = {total: total, housed: -1, lost: 0};
};

function makeCount(count, label, color) {
    return '<font color="' + color + '"><font size="16"><b>' + count + '</b></font> ' + translate(label) + '</font>';
}

// One pip for each core: lit in the housing, amber while it is out on the road, and red once it is lost. The numbers
// below have the same colours.
this.SetCoreStatus = function (housed, lost) {
    if (housed === cores.housed && lost === cores.lost)
        return;
    cores.housed = housed;
    cores.lost = lost;
    var away = cores.total - housed - lost;
    box.Cores.text = [makeCount(housed, '$HUD_CORES_HOME', style.core),
        away > 0 && makeCount(away, '$HUD_CORES_AWAY', style.players[1]),
        lost > 0 && makeCount(lost, '$HUD_CORES_LOST', style.warning)].filter(Boolean).join('  ');
    var columns = Math.max(Math.min(cores.total, 12), Math.ceil(cores.total / 2));
    var step = Math.min(164 / columns, 20);
    var pips = [];
    for (var i = 0; i < Math.min(cores.total, 200); ++i) {
        var pip = {rect: [i % columns * step, Math.floor(i / columns) * 15, step * 0.72, 12], radius: 4};
        if (i >= cores.total - lost)
            pip.stroke = style.warning;
        else
            pip.fill = i < housed ? style.core : style.players[1];
        pips.push(pip);
    }
    box.Pips.draw(pips);
};
