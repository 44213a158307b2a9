import { api, engineWithJson } from '../js/api.js';
import { readDevices } from '../js/devices.js';
import { badge, button, element, heading, notify, placeholder } from '../js/dom.js';
import { batteryGauge, icon, picture } from '../js/drawings.js';
import { drawInterrupted, readInterrupted } from '../js/interrupted.js';
import { lookUp, text } from '../js/texts.js';
import { navigate, View } from '../js/View.js';

// The battery as text and as the percentage that its gauge shows, by `shownAs`.
const BATTERY_TEXTS = {
  percent: ({ shownValue }) => [text('percent', { percent: shownValue }), shownValue],
  word: ({ shownValue }) => [lookUp('symbols', ['low', 'medium', 'high'][shownValue]), 50 * shownValue],
  talkTime: ({ shownValue, batteryPercent }) =>
    [text('talkTime', { hours: Math.floor(shownValue / 60), minutes: shownValue % 60 }), batteryPercent],
  unavailable: () => [text('batteryUnavailable'), 0],
  nothing: () => ['', 0],
};

function drawBattery(battery) {
  const [label, percent] = BATTERY_TEXTS[battery.shownAs](battery);
  return element('p.battery', {}, batteryGauge(percent), element('span.unseen', {}, text('battery')),
    element('strong', {}, label),
    battery.isCharging && badge(text('charging'), 'good', 'charging'));
}

async function copy(value) {
  const copied = (await engineWithJson('copyToClipboard', { data: value })).status === 'OK';
  notify(text(copied ? 'copied' : 'notCopied'), copied ? 'good' : 'bad');
}

function drawFact(device, key, value) {
  return value && element('div', {}, element('dt', {}, text(key)),
    element('dd', {}, element('button.copy', {
      type: 'button', id: `${key}-${device.path}`, title: text('copy'), onclick: () => copy(value),
    }, value, icon('copy'))));
}

/** Many devices repeat their firmware version as that of their base; it is shown once. */
function drawVersions(device) {
  const { usb, base, headset, tuning } = device.versions;
  return Object.entries({ usb, base: base !== usb && base, headset, tuning })
    .map(([kind, version]) => drawFact(device, `version.${kind}`, version));
}

/** Every attached device, with the devices behind it. */
export class HeadsetsView extends View {
  follows = ['devices', 'updates'];
  highlightedPid = 0;

  async read() {
    return { ...await readDevices(), interrupted: await readInterrupted() };
  }

  draw({ devices, updating, interrupted }) {
    if (updating) {
      return [heading('headsets'),
        placeholder(picture('plug'), 'busyUpdating', button('showProgress', () => navigate('updates')))];
    }
    if (!devices.length && !interrupted.length) return [heading('headsets'), placeholder(picture('headset'), 'noHeadset')];
    const isAsked = (device) => [device, ...device.children].some(({ pid }) => pid && pid === this.highlightedPid);
    const askedFirst = [...devices].sort((one, other) => isAsked(other) - isAsked(one));
    return [heading('headsets'), drawInterrupted(interrupted), askedFirst.map((device) =>
      element('article.card', {}, this.#drawDevice(device),
        device.children.map((child) => this.#drawDevice(child, device))))];
  }

  #drawDevice(device, parent = null) {
    const { path, title, label } = device;
    return element(parent ? 'div.device.child' : 'div.device', {},
      element('div.portrait', {}, picture(device.kind)),
      element('div.details', {},
        element('div.title', {},
          element('h2', {}, title),
          device.active && badge(text('active'), 'accent', 'check'),
          device.muted && badge(text('muted'), 'bad', 'muted')),
        element('p.help', {}, parent ? text('connectedThrough', { name: parent.label }) : text(`kind.${device.kind}`)),
        // A base reports the battery of its headset, which is shown with that headset.
        device.battery && !device.children.some((child) => child.battery) && drawBattery(device.battery),
        element('dl.facts', {},
          drawVersions(device),
          drawFact(device, 'serialNumber', device.serialNumber))),
      element('div.actions', {},
        !parent && !device.active && device.callControl &&
          button('makeActive', () => api('devices/setactive', { path }), { id: `activate-${path}`, subject: label }),
        device.kind !== 'phone' &&
          button('showSettings', () => navigate('settings', { path }), { id: `settings-${path}`, subject: label })));
  }
}
