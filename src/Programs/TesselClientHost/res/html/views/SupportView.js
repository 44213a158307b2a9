import { api, apiList, engine } from '../js/api.js';
import { badge, button, element, group, heading, notify, row, spinner } from '../js/dom.js';
import { text } from '../js/texts.js';
import { View } from '../js/View.js';

const COLUMNS = ['Category', 'Element Tested', 'Result', 'Status', 'What to Check'];

let isCollectingLogs = false;

/** The program tells when it starts and ends building the support archive. */
export function showCollectingLogs(isCollecting) {
  isCollectingLogs = isCollecting;
  document.querySelector('support-view')?.refresh();
}

function fact(key, value) {
  return value && row({ label: text(key) }, element('span.value', {}, value));
}

async function collectLogs(full) {
  const { status } = await engine('collectlog', { full });
  if (status === 'success') notify(text('logsSaved'));
  if (status === 'fail') notify(text('logsNotSaved'), 'bad');
}

async function saveValidation() {
  const { status } = await engine('saveCloudValidationResults', await api('tessel/createCSVTempFile'));
  if (status === 'fail') notify(text('resultsNotSaved'), 'bad');
}

/** Versions, the support archive and, in a managed client, the state of the link to the cloud. */
export class SupportView extends View {
  follows = ['connection', 'validation', 'devices'];

  async read() {
    const about = await api('tessel/info');
    return {
      about, isCollectingLogs,
      isUpdating: (await api('devices/list')).updating,
      connection: about.managed && await api('tessel/connection'),
      validation: about.canValidate && await apiList('tessel/validation', 'rows'),
    };
  }

  draw({ about, isUpdating, connection, validation }) {
    return [
      heading('support', button('quit', () => engine('shutdown'), { disabled: isCollectingLogs || isUpdating })),
      group(text('about'), fact('version', about.version), fact('system', about.system), fact('computer', about.computer),
        fact('user', about.user), fact('clientId', about.managed && about.clientId)),
      group(text('supportArchive'), ['short', 'full'].map((kind) =>
        row({ label: text(`logs.${kind}`), help: text(`logs.${kind}Help`) }, isCollectingLogs ? spinner()
          : button('save', () => collectLogs(kind === 'full'), { id: `logs-${kind}`, subject: text(`logs.${kind}`) })))),
      connection && this.#drawConnection(connection),
      validation && this.#drawValidation(validation),
    ];
  }

  #drawConnection({ cloud, authenticated, lastPollTime, nextPollTime, lastPollSucceeded }) {
    const time = (milliseconds) => milliseconds > 0 &&
      new Date(milliseconds).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
    return group(text('management'),
      cloud && row({ label: text('cloud') },
        authenticated ? badge(text('signedIn'), 'good', 'check') : badge(text('notSignedIn'), 'bad', 'warning')),
      row({ label: text('lastCheck') }, lastPollTime > 0 && !lastPollSucceeded && badge(text('failed'), 'bad'),
        element('span.value', {}, time(lastPollTime) || text('notYet'))),
      fact('nextCheck', time(nextPollTime)));
  }

  #drawValidation({ running, hasErrors, rows }) {
    const hasResults = !running && rows.length > 0;
    return group(text('validation'),
      row({ label: text('testConnection'), help: text('testConnectionHelp') },
        hasResults && (hasErrors ? badge(text('problemsFound'), 'bad', 'warning') : badge(text('allWell'), 'good', 'check')),
        hasResults && button('save', saveValidation, { id: 'save-validation', subject: text('validation') }),
        running ? spinner() : button('runTest', () => this.after(api('tessel/validate')))),
      hasResults && element('table', {},
        element('thead', {}, element('tr', {}, COLUMNS.map((column) => element('th', { scope: 'col' }, text(column))))),
        element('tbody', {}, rows.map((cells) =>
          element(cells.failed ? 'tr.failed' : 'tr', {}, COLUMNS.map((column) => element('td', {}, cells[column])))))));
  }
}
