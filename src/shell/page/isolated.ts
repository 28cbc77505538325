// The entry of shell.js, which runs in a world of its own in the top frame of every window.
import { type IsolatedReport, SLOT, type Slot } from '../wire.ts';
import { startGuard } from './guard.ts';
import { toLines } from './lines.ts';
import { startSurfaces } from './surfaces/index.ts';

const slot: Slot = Reflect.get(globalThis, SLOT);
const listeners: ((message: unknown) => void)[] = [];

const report = (message: IsolatedReport) => slot.post(JSON.stringify(message));
const reportPresence = () => report({ kind: 'presence', visible: !document.hidden, focused: document.hasFocus() });

Object.assign(slot, {
  toLines,
  receive(json: string) {
    for (const listener of listeners) listener(JSON.parse(json));
  },
});
report({ kind: 'ready' });

// In this order: a key goes to the menus before the guard takes it from the browser.
startSurfaces({
  bare: slot.bare,
  menuBar: slot.menuBar,
  post: (message) => report({ kind: 'surfaces', message }),
  onMessage: (listener) => void listeners.push(listener),
});
startGuard((request) => report({ kind: 'context-menu', request }));

// A document that is dismissed turns hidden, although its window does not.
const dismissed = new AbortController();
addEventListener('pagehide', (event) => event.isTrusted && dismissed.abort(), true);
for (const type of ['focus', 'blur', 'visibilitychange', 'DOMContentLoaded']) {
  const options = { capture: true, signal: dismissed.signal };
  addEventListener(type, (event) => event.target instanceof Element || reportPresence(), options);
}
addEventListener('DOMContentLoaded', () => {
  document.title ||= slot.title;
});
