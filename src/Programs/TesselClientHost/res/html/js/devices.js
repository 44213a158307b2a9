// The attached devices, under the names by which the views show them.

import { apiList } from './api.js';
import { text } from './texts.js';

/**
 * Reads the list of devices. Each of them, also those behind others, gets a `title` for a place where its serial number is
 * shown too, and a `label` that no other device has.
 */
export async function readDevices() {
  const answer = await apiList('devices/list', 'devices');
  const all = answer.devices.flatMap((device) => [device, ...device.children]);
  for (const device of all) device.name ||= text(`kind.${device.kind}`);
  for (const device of all) {
    const { name, serialNumber } = device;
    const namesakes = all.filter((other) => other.name === name);
    const twins = namesakes.filter((other) => other.serialNumber === serialNumber);
    device.title = twins.length > 1 ? `${name} (${twins.indexOf(device) + 1})` : name;
    const isTold = serialNumber && twins.length === 1 && namesakes.length > 1;
    device.label = isTold ? `${name} (${serialNumber})` : device.title;
  }
  return answer;
}
