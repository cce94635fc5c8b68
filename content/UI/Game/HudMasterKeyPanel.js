// The actions of the master key, each of which can be bought once, and the mission so far.

var scene = this;

this.callbacks('GetAllActionDetails', 'GetGeneralDetails', 'OnPressedActionActivate');

function makeOffer(action) {
    return {
        icon: (action.alreadyactivated ? action.iconafter : action.iconbefore) || 'UI/Game/Images/key.tga',
        name: action.name,
        desc: [translate(action.name + '_DESC'),
            translate(action.alreadyactivated ? '$MASTER_KEY_SPENT' : '$MASTER_KEY_ONCE')].join(' ').trim(),
        cost: action.alreadyactivated ? 0 : action.cost,
        isOff: action.alreadyactivated,
        buy: function () { scene.OnPressedActionActivate(action.eventindex); }
    };
}

function addReport(shop, details) {
    var table = shop.add({type: 'Table', x: 12, y: shop.panel.height, width: shop.width - 24, rowHeight: 24,
        columns: [{}, {width: 184, align: 'end'}], rows: [
            ['$MASTER_KEY_MISSION', details.missionname],
            ['$MASTER_KEY_BUILT', details.numtowersbuilt],
            ['$MASTER_KEY_UPGRADED', details.numtowersupgraded],
            ['$MASTER_KEY_FREE_PADS', details.buildspacesavailable + ' / ' + details.buildspacestotal],
            ['$MASTER_KEY_DESTROYED', details.aliensdestroyedtotal],
            ['$MASTER_KEY_ESCAPED', details.aliensescapedtotal],
            ['$MASTER_KEY_COMMANDER', details.commandername],
            ['$MASTER_KEY_WEAPON', details.specialweaponname || '$NONE']
        ]});
    shop.panel.resize(shop.width, table.y + table.height + 12);
}

this.onOpen = function () {
    var details = this.GetGeneralDetails();
    this.Pin.Box.open('$MASTER_KEY_TITLE', this.GetAllActionDetails().filter(Boolean).map(makeOffer), 1, 0);
    if (details.missionname !== undefined)
        addReport(this.Pin.Box, details);
};
