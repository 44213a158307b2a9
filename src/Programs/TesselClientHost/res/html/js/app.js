// Starts the page: the texts, the navigation, and the hook through which the program calls in.

import { api, engine, engineWithJson, openInBrowser } from './api.js';
import { startPolling } from './changes.js';
import { element } from './dom.js';
import { icon } from './drawings.js';
import { chooseLanguage, menuTexts, text } from './texts.js';
import { navigate, View } from './View.js';
import { DeviceSettingsView } from '../views/DeviceSettingsView.js';
import { HeadsetsView } from '../views/HeadsetsView.js';
import { PreferencesView } from '../views/PreferencesView.js';
import { SoftphonesView } from '../views/SoftphonesView.js';
import { showCollectingLogs, SupportView } from '../views/SupportView.js';
import { UpdatesView } from '../views/UpdatesView.js';

const VIEWS = {
  headsets: HeadsetsView,
  settings: DeviceSettingsView,
  softphones: SoftphonesView,
  preferences: PreferencesView,
  updates: UpdatesView,
  support: SupportView,
};

const COMMANDS = {
  navigate: (address) => openInBrowser(address),
  showUpdatepage: () => navigate('updates'),
  showSupport: () => navigate('support'),
  showAboutAtrium: () => navigate('support'),
  showDeviceAboutWithPid: (pid) => navigate('headsets', { highlightedPid: pid }),
  logMakerStarted: () => showCollectingLogs(true),
  logMakerEnded: () => showCollectingLogs(false),
};

/** The page looks for interrupted updates at this interval, because no change announces a device in its bootloader. */
const LOOK_AGAIN_MS = 2000;

/** The number of updates that wait, also interrupted ones, beside their entry of the navigation. */
class UpdateCount extends View {
  follows = ['updates'];

  connectedCallback() {
    super.connectedCallback();
    setInterval(() => document.hidden || this.refresh(), LOOK_AGAIN_MS);
  }

  async read() {
    const { count = 0, updates = [], interrupted = [] } = await api('updates/list').catch(() => ({}));
    // One device is interrupted at most. Its recovery may be among the offers.
    const [device] = interrupted;
    return { count: count + (device && !updates.some(({ id }) => id === device.id) ? 1 : 0) };
  }

  draw({ count }) {
    return count > 0 && element('span.count', {}, String(count));
  }
}

function show({ view, options }) {
  for (const entry of document.querySelectorAll('nav button')) {
    entry.setAttribute('aria-current', entry.id === `show-${view}` ? 'page' : 'false');
  }
  const content = document.getElementById('content');
  content.replaceChildren(Object.assign(new VIEWS[view](), options));
  content.scrollTop = 0;
}

function drawNavigation() {
  const navigation = document.getElementById('navigation');
  navigation.setAttribute('aria-label', text('navigation'));
  navigation.append(
    element('div.brand', {}, element('span.mark', {}, icon('headsets')), text('product')),
    ...Object.keys(VIEWS).map((view) =>
      element('button', { type: 'button', id: `show-${view}`, title: text(view), onclick: () => navigate(view) },
        icon(view), element('span.name', {}, text(view)), view === 'updates' && new UpdateCount())));
}

for (const [name, view] of Object.entries(VIEWS)) customElements.define(`${name}-view`, view);
customElements.define('update-count', UpdateCount);
document.addEventListener('show-view', (event) => show(event.detail));
window.EngineAPI = { fireCommand: (command, argument) => COMMANDS[command]?.(argument) };

const polling = startPolling();
await chooseLanguage((await engine('language')).language);
await engineWithJson('localizedstrings', menuTexts());
await polling;
drawNavigation();
navigate('headsets');
await engine('uiIsReady');
