// The next level of a tower, the auras of the boost tower below it, and selling.

var scene = this;

this.callbacks('GetInitialFocus', 'GetSellEnabled', 'GetAvailableUpgrades', 'GetShowSellBoth', 'GetCurrentBoostAura',
    'GetCurrentTowerType', 'GetCurrentTowerUpgrade', 'GetTowerFigures', 'GetSaleRefund', 'OnOverButton', 'OnPressedTowerUpgrade',
    'OnPressedTowerSell');

// The game sends 14 values for each. A negative level marks an aura, and this label a tower at its last level.
function isLastLevel(values) { return values[13] === '$UPGRADE_UNAVAILABLE'; }

// The arguments of each StatBar, for the tower as it is and for its next level. The last level comes without bars.
function makeBars(values) {
    var now = scene.GetTowerFigures(scene.GetCurrentTowerType(), scene.GetCurrentTowerUpgrade());
    var next = scene.GetTowerFigures(values[0], values[1]);
    return [0, 1, 2].map(function (row) {
        return isLastLevel(values) ? [now[3 + row], now[3 + row], now[row], now[row]] :
            [values[7 + row], values[10 + row], now[row], next[row]];
    });
}

function makeUpgrade(values) {
    var type = values[0];
    var level = values[1];
    var isLast = isLastLevel(values);
    var isChosen = level < 0 && type === scene.GetCurrentBoostAura();
    return {
        icon: values[5],
        title: level < 0 ? values[2] : isLast ? values[13] : formatText('$UPGRADE_TO_LEVEL', level + 1),
        name: isLast || isChosen ? values[2] : values[13],
        desc: level < 0 && !isChosen ? formatText('$OFFER_AURA', translate(values[3])) : values[3],
        cost: values[4],
        isChosen: isChosen,
        isOff: isLast || isChosen,
        bars: level >= 0 && makeBars(values),
        figures: level < 0 && scene.GetTowerFigures(type, level),
        highlight: function () { scene.OnOverButton(type, level); },
        buy: function () { scene.OnPressedTowerUpgrade(type, level); }
    };
}

function makeSale(name, desc, sellsBoth) {
    var isAllowed = scene.GetSellEnabled();
    return {
        icon: 'UI/Game/Images/sell.tga',
        name: name,
        desc: isAllowed ? desc : '$SELL_FORBIDDEN',
        refund: isAllowed && scene.GetSaleRefund(sellsBoth),
        isOff: !isAllowed,
        highlight: function () { scene.OnOverButton(scene.GetCurrentTowerType() || '', scene.GetCurrentTowerUpgrade() || 0); },
        buy: function () { scene.OnPressedTowerSell(sellsBoth); }
    };
}

this.onOpen = function () {
    var values = this.GetAvailableUpgrades();
    var offers = [];
    for (var at = 0; at < values.length; at += 14)
        offers.push(makeUpgrade(values.slice(at, at + 14)));
    var title = '$UPGRADE_TITLE';
    if (this.GetCurrentTowerType()) {
        var type = game.GetAllTowerTypes().filter(function (each) { return each.towertype === scene.GetCurrentTowerType(); })[0];
        if (type)
            title = formatText('$UPGRADE_TITLE_LEVEL', translate(type.name), this.GetCurrentTowerUpgrade() + 1);
        offers.push(makeSale('$SELL', '$SELL_DESC', false));
    }
    if (this.GetShowSellBoth())
        offers.push(makeSale('$SELL_BOTH', '$SELL_BOTH_DESC', true));
    // Whatever is highlighted, the panel tells what the tower achieves now, and a power what it would achieve.
    var upgrade = offers.filter(function (offer) { return offer.bars; })[0];
    offers.forEach(function (offer) {
        offer.bars = offer.bars || upgrade && upgrade.bars.map(function (bar, row) {
            return [bar[0], bar[0], bar[2], offer.figures ? offer.figures[row] : bar[2]];
        });
    });
    this.Pin.Box.open(title, offers, 1, 0);
};
