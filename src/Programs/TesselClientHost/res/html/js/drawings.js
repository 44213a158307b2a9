// The page's icons and the pictures of devices, as outlines that take the colours of the style sheet.

const ICONS = {
  headsets: 'M4 14v-2a8 8 0 0 1 16 0v2M4 13h3v6H5.5A1.5 1.5 0 0 1 4 17.5zM20 13h-3v6h1.5a1.5 1.5 0 0 0 1.5-1.5zM18 19c0 2-2 2.5-5 2.5',
  settings: 'M4 7h9M17 7h3M4 17h3M11 17h9M13 7a2 2 0 1 0 4 0a2 2 0 1 0-4 0M7 17a2 2 0 1 0 4 0a2 2 0 1 0-4 0',
  softphones: 'M6 4h3l2 4.5-2.2 1.5a11 11 0 0 0 5.2 5.2l1.5-2.2 4.5 2v3a2 2 0 0 1-2 2A14 14 0 0 1 4 6a2 2 0 0 1 2-2z',
  preferences: 'M8 8a4 4 0 1 0 8 0a4 4 0 1 0-8 0M5 20a7 5.5 0 0 1 14 0',
  updates: 'M12 4v11M7.5 11l4.5 4.5 4.5-4.5M5 20h14',
  support: 'M3 12a9 9 0 1 0 18 0a9 9 0 1 0-18 0M9.5 9.5a2.5 2.5 0 1 1 3.8 2.1c-.9.6-1.3 1-1.3 2M12 16.8v.2',
  check: 'M5 12.5l4.5 4.5L19 7.5',
  warning: 'M12 4l9 16H3zM12 10v4.5M12 17.3v.2',
  lock: 'M6 11h12v9H6zM8.5 11V8a3.5 3.5 0 0 1 7 0v3',
  muted: 'M9 9v2a3 3 0 0 0 5 2.2M15 10V6a3 3 0 0 0-5.7-1.3M6 11a6 6 0 0 0 10 4.5M18 11v1M12 17v4M4 4l16 16',
  charging: 'M13 3L6 13.5h5L10.5 21 18 10.5h-5.5z',
  copy: 'M9 9h10v11H9zM15 9V4H5v11h4',
};

// Each picture is [outline, filled parts] on a grid of 96.
const BAND = 'M22 52v-8a26 26 0 0 1 52 0v8';
const CUPS = 'M23 48h3a5 5 0 0 1 5 5v12a5 5 0 0 1-5 5h-3a6 6 0 0 1-6-6V54a6 6 0 0 1 6-6zM73 48h-3a5 5 0 0 0-5 5v12a5 5 0 0 0 5 5h3a6 6 0 0 0 6-6V54a6 6 0 0 0-6-6z';
const BOOM = 'M71 70c0 7-7 10-17 10';
const MICROPHONE = 'M47 77h5a3 3 0 0 1 0 6h-5a3 3 0 0 1 0-6z';
const PICTURES = {
  headset: [`${BAND}${BOOM}M24 70c0 9-8 8-8 17`, CUPS + MICROPHONE],
  wireless: [`${BAND}${BOOM}M42 53a9 9 0 0 1 12 0M37 46a17 17 0 0 1 22 0M48 59v.1`, CUPS + MICROPHONE],
  base: ['M48 62V34M37 27a16 16 0 0 1 22 0M30 19a26 26 0 0 1 36 0M36 71v.1M48 71v.1M60 71v.1',
    'M27 62h42a5 5 0 0 1 4.5 3l5 11a3 3 0 0 1-3 4h-55a3 3 0 0 1-3-4l5-11a5 5 0 0 1 4.5-3z'],
  adapter: ['M38 58v22h20V58M44 68v3M52 68v3M40 22a12 12 0 0 1 16 0M34 15a21 21 0 0 1 28 0',
    'M41 31h14a8 8 0 0 1 8 8v19H33V39a8 8 0 0 1 8-8z'],
  speakerphone: ['M14 48v8c0 10 15 18 34 18s34-8 34-18v-8M32 47a16 7.5 0 1 0 32 0a16 7.5 0 1 0-32 0',
    'M14 48a34 18 0 1 0 68 0a34 18 0 1 0-68 0z'],
  phone: ['M43 22h10M48 73v.1', 'M36 14h24a6 6 0 0 1 6 6v56a6 6 0 0 1-6 6H36a6 6 0 0 1-6-6V20a6 6 0 0 1 6-6z'],
  done: ['M34 49l10 10 19-21', 'M16 48a32 32 0 1 0 64 0a32 32 0 1 0-64 0z'],
  trouble: ['M48 32v20M48 63v.1', 'M16 48a32 32 0 1 0 64 0a32 32 0 1 0-64 0z'],
  plug: ['M39 30V15M57 30V15M48 66v17', 'M29 30h38v17a19 19 0 0 1-38 0z'],
};

function svg(tag, attributes, ...children) {
  const made = document.createElementNS('http://www.w3.org/2000/svg', tag);
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value);
  made.append(...children);
  return made;
}

export function icon(name) {
  return svg('svg', { class: 'icon', viewBox: '0 0 24 24', 'aria-hidden': 'true' }, svg('path', { d: ICONS[name] }));
}

export function picture(kind) {
  const [outline, filled] = PICTURES[kind] ?? PICTURES.headset;
  return svg('svg', { class: `picture ${kind}`, viewBox: '0 0 96 96', 'aria-hidden': 'true' },
    svg('path', { d: filled, class: 'filled' }), svg('path', { d: outline }));
}

export function batteryGauge(percent) {
  return svg('svg', { class: `icon gauge${percent <= 20 ? ' low' : ''}`, viewBox: '0 0 30 24', 'aria-hidden': 'true' },
    svg('path', { d: 'M4 6h20a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V8a2 2 0 0 1 2-2zM28.5 10.5v3' }),
    svg('rect', { x: 4.5, y: 8.5, height: 7, rx: 1, width: Math.max(1.5, 19 * percent / 100) }));
}
