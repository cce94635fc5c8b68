// What can be built on an empty pad. On top of a boost tower, one entry sells that instead.

var scene = this;

this.callbacks('GetInitialFocus', 'GetAvailableTowers', 'GetTowerFigures', 'GetSaleRefund', 'OnOverButton',
    'OnPressedTowerBuild', 'OnPressedTowerSell');

function makeOffer(tower) {
    var isSale = tower.cost < 0;
    var figures = tower.ui_range > 0 && scene.GetTowerFigures(tower.type, 0);
    return {
        icon: isSale ? 'UI/Game/Images/sell.tga' : tower.icon,
        name: tower.label,
        desc: !isSale ? tower.desc : tower.can_enable ? '$SELL_DESC' : '$SELL_FORBIDDEN',
        cost: tower.cost,
        refund: isSale && tower.can_enable && scene.GetSaleRefund(false),
        isOff: !tower.can_enable,
        bars: figures && [tower.ui_damage, tower.ui_range, tower.ui_rof].map(function (value, row) {
            return [value, value, figures[row], figures[row]];
        }),
        highlight: function () { scene.OnOverButton(tower.type, 0); },
        buy: function () { isSale ? scene.OnPressedTowerSell() : scene.OnPressedTowerBuild(tower.type); }
    };
}

this.onOpen = function () {
    var towers = this.GetAvailableTowers();
    var isOnBoostTower = towers.length > 0 && towers[0].cost < 0;
    var last = towers.map(function (tower) { return tower.cost >= 0 && tower.type; }).indexOf(this.GetInitialFocus());
    // Without the last one built, the focus begins on the first weapon, and not on a boost tower or on the sale.
    var weapon = towers.map(function (tower) { return tower.ui_range > 0; }).indexOf(true);
    var first = last >= 0 ? last : Math.max(weapon, 0);
    var title = isOnBoostTower ? '$BUILD_ON_BOOST_TITLE' : '$BUILD_TITLE';
    this.Pin.Box.open(title, towers.map(makeOffer), towers.length > 4 ? 5 : 4, first);
};
