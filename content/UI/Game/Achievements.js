// The achievements, those that are earned first, in pages of ten.

var box = this.Box;
var pageSize = 10;
var entries = [];

this.callbacks('GetEntries');

function addCard(entry, index) {
    box.Cards.add({x: index % 2 * 560, y: Math.floor(index / 2) * 84, children: [
        {type: 'shape', draw: [{rect: [0, 0, 544, 76], radius: style.radius, fill: entry.achieved ? '#1D4544' : style.control}]},
        {type: 'text', x: 88, y: 14, width: 360, size: 18, bold: true, color: style.ink, text: entry.name},
        {type: 'text', x: 88, y: 42, width: 444, size: 15, color: style.quiet, text: entry.text},
        {type: 'text', x: 432, y: 16, width: 96, size: 14, bold: true, align: 'end', color: style.accent,
            text: entry.achieved ? '$ACHIEVEMENT_EARNED' : ''},
        {type: 'image', x: 8, y: 6, width: 64, height: 64, alpha: entry.achieved ? 1 : 0.35, source: textureSource(entry.icon)}
    ]});
}

box.Pages.onChange = function (page) {
    box.Cards.clear();
    entries.slice(page * pageSize, (page + 1) * pageSize).forEach(addCard);
};

this.onOpen = function () {
    var all = this.GetEntries();
    var earned = all.filter(function (entry) { return entry.achieved; });
    var pages = [];
    entries = earned.concat(all.filter(function (entry) { return !entry.achieved; }));
    while (pages.length * pageSize < entries.length)
        pages.push(formatText('$PAGE_NUMBER', pages.length + 1));
    this.Frame.subtitle = formatText('$ACHIEVEMENTS_EARNED', earned.length, all.length);
    box.Pages.items = pages;
    box.Pages.visible = pages.length > 1;
    box.Pages.onChange(0);
};
