import { api, apiList } from '../js/api.js';
import { readDevices } from '../js/devices.js';
import {
  button, choice, confirmed, element, field, group, heading, notify, placeholder, row, spinner, toggle,
} from '../js/dom.js';
import { picture } from '../js/drawings.js';
import { drawInterrupted, readInterrupted } from '../js/interrupted.js';
import { languageOptions, TWINS } from '../js/settingsTable.js';
import { lookUp, text } from '../js/texts.js';
import { View } from '../js/View.js';

function wordsOf(name) {
  const [label, help, symbols] = lookUp('settings', name) ?? [name];
  return { label, help, symbols };
}

function drawControl(setting, common) {
  if (setting.name === 'language') {
    // Some devices, and all Bluetooth modules, tell which language they speak, but not which ones they have.
    const ids = new Set([setting.value, ...setting.symbols ?? []]);
    return choice({ ...common, options: languageOptions([...ids]) });
  }
  const labelOf = (symbol) => wordsOf(setting.name).symbols?.[symbol] ?? lookUp('symbols', symbol) ?? symbol;
  switch (setting.type) {
    case 'bool': return toggle(common);
    case 'symbol':
      return choice({ ...common, labelOf, options: setting.symbols.map((symbol) => [symbol, labelOf(symbol)]) });
    case 'int': return field({ ...common, min: 0, max: setting.max });
    default: return field({ ...common, type: 'text' });
  }
}

/** Why the settings of the Bluetooth module have not been read, by the state in which that has ended. */
const MODULE_FAILURES = { failed: 'moduleFailed', noKeyMap: 'moduleUnknown' };

/** The type of a run that fetches the key map from an update, and installs nothing. */
const KEY_MAP_RUN = 'utDownloadAndDecodeForCSRDevices';

/** Asks again until `isFinal` holds for the answer, and returns that. */
async function finalAnswer(isFinal, command, fields) {
  for (;;) {
    const answer = await api(command, fields);
    if (isFinal(answer)) return answer;
    await new Promise((resolve) => setTimeout(resolve, 250));
  }
}

const areAlike = (one, other) => one.pid === other.pid && one.serialNumber === other.serialNumber;

/** Finds a device that was away. It may have another path now, unless it had a twin, which is another device. */
function findAgain(known, all) {
  const alike = all.filter((device) => areAlike(device, known));
  return alike.find(({ path }) => path === known.path) ?? (known.hasTwin ? undefined : alike[0]);
}

/**
 * The settings of one device, which the user picks when there are several. It stays the same one while it is away, so
 * that no change goes to another.
 */
export class DeviceSettingsView extends View {
  follows = ['devices', 'settings', 'updates'];
  /** The device to begin with. Without it, that is the one in use. */
  path = null;
  /** The chosen device as it was last seen. */
  #device = null;
  /** The device to which the controls belong. */
  #drawnPath = null;

