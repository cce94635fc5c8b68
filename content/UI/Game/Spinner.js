// {type: 'Spinner'}: a turning ring of 24 units around its place, for as long as something loads.
define('Spinner', {
    create: function () {
        this.add({type: 'shape', draw: [{arc: [0, 0, 10, 0, 360], stroke: '#FFFFFF26', strokeWidth: 3},
            {arc: [0, 0, 10, 0, 100], stroke: style.accent, strokeWidth: 3}]});
        this.onFrame = function () { this.rotation = (this.rotation + 6) % 360; };
    }
});
