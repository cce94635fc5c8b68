// Shows every component as the screens use it.

this.Loadout.Missions.items = [
    {label: 'Landfall', detail: '12,400'},
    {label: 'Two Roads', detail: '9,850'},
    {label: 'Night Watch', detail: '–'},
    {label: 'Salt Gate', detail: '–'},
    {label: 'The long way around the old harbour wall', detail: '–'},
    {label: 'Breakwater', detail: '–'},
    {label: 'Low Tide', detail: '–'},
    {label: 'Undertow', detail: '–'},
    {label: 'Last Light', detail: '–'}
];
this.Loadout.Missions.selected = 1;

var settings = this.Settings;
['Music', 'Effects'].forEach(function (name) {
    settings[name].onChange = function (value) { settings[name + 'Value'].text = value + ' %'; };
    settings[name].onChange(settings[name].value);
});
