// Lantern Station at dusk, behind all menus. It is drawn from shapes, so it is sharp in a window of any size.

var horizon = 500;
var dark = '#161A2B';

function glow(x, y, radius, color) {
    return {rect: [x - radius, y - radius, 2 * radius, 2 * radius], radius: radius, fill: color, soft: 1.6 * radius};
}

// The same numbers every time, from 0 to 1.
function makeRandom(seed) {
    return function () { return (seed = (seed * 16807) % 2147483647) / 2147483647; };
}

function dune(middle, halfWidth, top, bottom, color) {
    var points = [];
    for (var step = -12; step <= 12; ++step)
        points.push(middle + halfWidth * step / 12, top + (bottom - top) * step * step / 144);
    return {polygon: points, fill: color};
}

function mesa(x, width, height, color) {
    return {polygon: [x, horizon + 1, x + height * 0.5, horizon - height, x + width - height * 0.7, horizon - height,
        x + width, horizon + 1], fill: color};
}

function drawSky(left, top, width) {
    var random = makeRandom(77);
    var figures = [
        {rect: [left, top, width, 1 - top], fill: '#171A36'},
        {rect: [left, 0, width, 201], fill: '#171A36', fillEnd: '#2B2F55'},
        {rect: [left, 200, width, 171], fill: '#2B2F55', fillEnd: '#7A5068'},
        {rect: [left, 370, width, horizon - 369], fill: '#7A5068', fillEnd: '#E08A5B'}
    ];
    for (var i = 0; i < 260; ++i) {
        var x = random() * 2560 - 640;
        var y = random() * random() * 520 - 160;
        var size = 1 + random() * 1.6;
        // Behind the screens' titles, stars look like dots on the letters.
        if (x < 60 || x > 530 || y < 60 || y > 200)
            figures.push({rect: [x, y, size, size], radius: size / 2, fill: y < 200 ? '#EDEFF2B3' : '#EDEFF259'});
    }
    for (i = 0; i < 14; ++i) {
        figures.push({rect: [random() * 2200 - 560, 340 + random() * 110, 160 + random() * 260, 7], radius: 3,
            fill: '#F3B58A30', soft: 10});
    }
    figures.push(glow(700, horizon - 8, 56, '#FFC98A66'),
        {arc: [700, horizon, 34, -90, 90], fill: '#FFE2B0', stroke: '#FFE2B0'});
    return figures;
}

function drawLand(left, bottom, width) {
    var random = makeRandom(1234);
    var figures = [];
    for (var x = -700; x < 2000; x += 150 + random() * 200) {
        if (x < 380 || x > 760)
            figures.push(mesa(x, 150 + random() * 130, 14 + random() * 40, '#6B4560'));
    }
    figures.push({rect: [left, horizon, width, 120], fill: '#B9785F', fillEnd: '#4A3A55'},
        {rect: [left, horizon + 119, width, bottom - horizon - 119], fill: '#4A3A55', fillEnd: '#23233D'});
    for (var i = 0; i < 36; ++i) {
        var depth = random();
        figures.push({rect: [700 + (random() - 0.5) * (300 + 1800 * depth), horizon + 4 + depth * 90, 40 + 120 * random(),
            1 + depth], fill: '#F3E6CF2E'});
    }
    // The two in front reach below the edge of a tall window.
    figures.push(dune(-260, 700, 520, 660, '#43344F'), dune(1700, 640, 510, 660, '#43344F'),
        dune(980, 640, 536, 740, '#2A2640'), {rect: [left, 740, width, Math.max(bottom - 739, 0)], fill: '#1B1C30'},
        dune(180, 1175, 610, 900, '#1B1C30'), dune(1500, 1226, 640, 900, '#161727'));
    // Drifters on their way to the light.
    [[520, 598, 7], [566, 590, 6], [618, 579, 8], [668, 568, 5], [712, 560, 6]].forEach(function (drifter) {
        var x = drifter[0], y = drifter[1], size = drifter[2];
        figures.push({line: [x - size * 1.5, y + size, x - size, y - 2, x + size, y - 2, x + size * 1.5, y + size * 0.7],
                stroke: dark, strokeWidth: 1.5},
            {arc: [x, y, size, -100, 100], fill: '#8A3A68', stroke: '#8A3A68'},
            {rect: [x + size * 0.4, y - size * 0.5, 2, 2], fill: '#F7D7E6'});
    });
    return figures;
}

// The origin is at the foot of the beacon.
function drawStation() {
    var figures = [
        glow(0, -288, 60, '#9BE8FF55'),
        {polygon: [-38, 8, -17, -256, 17, -256, 38, 8], fill: '#232A42', fillEnd: dark},
        {polygon: [-38, 8, -17, -256, -10, -256, -25, 8], fill: '#7A506880'},
        {polygon: [-17, -244, -32, -264, 32, -264, 17, -244], fill: dark},
        {rect: [-17, -310, 34, 46], radius: 3, fill: '#D9F7FF', fillEnd: '#9BE8FF'},
        {rect: [-7, -310, 2, 46], fill: '#16304066'}, {rect: [6, -310, 2, 46], fill: '#16304066'},
        {line: [-31, -264, -31, -276, 31, -276, 31, -264], stroke: dark, strokeWidth: 2},
        {polygon: [-25, -309, 0, -334, 25, -309], fill: dark}, {rect: [-1, -356, 2, 26], fill: dark},
        {rect: [-30, -170, 60, 7], fill: dark}, {rect: [-37, -90, 74, 8], fill: dark},
        {polygon: [-128, 16, -120, -36, -30, -36, -30, 16], fill: dark},
        {polygon: [30, 16, 30, -56, 96, -56, 108, 16], fill: dark},
        {arc: [136, 10, 44, -90, 90], fill: dark, stroke: dark},
        {line: [80, -56, 80, -104], stroke: dark, strokeWidth: 2},
        {polygon: [81, -104, 104, -97, 81, -90], fill: style.accent},
        {polygon: [-206, 26, -198, -6, -174, -6, -166, 22], fill: dark},
        {rect: [-202, -24, 32, 19], radius: 5, fill: dark}, {line: [-198, -17, -228, -11], stroke: dark, strokeWidth: 5}
    ];
    [[-106, -22], [-86, -22], [-66, -22], [48, -40], [72, -40], [48, -16], [-3, -210], [-3, -134], [-3, -56], [132, -14]]
        .forEach(function (place) { figures.push({rect: [place[0], place[1], 7, 10], radius: 1, fill: '#F2A33C'}); });
    return figures;
}

this.hidesLevel = true;
this.Station.draw(drawStation());
this.Beams.draw([70, 46, 24].reduce(function (figures, spread) {
    return figures.concat({polygon: [0, -4, -1700, -2 * spread - 60, -1700, 2 * spread - 60, 0, 4], fill: '#9BE8FF0A'},
        {polygon: [0, -4, 1700, -2 * spread + 60, 1700, 2 * spread + 60, 0, 4], fill: '#9BE8FF0A'});
}, []));

this.adapt = function () {
    this.Sky.draw(drawSky(-screen.spareX, -screen.spareY, root.width));
    this.Land.draw(drawLand(-screen.spareX, 720 + screen.spareY, root.width));
};
screen.watch(this);
