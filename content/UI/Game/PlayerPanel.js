// What the panels of one player share: their place at the side of the window, and how they offer things for sale.

var panelWidth = 344;
var innerWidth = panelWidth - 32;

// The scene's children Pin and Pin.Box go to the left, or to the right for the second of two players.
global.makePlayerPanel = function (scene) {
    scene.SetPinPosition = function (place) {
        scene.Pin.place = place;
        scene.Pin.Box.x = place === 9 ? 1264 - scene.Pin.Box.width : 16;
        scene.Pin.Box.y = place === 9 ? 200 : 120; // below the scores of two players, or above the special weapon
        screen.changed(); // The prompts name this player's buttons.
    };
};

// {type: 'StatBar', width, label}: a figure, and what an upgrade would make of it. The bar compares the towers
// as they are described, from 0 to 100, and the figure also counts items and boosts.
define('StatBar', {
    label: '',
    create: function (description) {
        this.add({type: 'text', width: 100, height: 18, size: 13, verticalAlign: 'center', color: style.quiet,
            text: description.label});
        this.bar = this.add({type: 'shape', x: 104, y: 6});
        this.figure = this.add({type: 'text', x: this.width - 96, width: 96, height: 18, size: 13, bold: true, align: 'end',
            verticalAlign: 'center', color: style.ink});
    },
    show: function (before, after, figureBefore, figureAfter) {
        var width = this.width - 200;
        function part(value, color) { return {rect: [0, 0, Math.max(width * value / 100, 6), 6], radius: 3, fill: color}; }
        function round(value) { return value.toFixed(value < 10 ? 1 : 0); }
        this.bar.draw([part(100, '#FFFFFF26'), part(after, style.resource), part(Math.min(before, after), style.accent)]);
        this.figure.text = round(figureBefore) + (round(figureAfter) === round(figureBefore) ? '' :
            ' <font color="' + style.resource + '">→ ' + round(figureAfter) + '</font>');
    }
});

// One offer in a row of its own. It has the members of an IconButton, and a title.
defineControl('OfferRow', {
    create: function () {
        this.face = this.add({type: 'shape'});
        this.heading = this.add({type: 'text', x: 52, width: this.width - 120, height: this.height, size: 15, bold: true,
            verticalAlign: 'center', color: style.ink});
        this.caption = this.add({type: 'text', x: this.width - 72, width: 60, height: this.height, size: 15, bold: true,
            align: 'end', verticalAlign: 'center'});
        this.picture = this.add({type: 'image', x: 4, y: 2, width: this.height - 4, height: this.height - 4});
        this.enabled = true;
        this.paint();
    },
    set icon(source) { this.picture.source = source; },
    set title(text) { this.heading.text = text; },
    set label(text) { this.caption.text = text; },
    set labelColor(color) { this.caption.color = color; },
    set isDimmed(isDimmed) { this.picture.alpha = this.heading.alpha = isDimmed ? 0.45 : 1; },
    paint: function () {
        this.face.draw([{rect: [0, 0, this.width, this.height], radius: style.radius,
            fill: this.isLit ? style.controlLit : style.control, stroke: this.isLit ? style.accent : style.control,
            strokeWidth: 2}]);
    },
    activate: function () { this.onClick(); }
});

