import { parseJson, recordOf } from '../base/json.ts';
import type { KeyPress } from '../shell/accelerator.ts';

export interface Shortcut {
  /** The physical key, as "KeyW". */
  code: string;
  meta?: boolean;
  ctrl?: boolean;
  alt?: boolean;
  shift?: boolean;
}

export const ACTIONS = ['newPanel', 'close', 'dictate'] as const;

export type Action = (typeof ACTIONS)[number];

export type Shortcuts = Record<Action, Shortcut>;

export const SC_DEFAULTS: Readonly<Shortcuts> = {
  newPanel: { meta: true, ctrl: false, alt: false, shift: false, code: 'KeyT' },
  close: { meta: true, ctrl: false, alt: false, shift: false, code: 'KeyW' },
  dictate: { meta: true, ctrl: false, alt: false, shift: false, code: 'KeyD' },
};

const KEY_LABELS = new Map(
  Object.entries({
    Enter: '↩',
    Escape: 'Esc',
    Slash: '/',
    Period: '.',
    Comma: ',',
    Minus: '-',
    Equal: '=',
    Backquote: '`',
    BracketLeft: '[',
    BracketRight: ']',
  }),
);

const MODIFIER = /^(Meta|Control|Alt|Shift)(Left|Right|Graph)?$/;

/** Reads the stored shortcuts. An action without a readable shortcut keeps its default. */
export function readShortcuts(stored: string | null): Shortcuts {
  const found = recordOf(parseJson(stored));
  const shortcuts = { ...SC_DEFAULTS };
  for (const action of ACTIONS) {
    const { meta, ctrl, alt, shift, code } = recordOf(found[action]);
    if (typeof code !== 'string' || code === '') continue;
    shortcuts[action] = { meta: Boolean(meta), ctrl: Boolean(ctrl), alt: Boolean(alt), shift: Boolean(shift), code };
  }
  return shortcuts;
}

export function shortcutOf({ metaKey, ctrlKey, altKey, shiftKey, code }: Omit<KeyPress, 'key'>): Shortcut {
  return { meta: metaKey, ctrl: ctrlKey, alt: altKey, shift: shiftKey, code };
}

/** Whether a key can be recorded. False for a modifier alone, and for a key that could not be told again. */
export const isRecordable = ({ key, code }: Pick<KeyPress, 'key' | 'code'>) =>
  code !== '' && code !== 'Unidentified' && !MODIFIER.test(key) && !MODIFIER.test(code);

/** Whether the key also types, or works a dialog. */
export const isBareKey = ({ meta, ctrl, alt, code }: Shortcut) => !meta && !ctrl && !alt && !/^F\d/.test(code);

/** The keys as they are pressed. Outside macOS, Ctrl stands for Meta. */
function asPressedOn(mac: boolean, shortcut: Shortcut): Shortcut {
  return mac ? shortcut : { ...shortcut, meta: false, ctrl: shortcut.meta || shortcut.ctrl };
}

export const keyLabel = (code: string) => /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? KEY_LABELS.get(code) ?? code;

/** The shortcut as "⇧⌘K". */
export function formatSc(shortcut?: Shortcut | null): string {
  if (!shortcut) return '—';
  const { code, meta, ctrl, alt, shift } = shortcut;
  return [ctrl && '⌃', alt && '⌥', shift && '⇧', meta && '⌘', keyLabel(code)].filter(Boolean).join('');
}

/** The shortcut as "Cmd+Shift+K". */
export function toAccelerator(shortcut?: Shortcut | null): string {
  if (!shortcut) return '';
  const { code, meta, ctrl, alt, shift } = shortcut;
  const key = code === 'Enter' ? 'Return' : keyLabel(code);
  return [meta && 'Cmd', ctrl && 'Ctrl', alt && 'Alt', shift && 'Shift', key].filter(Boolean).join('+');
}

/** What the user is shown: only a Mac's keyboard bears the symbols. */
export const shortcutText = (shortcut: Shortcut, mac: boolean) =>
  mac ? formatSc(shortcut) : toAccelerator(asPressedOn(mac, shortcut));

export function sameShortcut(one: Shortcut, other: Shortcut, mac: boolean): boolean {
  const [a, b] = [asPressedOn(mac, one), asPressedOn(mac, other)];
  return a.code === b.code && (['meta', 'ctrl', 'alt', 'shift'] as const).every((key) => !a[key] === !b[key]);
}

/** Whether the press is the shortcut. A modifier more than that names does not match. */
export function matchSc(press: Omit<KeyPress, 'key'>, shortcut: Shortcut | null | undefined, mac: boolean): boolean {
  return shortcut ? sameShortcut(shortcutOf(press), shortcut, mac) : false;
}
