export interface Accelerator {
  control: boolean;
  alt: boolean;
  shift: boolean;
  meta: boolean;
  /** The key's name in `KeyboardEvent.key`, in lower case. */
  key: string;
}

export interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  metaKey: boolean;
}

type Modifier = Exclude<keyof Accelerator, 'key'>;

/** Each key that has a name: how the browser calls it, how a menu shows it, and its other spellings. */
const NAMED_KEYS: [key: string, hint: string, ...spellings: string[]][] = [
  [' ', 'Espacio', 'space'],
  ['+', '+', 'plus'],
  ['enter', 'Intro', 'return'],
  ['escape', 'Esc', 'esc'],
  ['tab', 'Tab'],
  ['backspace', 'Retroceso'],
  ['delete', 'Supr'],
  ['insert', 'Insert'],
  ['home', 'Inicio'],
  ['end', 'Fin'],
  ['pageup', 'RePág'],
  ['pagedown', 'AvPág'],
  ['arrowup', '↑', 'up'],
  ['arrowdown', '↓', 'down'],
  ['arrowleft', '←', 'left'],
  ['arrowright', '→', 'right'],
];

const FUNCTION_KEY = /^f([1-9]|1\d|2[0-4])$/;

function modifierOf(word: string, mac: boolean): Modifier | undefined {
  if (['cmdorctrl', 'commandorcontrol', 'cmd', 'command'].includes(word)) return mac ? 'meta' : 'control';
  if (word === 'ctrl' || word === 'control') return 'control';
  if (word === 'alt' || word === 'option') return 'alt';
  if (word === 'meta' || word === 'super') return 'meta';
  return word === 'shift' ? 'shift' : undefined;
}

function keyOf(word: string): string | undefined {
  const named = NAMED_KEYS.find(([key, , ...spellings]) => key === word || spellings.includes(word));
  return named?.[0] ?? ([...word].length === 1 || FUNCTION_KEY.test(word) ? word : undefined);
}

/** Reads a menu's keys, such as "CmdOrCtrl+T". Undefined for a text that names no key, or a key that typing needs. */
export function parseAccelerator(text: string, mac: boolean): Accelerator | undefined {
  const words = text.toLowerCase().split(/\+(?!$)/);
  const key = keyOf(words.pop() ?? '');
  if (key === undefined) return undefined;
  const keys: Accelerator = { control: false, alt: false, shift: false, meta: false, key };
  for (const word of words) {
    const modifier = modifierOf(word, mac);
    if (!modifier) return undefined;
    keys[modifier] = true;
  }
  return keys.control || keys.alt || keys.meta || FUNCTION_KEY.test(key) ? keys : undefined;
}

export function hintOf(keys: Accelerator, mac: boolean): string {
  const key = NAMED_KEYS.find(([name]) => name === keys.key)?.[1] ?? keys.key.toUpperCase();
  const held = [keys.control, keys.alt, keys.shift, keys.meta];
  const names = mac ? ['⌃', '⌥', '⇧', '⌘'] : ['Ctrl', 'Alt', 'Mayús', 'Super'];
  return [...names.filter((_, index) => held[index]), key].join(mac ? '' : '+');
}

export function isPressed(keys: Accelerator, press: KeyPress): boolean {
  if (keys.control !== press.ctrlKey || keys.alt !== press.altKey || keys.meta !== press.metaKey) return false;
  const typed = press.key.toLowerCase();
  // Some layouts need Shift to reach a sign at all.
  if (typed === keys.key) return keys.shift === press.shiftKey || (press.shiftKey && /^[\p{P}\p{S}]$/u.test(typed));
  // The key's place counts only where Shift, Option or a non-Latin layout hides its letter or digit.
  const hidden = press.code.startsWith('Digit') || !/^[ -~]$/.test(typed);
  const place = /^(?:Key|Digit)(.)$/.exec(press.code)?.[1]?.toLowerCase();
  return hidden && place === keys.key && keys.shift === press.shiftKey;
}
