import { api, apiList, engine } from '../js/api.js';
import { button, choice, element, field, group, heading, notify, row, spinner, toggle } from '../js/dom.js';
import { lookUp, text } from '../js/texts.js';
import { View } from '../js/View.js';

// A preference is a switch unless its row says otherwise. It is greyed while its `parent`, or another one that it
// `needs`, is off.
const GROUPS = {
  calls: [
    { name: 'callControl' },
    { name: 'ringPCAndHeadset' },
    { name: 'smartHold' },
    { name: 'keepLinkUp' },
    { name: 'playGreeting' },
    { name: 'playGreetingFile', parent: 'playGreeting', editor: 'file' },
  ],
  soundscape: [
    { name: 'enableSoundscaping', needs: 'callControl' },
    { name: 'activateSoundscaping', needs: 'callControl', parent: 'enableSoundscaping' },
    { name: 'defaultSoundscapeTheme', needs: 'callControl', parent: 'enableSoundscaping', editor: 'theme' },
  ],
  sharedWithPrograms: [
    { name: 'autoPresence' },
    { name: 'incomingCall', editor: 'symbol', symbols: ['', 'Pause', 'Stop'] },
    { name: 'callEnded', editor: 'symbol', symbols: ['', 'Play'] },
  ],
  program: [
    { name: 'pollDelay', editor: 'number' },
    { name: 'kmtp' },
    { name: 'logLevel', editor: 'symbol', symbols: ['off', 'low', 'medium', 'high', 'verbose'] },
  ],
};

/** The user's preferences. Those that an administrator has locked are shown but cannot be changed. */
export class PreferencesView extends View {
  follows = ['preferences', 'themes'];

  async read() {
    return { ...await api('configuration/getpreferences'), ...await apiList('updates/themes', 'themes') };
  }

  changed({ kind }) {
    if (kind === 'themeFailed') notify(text('themeFailed'), 'bad');
  }

  draw(data) {
    return [heading('preferences'), Object.entries(GROUPS).map(([key, entries]) =>
      group(text(`group.${key}`), entries.map((entry) => this.#drawPreference(entry, data))))];
  }

  #drawPreference({ name, needs, parent, editor = 'switch', symbols }, { preferences, themes }) {
    const { value, locked } = preferences[name];
    const id = `preference-${name}`;
    const lacksTheme = name === 'enableSoundscaping' && !themes.length;
    const isOff = (other) => other !== undefined && !preferences[other].value;
    const dimmed = isOff(needs) || isOff(parent) || (lacksTheme && !value);
    const onInput = (chosen) => this.after(api('configuration/setpreference', { name, value: chosen }));
    const common = { id, value, disabled: locked || dimmed, onInput };
    const [label, usualHelp] = lookUp('preferences', name);
    const help = isOff(needs) && !parent ? text('needsCallControl') : lacksTheme ? text('noThemes') : usualHelp;
    const editors = {
      switch: () => toggle(common),
      number: () => field({ ...common, min: 0 }),
      symbol: () => choice({ ...common, options: symbols.map((symbol) => [symbol, lookUp('symbols', symbol)]) }),
      file: () => button('chooseFile', () => this.#chooseGreeting(onInput), common),
      theme: () => this.#drawTheme(common, themes, dimmed),
    };
    return row({ id, label, help: (editor === 'file' && value) || help, locked, dimmed, indented: parent !== undefined },
      editors[editor]());
  }

  async #chooseGreeting(store) {
    const { status, path } = await engine('browseLocalPlayGreeting');
    if (status === 'success') await store(path);
  }

  /** A theme that an administrator has chosen can still be downloaded. */
  #drawTheme(common, themes, dimmed) {
    if (!themes.length) return element('span.value', {}, text('none'));
    const theme = themes.find(({ fileName }) => fileName === common.value);
    const download = () => this.after(api('updates/downloadtheme', { name: theme.name }));
    return [
      theme?.downloading && spinner(),
      theme && !theme.downloaded && !theme.downloading && button('download', download, { disabled: dimmed }),
      choice({ ...common, labelOf: () => text('none'), options: themes.map(({ fileName, name }) => [fileName, name]) }),
    ];
  }
}
