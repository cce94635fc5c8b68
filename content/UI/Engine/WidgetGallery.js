// Shows the larger components as the screens use them.

this.defaultFocus = this.Choices.Chooser;
this.Choices.Grid.items = ['a', 'b', 'x', 'y', 'ls', 'rs', 'dpad'].map(function (name, index) {
    return {icon: textureSource('UI/Engine/Glyphs/pad_' + name + '.tga'), label: name, isDimmed: index === 3};
});
this.Choices.Grid.selected = 1;
this.Choices.Story.text = new Array(6).join('Press ' + glyph('key_space') + ' or ' + glyph('pad_a') +
    ' over a pad to build a tower on it. ');

var graph = this.Scores.Graph;
graph.SetRangeX(0, 60);
graph.SetRangeY(0, 4000);
graph.SetRangeXMarkers(10, 5);
graph.SetLineColor(1, 0x2FB5A6);
for (var second = 0; second <= 60; second += 2)
    graph.AddLineData(1, second, second * second);
graph.AddLineOfInterestX(60, false, 'bottom', '1:00', '');
graph.SetLineOfInterestColor(0xFFDF00);
graph.AddLineOfInterestY(3000, true, 'left', '3000', '');
graph.AddPointOfInterest(30, 900, 'top', 'Wave 2', '');
graph.DrawGraph();
