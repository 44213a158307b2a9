import { api } from '../js/api.js';
import { badge, choice, group, heading, row, toggle } from '../js/dom.js';
import { text } from '../js/texts.js';
import { View } from '../js/View.js';

function drawState({ enabled, loaded, running, active, inCall }) {
  if (!enabled) return badge(text('switchedOff'));
  if (!loaded) return badge(text('notLoaded'), 'bad');
  if (inCall) return badge(text('inCall'), 'accent');
  if (active) return badge(text('connected'), 'good', 'check');
  return badge(text(running ? 'notConnected' : 'notRunning'));
}

/** The softphone plug-ins, the one that dials, and the other programs that have registered. */
export class SoftphonesView extends View {
  follows = ['calls', 'plugins', 'preferences'];

  async read() {
    const { preferences } = await api('configuration/getpreferences');
    return { ...await api('plugins/getsoftphonelist'), preferred: preferences.defaultSoftPhone };
  }

  draw({ plugins, programs, preferred }) {
    const softphones = plugins.filter(({ type }) => type !== 'service');
    return [
      heading('softphones'),
      group(text('dialling'), this.#drawDefault(softphones, preferred)),
      group(text('supportedSoftphones'), softphones.map((plugin) => this.#drawPlugin(plugin))),
      group(text('otherPrograms'), programs.length
        ? programs.map(({ name }) => row({ label: name }, badge(text('connected'), 'good', 'check')))
        : row({ label: text('noPrograms'), help: text('noProgramsHelp') })),
    ];
  }

  #drawDefault(softphones, { value, locked }) {
    const id = 'default-softphone';
    const candidates = softphones.filter((plugin) => (plugin.canBeDefault && plugin.enabled) || plugin.id === value);
    return row({ id, label: text('defaultSoftphone'), help: text('defaultSoftphoneHelp'), locked },
      choice({
        id, value, disabled: locked, labelOf: () => text('none'),
        options: candidates.map((plugin) => [plugin.id, plugin.name]),
        onInput: (chosen) => this.after(api('configuration/setpreference', { name: 'defaultSoftPhone', value: chosen })),
      }));
  }

  #drawPlugin(plugin) {
    const id = `plugin-${plugin.id}`;
    const help = plugin.enabled && plugin.running && plugin.lacksLibrary ? text('lacksLibrary', plugin)
      : plugin.softphoneVersion && text('versionIs', { version: plugin.softphoneVersion });
    return row({ id, label: plugin.name, help, locked: plugin.locked }, drawState(plugin),
      toggle({
        id, value: plugin.enabled, disabled: plugin.locked,
        onInput: (enabled) => this.after(api('configuration/setplugin', { id: plugin.id, enabled })),
      }));
  }
}
