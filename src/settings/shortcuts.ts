import type { KeyPress } from '../shell/accelerator.ts';

export interface Shortcut {
  /** The physical key, as "KeyW". */
  code: string;
  meta?: boolean;
  ctrl?: boolean;
  alt?: boolean;
  shift?: boolean;
}

const KEY_NAMES = new Map(
  Object.entries({
    Enter: 'Return',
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

/** Outside macOS, Ctrl stands for Meta. */
export function asPressedOn(mac: boolean, shortcut: Shortcut): Shortcut {
  return mac ? shortcut : { ...shortcut, meta: false, ctrl: shortcut.meta || shortcut.ctrl };
}

/** As "Cmd+Shift+K". */
export function toAccelerator({ code, meta, ctrl, alt, shift }: Shortcut): string {
  const key = /^(?:Key|Digit)(.)$/.exec(code)?.[1] ?? KEY_NAMES.get(code) ?? code;
  return [meta && 'Cmd', ctrl && 'Ctrl', alt && 'Alt', shift && 'Shift', key].filter(Boolean).join('+');
}

/** A modifier more than the shortcut names does not match. */
export function matchSc(press: Omit<KeyPress, 'key'>, shortcut: Shortcut, mac: boolean): boolean {
  const { code, metaKey: meta, ctrlKey: ctrl, altKey: alt, shiftKey: shift } = press;
  const pressed = asPressedOn(mac, { code, meta, ctrl, alt, shift });
  const wanted = asPressedOn(mac, shortcut);
  return (
    code === wanted.code && (['meta', 'ctrl', 'alt', 'shift'] as const).every((key) => !pressed[key] === !wanted[key])
  );
}
