// The chapters of the campaign that the scene was opened on.

var scene = this;
var list = this.Box.List;

this.callbacks('GetCampaignName', 'FindChaptersInCampaign', 'GetDefaultChapterId', 'SetDefaultChapterId', 'GetChapterId',
    'GetChapterName', 'GetChapterDesc', 'GetChapterSWF', 'OnPressedPlay');

list.onHighlight = function (index) { scene.Box.Text.text = scene.GetChapterDesc(uint(index)); };
list.onSelect = function (index) {
    scene.SetDefaultChapterId(list.items[index].id);
    scene.OnPressedPlay(list.items[index].id);
};

this.onOpen = function () {
    var chapters = [];
    for (var count = this.FindChaptersInCampaign(''); chapters.length < count;)
        chapters.push({id: this.GetChapterId(uint(chapters.length)), label: this.GetChapterName(uint(chapters.length))});
    this.Frame.subtitle = this.GetCampaignName('') || '';
    list.items = chapters;
    list.selected = indexOfId(chapters, this.GetDefaultChapterId());
    if (chapters.length > 0)
        this.defaultFocus = list.rowOf(list.selected);
};