// {type: 'Shop'}: a panel of offers, with the details of the highlighted one below them. An offer has
//     icon, name, desc, buy()  and perhaps: title, cost, refund, isOff, isChosen (the player has it already), bars (the
//     arguments of each StatBar), highlight().
// Buying closes the scene. What the player cannot afford is dimmed, and refuses.
define('Shop', {
    create: function () {
        var scene = sceneOf(this);
        this.width = panelWidth;
        this.offers = [];
        this.buttons = [];
        this.resources = Infinity; // until the game tells, so that the prices do not flash red
        this.panel = this.add({type: 'Panel', width: panelWidth, height: 200});
        this.heading = this.add({type: 'text', x: 16, y: 10, width: 200, height: 28, size: 18, bold: true,
            verticalAlign: 'center', color: style.ink});
        this.add({type: 'Prompts', x: 200, y: 12, width: 128, align: 'end', items: [['back', '$CLOSE']]});
        this.details = this.add({x: 16, children: [
            {type: 'text', name: 'Name', width: innerWidth, size: 16, bold: true, color: style.ink},
            {type: 'text', name: 'Text', y: 22, width: innerWidth, size: 14, wrap: true, color: style.quiet},
            {name: 'Bars', children: ['$STAT_DAMAGE', '$STAT_RANGE', '$STAT_RATE'].map(function (label, index) {
                return {type: 'StatBar', y: 18 * index, width: innerWidth, label: label};
            })}
        ]});

        makePlayerPanel(scene);
        scene.callbacks('SetCursorPosition', 'SetCursorRectangle', 'RefusePrice');
        scene.gamePressesFocus = true;
        scene.SetResources = this.setResources.bind(this);
        scene.onClickBeside = function () {
            var lit = getFocus(style.mousePlayer);
            if (this.mouseX < 0 || this.mouseX > panelWidth || this.mouseY < 0 || this.mouseY > this.panel.height)
                scene.Close();
            else if (this.mouseY < this.details.y && sceneOf(lit) === scene)
                lit.trigger(); // The click fell between two offers.
        }.bind(this);
    },

    // The offers stand in a grid of icons, or in rows if there is one column.
    open: function (title, offers, columns, firstIndex) {
        var scene = sceneOf(this);
        // More rows than these would not fit into the window.
        if (offers.length > (columns > 1 ? 6 * columns : 9))
            columns = Math.max(4, Math.ceil(offers.length / 6));
        var grid = this.add({type: 'IconGrid', x: 16, y: 46, width: innerWidth, columns: columns,
            cellHeight: columns > 1 ? 76 : 44, onSelect: this.buy.bind(this), onHighlight: this.describe.bind(this)});
        this.heading.text = title;
        this.offers = offers;
        grid.items = offers.map(function (offer) {
            var price = offer.refund ? '+' + formatNumber(offer.refund) : offer.cost > 0 ? formatNumber(offer.cost) : '';
            var item = {icon: textureSource(offer.icon), sound: '', label: offer.isChosen ? '$OFFER_CHOSEN' : price};
            return columns > 1 ? item : Object.assign(item, {type: 'OfferRow', title: offer.title || offer.name});
        });
        this.buttons = grid.buttons;
        this.showPrices();
        this.details.y = grid.y + grid.height + 12;
        this.makeRoomForDetails();

        // The game hides the cursor while the mouse steers the camera.
        scene.SetCursorRectangle(num(0), num(0), num(root.width), num(root.height));
        var first = scene.defaultFocus = this.buttons[firstIndex];
        if (!first)
            return;
        this.describe(firstIndex);
        if (scene.isFor(style.mousePlayer))
            input.restMouse();
        if (input.device === 'keyboard') {
            var middle = first.toStage(first.width / 2, first.height / 2);
            scene.SetCursorPosition(num(middle.x), num(middle.y));
        }
    },

    // The panel keeps one size, whichever offer is highlighted.
    makeRoomForDetails: function () {
        var text = this.details.Text;
        var height = this.offers.reduce(function (tallest, offer) {
            text.text = offer.desc;
            return Math.max(tallest, Math.ceil(text.textHeight));
        }, 0);
        var hasBars = this.offers.some(function (offer) { return offer.bars; });
        this.details.Bars.y = text.y + height + 6;
        this.details.Bars.visible = false;
        this.panel.resize(panelWidth, this.details.y + this.details.Bars.y + (hasBars ? 66 : 6));
        this.y = Math.min(this.y, 712 - this.panel.height);
    },

    describe: function (index) {
        var offer = this.offers[index];
        this.details.Name.text = offer.name;
        this.details.Text.text = offer.desc;
        this.details.Bars.visible = !!offer.bars;
        (offer.bars || []).forEach(function (bar, row) {
            this.details.Bars.children[row].show(bar[0], bar[1], bar[2], bar[3]);
        }, this);
        if (offer.highlight)
            offer.highlight();
    },

    canBuy: function (offer) { return !offer.isOff && !(offer.cost > this.resources); },

    buy: function (index) {
        var offer = this.offers[index];
        if (offer.isOff)
            return playSound('UI_action_fails');
        if (!this.canBuy(offer))
            return sceneOf(this).RefusePrice();
        playSound('UI_selection');
        sceneOf(this).Close();
        offer.buy();
    },

    setResources: function (resources) {
        if (Math.floor(resources) === this.resources)
            return;
        this.resources = Math.floor(resources);
        this.showPrices();
    },

    showPrices: function () {
        this.buttons.forEach(function (button, index) {
            var offer = this.offers[index];
            var isActive = this.canBuy(offer) || offer.isChosen;
            button.isDimmed = !isActive;
            button.labelColor = offer.isChosen ? style.accent : isActive ? style.resource : offer.isOff ? style.quiet :
                style.warning;
        }, this);
    }
});
