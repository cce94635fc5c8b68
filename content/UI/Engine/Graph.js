// {type: 'Graph', width, height, labelSize}: lines over time, which the game's TimelineGraph drives. Its size is
// that of the plot; labels stand outside it. Nothing shows before DrawGraph.

function clamp(value) { return Math.max(0, Math.min(value || 0, 1)); }

function withAlpha(color, alpha) { return '#' + (0x1000000 + color).toString(16).slice(-6) + alpha; }

// The same hue at full brightness, which can be read on a dark panel.
global.brighten = function (color) {
    var channels = [color >> 16 & 255, color >> 8 & 255, color & 255];
    var factor = 255 / Math.max(channels[0], channels[1], channels[2], 1);
    return channels.reduce(function (bright, channel) { return bright << 8 | Math.floor(channel * factor); }, 0);
};

define('Graph', {
    labelSize: 12,
    interestColor: 0xFFFFFF,
    pointColor: 0xFFFFFF,
    create: function () {
        this.rangeX = [0, 1];
        this.rangeY = [0, 1];
        this.markersX = this.markersY = [0, 0];
        this.markerSizes = [6, 3];
        this.lines = []; // The last one lies on top.
        this.ClearLinesOfInterest();
        this.plot = this.add({type: 'shape'});
        this.labels = this.add({});
        this.pictures = this.add({});
    },

    SetRangeX: function (from, to) { this.rangeX = [from, to]; },
    SetRangeY: function (from, to) { this.rangeY = [from, to]; },
    SetRangeXMarkers: function (major, minor) { this.markersX = [major, minor]; },
    SetRangeYMarkers: function (major, minor) { this.markersY = [major, minor]; },
    SetAxisMarkerSize: function (major, minor) { this.markerSizes = [major, minor]; },
    ClearLineData: function (id) { this.getLine(id).points = []; },
    SetLineColor: function (id, color) { this.getLine(id).color = brighten(color); },
    AddLineData: function (id, x, y) {
        var line = this.getLine(id);
        if (line.points.length === 0)
            this.lines.push(this.lines.splice(this.lines.indexOf(line), 1)[0]);
        line.points.push(x, y);
    },
    ClearLinesOfInterest: function () {
        this.interests = [];
        this.points = [];
    },
    SetLineOfInterestColor: function (color) { this.interestColor = color; },
    AddLineOfInterestX: function (x, isLine, side, label, image) {
        // Each axis reaches its outermost mark, although the line may be shorter.
        this.rangeX[1] = Math.max(this.rangeX[1], x);
        this.interests.push({x: x, isLine: isLine, label: label, image: image, color: this.interestColor});
    },
    AddLineOfInterestY: function (y, isLine, side, label, image) {
        this.rangeY[0] = Math.min(this.rangeY[0], y);
        this.interests.push({y: y, isLine: isLine, isRight: side === 'right', label: label, image: image,
            color: this.interestColor});
    },
    SetPointOfInterestColor: function (color) { this.pointColor = color; },
    AddPointOfInterest: function (x, y, side, label, image) {
        this.points.push({x: x, y: y, isBelow: side === 'bottom', label: label, image: image, color: this.pointColor});
    },

    DrawGraph: function () {
        var figures = [{line: [0, 0, 0, this.height, this.width, this.height], stroke: '#FFFFFF40'}];
        this.labels.clear();
        this.pictures.clear();
        this.drawMarkers(figures);
        this.drawInterests(figures);
        this.lines.forEach(function (line) { this.drawLine(figures, line); }, this);
        this.points.forEach(function (point) { this.drawPoint(figures, point); }, this);
        this.plot.draw(figures);
    },

    getLine: function (id) {
        var line = this.lines.filter(function (each) { return each.id === id; })[0];
        if (!line)
            this.lines.push(line = {id: id, points: [], color: 0xFFFFFF});
        return line;
    },
    toX: function (x) { return this.width * clamp((x - this.rangeX[0]) / (this.rangeX[1] - this.rangeX[0])); },
    toY: function (y) { return this.height * clamp((this.rangeY[1] - y) / (this.rangeY[1] - this.rangeY[0])); },

    drawMarkers: function (figures) {
        // Marks that would stand closer than 8 units are left out.
        function forEachMark(range, step, length, draw) {
            if (!(step > 0 && (range[1] - range[0]) / step <= length / 8))
                return;
            for (var at = Math.ceil(range[0] / step) * step; at <= range[1]; at += step)
                draw(at);
        }
        var graph = this;
        this.markerSizes.forEach(function (size, kind) {
            forEachMark(graph.rangeX, graph.markersX[kind], graph.width, function (x) {
                figures.push({rect: [graph.toX(x), graph.height - size / 2, 1, size / 2], fill: '#FFFFFF40'});
            });
            forEachMark(graph.rangeY, graph.markersY[kind], graph.height, function (y) {
                figures.push({rect: [0, graph.toY(y), size / 2, 1], fill: '#FFFFFF40'});
            });
        });
    },

    addLabel: function (text, x, y, align, color) {
        this.labels.add({type: 'text', x: x - {start: 0, center: 40, end: 80}[align], y: y - 10, width: 80, height: 20,
            size: this.labelSize, align: align, verticalAlign: 'center', color: color,
            text: /^\d+$/.test(text) ? formatNumber(text) : text});
    },
    addPicture: function (name, x, y) {
        var side = this.labelSize * 1.75;
        this.pictures.add({type: 'image', x: x - side / 2, y: y - side / 2, width: side, height: side,
            source: textureSource(name)});
    },

    drawInterests: function (figures) {
        var taken = []; // a label that would cover an earlier one is left out
        var gap = this.labelSize;
        this.interests.forEach(function (mark) {
            var isOnX = 'x' in mark;
            var x = isOnX ? this.toX(mark.x) : mark.isRight ? this.width + gap : -6;
            var y = isOnX ? this.height + gap : this.toY(mark.y);
            if (mark.isLine && !mark.image) {
                figures.push({rect: isOnX ? [x - 1, 0, 2, this.height] : [0, y - 1, this.width, 2],
                    fill: withAlpha(mark.color, '40')});
            }
            if (mark.image) // It keeps clear of the labels below the plot.
                this.addPicture(mark.image, x, isOnX ? y : Math.min(y, this.height - this.labelSize));
            var isCovered = taken.some(function (other) {
                return Math.abs(other.x - x) < (isOnX ? 3 * gap : 1) && Math.abs(other.y - y) < gap;
            });
            if (mark.label && !isCovered) {
                taken.push({x: x, y: y});
                this.addLabel(mark.label, x, y, isOnX ? 'center' : mark.isRight ? 'start' : 'end',
                    mark.isLine ? mark.color : style.quiet);
            }
        }, this);
    },

    drawLine: function (figures, line) {
        var points = line.points.map(function (value, index) {
            return index % 2 ? this.toY(value) : this.toX(value);
        }, this);
        if (points.length >= 4)
            figures.push({line: points, stroke: line.color, strokeWidth: 2});
        if (points.length >= 2) {
            figures.push({rect: [points[points.length - 2] - 3, points[points.length - 1] - 3, 6, 6], radius: 3,
                fill: line.color});
        }
    },

    drawPoint: function (figures, point) {
        var x = this.toX(point.x);
        var y = this.toY(point.y);
        var beside = y + this.labelSize * (point.isBelow ? 1.4 : -1.4);
        figures.push({rect: [x - 3, y - 3, 6, 6], radius: 3, fill: point.color});
        if (point.image) // It keeps clear of the labels on the left.
            this.addPicture(point.image, Math.max(x, this.labelSize / 2), beside);
        else if (point.label)
            this.addLabel(point.label, x, beside, 'center', point.color);
    }
});
