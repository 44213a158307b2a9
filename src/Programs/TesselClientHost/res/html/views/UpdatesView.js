import { api, apiList, engine, openInBrowser } from '../js/api.js';
import { badge, button, choice, element, group, heading, notify, placeholder, row, spinner } from '../js/dom.js';
import { icon, picture } from '../js/drawings.js';
import { nameOf } from '../js/interrupted.js';
import { languageOptions } from '../js/settingsTable.js';
import { text } from '../js/texts.js';
import { View } from '../js/View.js';

const REMINDER_MINUTES = { inAnHour: 60, tomorrow: 24 * 60, nextWeek: 7 * 24 * 60, never: 0 };

/** What the run has done, where it has not installed an update. */
const SUCCESSES = { utSoftware: 'installerStarted', utDownloadAndDecodeForCSRDevices: 'keyMapFetched' };

/** The language that the user picked for each update. It outlives the view, so that a retry keeps it. */
const pickedLanguages = new Map();

const doNotUnplug = () => badge(text('doNotUnplug'), 'caution', 'warning');

/** `device` is the attached device that the update is for, if there is one. */
function describe({ currentVersion, updateVersion, maxDuration }, device) {
  const { usb, base, headset } = device?.versions ?? {};
  const from = usb ?? base ?? headset ?? currentVersion;
  return [
    text(from ? 'fromVersionTo' : 'versionIs', { from, version: updateVersion }),
    maxDuration > 0 && text('takesMinutes', { minutes: maxDuration }),
  ].filter(Boolean).join(' · ');
}

/** What is offered, and the update that runs or has just ended. */
export class UpdatesView extends View {
  follows = ['updates', 'updateStatus', 'devices', 'calls'];

  async read() {
    const run = await api('updates/status');
    if (run.state !== 'none') return { run };
    // An update that an administrator has sent silently reports no progress.
    const { updating, devices } = await apiList('devices/list', 'devices');
    if (updating) return { isSilent: true };
    const attached = devices.flatMap((device) => [device, ...device.children]).map(({ pid, versions }) => ({ pid, versions }));
    return { attached, ...await apiList('updates/list', 'updates') };
  }

  changed({ kind, succeeded }) {
    if (kind === 'checked') notify(text(succeeded ? 'checked' : 'checkFailed'), succeeded ? 'good' : 'bad');
  }

