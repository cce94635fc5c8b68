// Three questions and a remark, which the game stores as one text with a line for each.

var scene = this;
var box = this.Box;
var questions = ['$SURVEY_FUN', '$SURVEY_CLEAR', '$SURVEY_AGAIN'];

var choosers = questions.map(function (question, index) {
    box.add({type: 'text', x: 24, y: 80 + 96 * index, size: 16, color: style.ink, text: question});
    return box.add({type: 'Tabs', x: 24, y: 108 + 96 * index, width: 592,
        items: ['$NO', '$SURVEY_SOMEWHAT', '$YES'], selected: 1});
});

this.callbacks('SaveAndClose');
this.defaultFocus = choosers[0];

box.Send.onClick = function () {
    this.enabled = false;
    scene.SaveAndClose(choosers.map(function (chooser, index) {
        return translate(questions[index]) + ' ' + translate(chooser.items[chooser.selected]);
    }).concat(translate('$SURVEY_REMARKS') + ' ' + box.Remarks.text).join('\n'));
};
