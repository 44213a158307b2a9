import { api, apiList, engine, openInBrowser } from '../js/api.js';
import { badge, button, choice, element, group, heading, notify, placeholder, row, spinner } from '../js/dom.js';
import { icon, picture } from '../js/drawings.js';
import { languageOptions } from '../js/settingsTable.js';
import { text } from '../js/texts.js';
import { View } from '../js/View.js';

const REMINDER_MINUTES = { inAnHour: 60, tomorrow: 24 * 60, nextWeek: 7 * 24 * 60, never: 0 };
/** The view also reads at this interval, because no change announces a device in its bootloader. */
const LOOK_AGAIN_MS = 2000;

/** The language that the user picked for each update. It outlives the view, so that a retry keeps it. */
const pickedLanguages = new Map();

const doNotUnplug = () => badge(text('doNotUnplug'), 'caution', 'warning');

function describe({ currentVersion, updateVersion, maxDuration }) {
  const isKnown = currentVersion && currentVersion !== '-';
  return [
    text(isKnown ? 'fromVersionTo' : 'versionIs', { from: currentVersion, version: updateVersion }),
    maxDuration > 0 && text('takesMinutes', { minutes: maxDuration }),
  ].filter(Boolean).join(' · ');
}

/** What is offered, and the update that runs or has just ended. */
export class UpdatesView extends View {
  follows = ['updates', 'updateStatus', 'devices'];
  #timer = null;

  connectedCallback() {
    super.connectedCallback();
    this.#timer = setInterval(() => document.hidden || this.refresh(), LOOK_AGAIN_MS);
  }

  disconnectedCallback() {
    super.disconnectedCallback();
    clearInterval(this.#timer);
  }

  async read() {
    const run = await api('updates/status');
    if (run.state !== 'none') return { run };
    // An update that an administrator has sent silently reports no progress.
    const { updating } = await api('devices/list');
    return updating ? { isSilent: true } : apiList('updates/list', 'updates');
  }

  changed({ kind, succeeded }) {
    if (kind === 'checked') notify(text(succeeded ? 'checked' : 'checkFailed'), succeeded ? 'good' : 'bad');
  }

  draw({ run, isSilent, updates, interrupted, localdfu, manual, managed, checking, reconnectRequired }) {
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
      group(text('interrupted'), interrupted.map((device) => this.#drawInterrupted(device, localdfu))),
      updates.map((update) => this.#drawOffer(update, manual)),
      !updates.length && !interrupted.length && placeholder(picture('done'), managed ? 'noUpdates' : 'noSource'),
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

  #drawInterrupted({ pid, name, id }, localdfu) {
    return row({ label: name || text('deviceWithId', { id: pid.toString(16) }), help: text(id ? 'recoverHelp' : 'recoverNeedsArchive') },
      id ? button('recover', () => this.#start(id, true), { style: 'primary' })
        : localdfu && button('chooseArchive', () => this.#chooseArchive(), { id: `archive-${pid}` }));
  }

  #drawOffer(update, manual) {
    const { id, notesPath } = update;
    const isLocal = update.mode === 'dmLocal';
    return element('article.card', {},
      element('div.device', {},
        element('div.portrait', {}, update.updateType === 'utFirmware' ? picture('headset') : icon('updates')),
        element('div.details', {},
          element('div.title', {}, element('h2', {}, update.productName),
            isLocal && badge(text('localFile')), update.mode === 'dmForced' && badge(text('required'), 'accent')),
          element('p.help', {}, describe(update)),
          update.instructions && element('p.notes', { id: `instructions-${id}`, tabindex: 0 }, update.instructions),
          /^https?:\/\//.test(notesPath) &&
            button('releaseNotes', () => openInBrowser(notesPath), { style: 'link', id: `notes-${id}` })),
        element('div.actions', {}, button('install', () => this.#start(id), {
          style: 'primary', id: `install-${id}`, disabled: !manual && update.mode !== 'dmForced',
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

  #drawRun({ id, productName, updateType, state, progress, reason, replugRequested }) {
    const close = (key, style) => button(key, () => this.after(api('updates/dismiss')), { style });
    const answer = (reply) => () => this.after(api('updates/answerreplug', { answer: reply }));
    const outcome = (drawing, title, sentence, ...actions) => element('div.placeholder', { id: `update-${state}` },
      picture(drawing), element('h2', {}, text(title, { name: productName })), element('p', {}, sentence),
      element('div.actions', {}, actions));

    if (state === 'done') return outcome('done', 'updateDone', text('updateDoneHelp'), close('close', 'primary'));
    if (state === 'failed') {
      return outcome('trouble', 'updateFailed', reason, close('close'),
        button('tryAgain', () => this.#start(id), { style: 'primary' }));
    }
    if (replugRequested) {
      return outcome('plug', 'replug', text('replugHelp'), button('cancelUpdate', answer('cancelled')),
        button('replugged', answer('replugged'), { style: 'primary' }));
    }
    const isMeasured = state === 'executing' || state === 'retry';
    return element('div.placeholder', { id: 'update-running' },
      picture(updateType === 'utFirmware' ? 'headset' : 'plug'),
      element('h2', { id: 'progress-title' }, text('updating', { name: productName })),
      element('progress', { max: 100, value: isMeasured && progress, 'aria-labelledby': 'progress-title' }),
      element('p', {}, isMeasured ? text('percent', { percent: progress }) : text(`state.${state}`)),
      updateType === 'utFirmware' && doNotUnplug());
  }
}
