// The actions of the master key, each of which can be bought once.

var scene = this;

this.callbacks('GetAllActionDetails', 'GetGeneralDetails', 'OnPressedActionActivate');

function makeOffer(action) {
    return {
        icon: (action.alreadyactivated ? action.iconafter : action.iconbefore) || 'UI/Game/Images/key.tga',
        name: action.name,
        desc: [action.name[0] === '$' && translate(action.name + '_DESC'), // A plain text has no description.
            translate(action.alreadyactivated ? '$MASTER_KEY_SPENT' : '$MASTER_KEY_ONCE')].filter(Boolean).join(' '),
        cost: action.alreadyactivated ? 0 : action.cost,
        isOff: action.alreadyactivated,
        buy: function () { scene.OnPressedActionActivate(action.eventindex); }
    };
}

this.onOpen = function () {
    this.Pin.Box.open('$MASTER_KEY_TITLE', this.GetAllActionDetails().filter(Boolean).map(makeOffer), 1, 0);
};