  async read() {
    const { devices, updating } = await readDevices();
    const all = devices.flatMap((device) => [device, ...device.children]).filter(({ kind }) => kind !== 'phone');
    const interrupted = await readInterrupted();
    if (!all.length) return { updating, interrupted };
    const options = all.map(({ path, label }) => [path, label]);
    const device = this.#device ? findAgain(this.#device, all)
      : this.path ? all.find(({ path }) => path === this.path)
        : all.find(({ active }) => active) ?? all[0];
    if (!device) return { interrupted, options, name: this.#device?.label };
    const hasTwin = all.filter((other) => areAlike(other, device)).length > 1;
    this.#device = { ...device, hasTwin };
    // The device may leave between the two questions; the change that tells of it brings another read.
    const gone = () => ({ state: 'reading', settings: [] });
    return {
      interrupted, options,
      path: device.path,
      name: device.label,
      kind: device.kind,
      ...await api('devices/getallsettings', { path: device.path }).catch(gone),
      module: device.hasModuleSettings && await api('devices/getmodulesettings', { path: device.path }).catch(gone),
    };
  }

  changed({ kind, name }) {
    if (kind === 'settingRefused') notify(text('settingRefused', { name: wordsOf(name).label }), 'bad');
    else if (kind === 'restoreRefused') notify(text('restoreRefused'), 'bad');
    else if (kind === 'restored') notify(text('restored'));
    else return;
    this.redraw();
  }

  draw({ updating, interrupted, options, path, name, kind, state, settings, canRestoreDefaults, module }) {
    this.#drawnPath = path;
    if (!options) {
      const isWaiting = !updating && interrupted.length > 0;
      return [heading('settings'), isWaiting ? drawInterrupted(interrupted)
        : updating ? placeholder(picture('plug'), 'busyUpdating') : placeholder(picture('headset'), 'noHeadset')];
    }
    const picker = path && options.length === 1 ? element('span.subject', {}, name) : [
      element('label.unseen', { for: 'device' }, text('device')),
      choice({
        id: 'device', value: path, options, labelOf: () => name ?? text('device'), onInput: (chosen) => this.#pick(chosen),
      })];
    if (!path) {
      return [heading('settings', picker), drawInterrupted(interrupted), placeholder(picture('plug'), 'deviceAway')];
    }
    const progress = state === 'reading' && settings.length > 0 &&
      [spinner(), element('span.unseen', { role: 'status' }, text('readingSettings'))];
    return [heading('settings', progress, picker), drawInterrupted(interrupted),
      settings.length || canRestoreDefaults ? this.#drawSettings(settings, canRestoreDefaults, name) :
        state === 'reading' ? placeholder(spinner(), 'readingSettings') : placeholder(picture(kind), 'noSettings'),
      module && this.#drawModule(module)];
  }

  #opened;

  /** Not every device tells of a change that is made on itself, so its settings are read when they are opened. */
  async refresh() {
    await super.refresh();
    const path = this.#device?.path;
    if (path === this.#opened) return;
    this.#opened = path;
    await api('devices/readsettings', { path }).catch(() => {});
  }

  #pick(path) {
    this.path = path;
    this.#device = null;
    return this.redraw();
  }

  #ask(command, fields) {
    return this.after(api(command, { path: this.#drawnPath, ...fields }));
  }

  #drawSettings(settings, canRestoreDefaults, deviceName) {
    const byName = new Map(settings.map((setting) => [setting.name, setting]));
    for (const [shown, twin] of Object.entries(TWINS)) {
      if (!byName.has(shown) || !byName.has(twin)) continue;
      byName.get(shown).locked ||= byName.get(twin).locked;
      byName.set(twin, byName.get(shown)); // which also takes over its children
    }
    const shown = [...new Set(byName.values())];
    const groups = new Set(shown.map((setting) => setting.group));
    return [
      [...groups].map((key) => group(text(`group.${key}`), shown.filter((setting) => setting.group === key)
        .map((setting) => this.#drawSetting(setting, byName.get(setting.parent), 'devices/setsetting')))),
      canRestoreDefaults && group(text('group.reset'), row({ label: text('restore'), help: text('restoreRowHelp') },
        button('restoreAsk', () => this.#restore(deviceName)))),
    ];
  }

  #drawSetting(setting, parent, command) {
    const id = `${command === 'devices/setsetting' ? 'setting' : 'module'}-${setting.name}`;
    const indented = parent !== undefined && parent !== setting;
    const dimmed = indented && [false, 'off'].includes(parent.value);
    const onInput = (value) => this.#ask(command, { name: setting.name, value });
    return row({ id, ...wordsOf(setting.name), locked: setting.locked, dimmed, indented },
      drawControl(setting, { id, value: setting.value, disabled: setting.locked || dimmed, onInput }));
  }

  #isFetchingKeyMap = false;

  async #readModule() {
    const path = this.#drawnPath;
    const pid = this.#device?.pid;
    const read = () => this.after(api('devices/readmodulesettings', { path }));
    await read();
    // A device that has left is being read.
    const { state } = await finalAnswer(({ state }) => state !== 'reading', 'devices/getmodulesettings', { path })
      .catch(() => ({}));
    if (state !== 'noKeyMap') return;
    this.#isFetchingKeyMap = true;
    const canRead = await this.#fetchKeyMap(pid).finally(() => {
      this.#isFetchingKeyMap = false;
      this.redraw();
    });
    if (canRead && this.#device?.path === path) await read(); // The user may have picked another device since.
  }

  /**
   * Without the key map of the module's version nothing can be read. An offered update may have it. Returns whether to
   * read then, which would disturb a call, and a user who has left the view.
   */
  async #fetchKeyMap(pid) {
    const { updates } = await apiList('updates/list', 'updates');
    const offer = updates.find(({ updateType, objId }) => updateType === 'utFirmware' && objId === pid);
    if (!offer) return false;
    await this.after(api('updates/downloadarchive', { id: offer.id, pid: pid.toString(16) }));
    const { updateType, state, inCall } = await finalAnswer((run) =>
      run.updateType !== KEY_MAP_RUN || ['done', 'failed'].includes(run.state), 'updates/status');
    if (updateType !== KEY_MAP_RUN) return false; // The user has started another update since.
    await api('updates/dismiss');
    return state === 'done' && !inCall && this.isConnected;
  }

  /** Reading these settings restarts the device, so it happens only when the user asks. */
  #drawModule({ state, settings }) {
    const help = this.#isFetchingKeyMap ? 'state.downloading' : MODULE_FAILURES[state] ?? 'moduleSettingsHelp';
    const isBusy = state === 'reading' || this.#isFetchingKeyMap;
    return group(text('group.module'), state === 'ready'
      ? settings.map((setting) => this.#drawSetting(setting, undefined, 'devices/setmodulesetting'))
      : row({ label: text('moduleSettings'), help: text(help) },
        isBusy ? spinner() : button('readModule', () => this.#readModule())));
  }

  async #restore(name) {
    const path = this.#drawnPath;
    if (await confirmed('restore', { name })) await api('devices/restoredefaults', { path });
  }
}
