// A device whose update was cut off takes no part in anything until it is recovered, which the updates view does.

import { api } from './api.js';
import { button, element, row } from './dom.js';
import { text } from './texts.js';
import { navigate } from './View.js';

/** A device in its bootloader tells no name. This computer knows that of one that it has updated itself. */
export function nameOf({ name }) {
  return name || text('unnamedDevice');
}

export async function readInterrupted() {
  const { interrupted } = await api('updates/list').catch(() => ({ interrupted: [] }));
  // The entries are products that one device may be, the most likely first, or several devices. The updates view
  // lists them all.
  return interrupted.slice(0, 1);
}

/** Names the device that waits for its firmware, and leads to its recovery. */
export function drawInterrupted(interrupted) {
  return interrupted.map((device) => element('div.card.attention', {},
    row({ label: text('waitsForFirmware', { name: nameOf(device) }), help: text('recoverHelp') },
      button('showRecovery', () => navigate('updates'), { style: 'primary' }))));
}
