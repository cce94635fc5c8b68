// {type: 'Encyclopedia'}: a grid of pictures, and the page of the highlighted one.
define('Encyclopedia', {
    create: function () {
        sceneOf(this).callbacks('GetEntries');
        this.grid = this.add({type: 'Panel', x: 64, y: 112, width: 464, height: 512})
            .add({type: 'IconGrid', x: 24, y: 24, width: 416, columns: 4, cellHeight: 110});
        this.page = this.add({type: 'Panel', x: 544, y: 112, width: 672, height: 512, children: [
            {type: 'shape', draw: [{rect: [24, 24, 200, 200], radius: 6, fill: '#66727E', fillEnd: '#26323D'}]},
            {type: 'text', name: 'Name', x: 248, y: 20, width: 400, size: 28, bold: true, color: style.ink},
            {type: 'text', name: 'Type', x: 248, y: 60, width: 400, size: 16, wrap: true, color: style.accent},
            {type: 'text', name: 'Text', x: 248, width: 400, size: 16, wrap: true, color: style.ink},
            {type: 'image', name: 'Picture', x: 28, y: 28, width: 192, height: 192},
            {type: 'Table', name: 'Figures', x: 24, y: 256, width: 624, rowHeight: 56},
            {name: 'Extras', x: 24, y: 256}
        ]});
    },

    // `showFigures(entry, table, extras)` fills the lower half of the page.
    open: function (showFigures) {
        var scene = sceneOf(this);
        var entries = scene.GetEntries();
        var page = this.page;
        this.grid.columns = Math.max(4, Math.ceil(entries.length / 4));
        this.grid.items = entries.map(function (entry) { return {icon: textureSource(entry.icon), label: entry.name}; });
        this.grid.onHighlight = this.grid.onSelect = function (index) {
            var entry = entries[index];
            this.selected = index;
            page.Name.text = entry.name;
            page.Type.text = entry.type;
            page.Text.text = entry.text;
            page.Text.y = page.Type.y + Math.ceil(page.Type.textHeight) + 12;
            page.Picture.source = textureSource(entry.icon);
            page.Extras.clear();
            showFigures(entry, page.Figures, page.Extras);
        };
        if (entries.length > 0) {
            scene.defaultFocus = this.grid.buttons[0];
            this.grid.onHighlight(0);
        }
    }
});