  draw({ run, isSilent, attached, updates, interrupted, localdfu, manual, managed, checking, reconnectRequired }) {
    if (run) return [heading('updates'), this.#drawRun(run)];
    if (isSilent) return [heading('updates'), placeholder(picture('headset'), 'busyUpdating', doNotUnplug())];
    const check = () => this.after(api('updates/check'));
    return [
      heading('updates',
        localdfu && manual && button('chooseArchive', () => this.#chooseArchive()),
        checking && spinner(),
        managed && button('checkNow', check, { disabled: checking || !manual })),
      reconnectRequired && element('div.card.attention', {},
        row({ label: text('reconnect'), help: text('reconnectHelp') },
          button('reconnected', () => this.after(api('updates/clearreconnect'))))),
      group(text('interrupted'), interrupted.filter(({ id }) => !updates.some((update) => update.id === id))
        .map((device) => this.#drawInterrupted(device, localdfu && manual, managed && manual))),
      updates.map((update) =>
        this.#drawOffer(update, manual, attached, interrupted.some(({ id }) => id === update.id))),
      !updates.length && !interrupted.length && (managed ? placeholder(picture('done'), 'noUpdates')
        : placeholder(picture('headset'), localdfu && manual ? 'noSource' : 'noWay')),
    ];
  }

  #start(id, recovery) {
    return this.after(api('updates/start', {
      id, dfuparamLang: pickedLanguages.get(id) || undefined, dfuparamRecovery: recovery || undefined,
    }));
  }

  async #chooseArchive() {
    const { status, id, path } = await engine('browseLocal');
    if (status === 'fail') notify(text('notAnArchive'), 'bad');
    if (status === 'success') await this.after(api('updates/local', { id, path: decodeURIComponent(path) }));
  }

  #drawInterrupted(device, canChoose, canCheck) {
    const { pid, id, alone } = device;
    if (!alone) return row({ label: nameOf(device), help: text('recoverOneByOne') });
    const wayOut = canChoose ? (canCheck ? 'CheckOrChoose' : 'Choose') : (canCheck ? 'Check' : 'AskAdministrator');
    return row({ label: nameOf(device), help: text(id ? 'recoverHelp' : `recover${wayOut}`) },
      id ? button('recover', () => this.#start(id, true), { style: 'primary', subject: nameOf(device) })
        : canChoose && button('chooseArchive', () => this.#chooseArchive(), { id: `archive-${pid}`, subject: nameOf(device) }));
  }

  #drawOffer(update, manual, attached, isRecovery) {
    const { id, notesPath, objId, bases } = update;
    const isLocal = update.mode === 'dmLocal';
    const device = attached.find(({ pid }) => pid === objId);
    const isDeviceAway = isLocal && !isRecovery && !attached.some(({ pid }) => [objId, ...bases].includes(pid));
    return element('article.card', {},
      element('div.device', {},
        element('div.portrait', {}, update.updateType === 'utFirmware' ? picture('headset') : icon('updates')),
        element('div.details', {},
          element('div.title', {}, element('h2', {}, update.productName),
            isLocal && badge(text('localFile')), update.mode === 'dmForced' && badge(text('required'), 'accent')),
          element('p.help', {}, describe(update, device)),
          isRecovery && element('p.help', {}, text('recoversDevice')),
          isDeviceAway && element('p.caution', {},
            text('plugInProduct', { id: objId.toString(16).toUpperCase().padStart(4, '0') })),
          update.instructions && element('p.notes', { id: `instructions-${id}`, tabindex: 0 }, update.instructions),
          /^https?:\/\//.test(notesPath) &&
            button('releaseNotes', () => openInBrowser(notesPath),
              { style: 'link', id: `notes-${id}`, subject: update.productName })),
        element('div.actions', {}, button('install', () => this.#start(id), {
          style: 'primary', id: `install-${id}`, disabled: !manual && update.mode !== 'dmForced',
          subject: update.productName,
        }))),
      update.languages && this.#drawLanguage(update),
      !isLocal && update.allowDecline && this.#drawReminder(update));
  }

  #drawLanguage({ id: updateId, languages }) {
    const id = `language-${updateId}`;
    return row({ id, label: text('promptLanguage'), help: text('promptLanguageHelp') },
      choice({
        id, value: pickedLanguages.get(updateId) ?? '',
        options: [['', text('keepLanguage')], ...languageOptions(languages.length ? languages : undefined)],
        onInput: (language) => pickedLanguages.set(updateId, language),
      }));
  }

  #drawReminder({ id: updateId, notificationInterval }) {
    const id = `reminder-${updateId}`;
    const options = Object.entries(REMINDER_MINUTES).map(([key, minutes]) => [minutes, text(`remind.${key}`)]);
    if (!options.some(([minutes]) => minutes === notificationInterval)) {
      options.unshift([notificationInterval, text('remind.inMinutes', { minutes: notificationInterval })]);
    }
    return row({ id, label: text('remind'), help: text('remindHelp') },
      choice({
        id, value: notificationInterval, options,
        onInput: (minutes) => this.after(api('updates/remind', { id: updateId, minutes })),
      }));
  }

  #drawRun({ id, productName, updateType, state, progress, reason, replugRequested, inCall }) {
    const close = (key, style) => button(key, () => this.after(api('updates/dismiss')), { style });
    const answer = (reply) => () => this.after(api('updates/answerreplug', { answer: reply }));
    const outcome = (drawing, title, sentence, ...actions) => element('div.placeholder', { id: `update-${state}` },
      picture(drawing), element('h2', {}, text(title, { name: productName })), element('p', {}, sentence),
      element('div.actions', {}, actions));

    if (state === 'done') {
      const key = SUCCESSES[updateType] ?? 'updateDone';
      return outcome('done', key, text(`${key}Help`), close('close', 'primary'));
    }
    if (state === 'failed') {
      return outcome('trouble', 'updateFailed', reason, close('close'),
        button('tryAgain', () => this.#start(id), { style: 'primary' }));
    }
    if (replugRequested) {
      return outcome('plug', 'replug', text('replugHelp'), button('cancelUpdate', answer('cancelled')),
        button('replugged', answer('replugged'), { style: 'primary' }));
    }
    const isMeasured = state === 'executing' || state === 'retry';
    const waitsForCall = state === 'available' && inCall;
    return element('div.placeholder', { id: 'update-running' },
      picture(updateType === 'utFirmware' ? 'headset' : 'plug'),
      element('h2', { id: 'progress-title' }, text('updating', { name: productName })),
      element('progress', { max: 100, value: isMeasured && progress, 'aria-labelledby': 'progress-title' }),
      element('p', {}, isMeasured ? text('percent', { percent: progress })
        : text(state === 'available' && !inCall ? 'state.preparing' : `state.${state}`)),
      waitsForCall ? button('cancelUpdate', () => this.after(api('updates/cancel')))
        : updateType === 'utFirmware' && [isMeasured && element('p.help', {}, text('mayPause')), doNotUnplug()]);
  }
}
