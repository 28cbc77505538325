// Which keys no shortcut gets, as the user writes with them or another command has them.
import { t } from '../ui/strings.ts';
import {
  ACTIONS,
  type Action,
  isBareKey,
  keyLabel,
  SC_DEFAULTS,
  type Shortcut,
  type Shortcuts,
  sameShortcut,
  shortcutText,
} from './shortcuts.ts';

/** The key of each action's name, which is also the id of its button. */
export const BUTTONS = { newPanel: 'scNew', close: 'scClose', dictate: 'scDictate' } as const;

const IN_FIELDS = { A: 'Seleccionar todo', C: 'Copiar', V: 'Pegar', X: 'Cortar' };
const ZOOM = Object.fromEntries(
  ['+', '=', '-', '0', 'NumpadAdd', 'NumpadSubtract'].map((key) => [key, 'Tamaño del texto']),
);

/** The fixed commands with Ctrl or ⌘, by what stands on the key. */
const COMMANDS = new Map(
  Object.entries({
    ...IN_FIELDS,
    ...ZOOM,
    Z: 'Deshacer',
    Y: 'Rehacer',
    F: 'Buscar',
    N: 'Nueva tarjeta',
    K: 'Tablero',
    P: 'Prompts',
    S: 'Skills',
    L: 'Loops',
    Q: 'Salir',
    ',': 'Telegram',
  }),
);
const WITH_SHIFT = new Map(Object.entries({ ...IN_FIELDS, ...ZOOM, Z: 'Rehacer', N: 'Nuevo espacio de trabajo' }));

const MOVES = /^(Arrow|Home|End|Page|Tab|F6$|F10$)/;
const DELETES = /^(Backspace|Delete|Insert)/;

/** Whether ⌥ types a letter or a common sign there. On a Spanish Mac, ⌥2 is the @. */
const typesWithOption = ({ meta, ctrl, alt }: Shortcut, typed: string) =>
  alt && !meta && !ctrl && /^(?:[!-~]|\p{L}|Dead)$/u.test(typed);

/** The fixed command that has these keys. `typed` is what the key types: its place differs from keyboard to keyboard. */
function fixedCommand({ code, meta, ctrl, alt, shift }: Shortcut, typed: string): string | undefined {
  if (MOVES.test(code)) return 'Moverse';
  if (DELETES.test(code)) return 'Borrar';
  if (alt && shift && code === 'Enter') return 'Seleccionar chat';
  if (alt || !(meta || ctrl)) return undefined;
  const labels = [keyLabel(code.replace(/^Numpad(?=\d)/, 'Digit')), typed.toUpperCase()];
  if (!shift && labels.some((label) => /^[1-9]$/.test(label))) return 'Cambiar de espacio de trabajo';
  const commands = shift ? WITH_SHIFT : COMMANDS;
  return labels.map((label) => commands.get(label)).find(Boolean);
}

/** Why the action cannot have this shortcut; undefined when it can. */
export function objectionTo(
  shortcut: Shortcut,
  action: Action,
  shortcuts: Shortcuts,
  mac: boolean,
  typed = '',
): string | undefined {
  const text = shortcutText(shortcut, mac);
  if (isBareKey(shortcut) || (mac && typesWithOption(shortcut, typed))) return `«${text}» hace falta para escribir`;
  const isStandard = (other: Action) => sameShortcut(shortcuts[other], SC_DEFAULTS[other], mac);
  // A standard shortcut is the letter that the user reads, wherever that is.
  const asRead = { ...shortcut, code: `Key${typed.toUpperCase()}` };
  const holder = ACTIONS.find(
    (other) =>
      other !== action &&
      (sameShortcut(shortcut, shortcuts[other], mac) ||
        (isStandard(other) && sameShortcut(asRead, shortcuts[other], mac))),
  );
  const command = holder ? t(BUTTONS[holder]) : fixedCommand(shortcut, typed);
  return command && `«${text}» ya es el atajo de «${command}»`;
}

/** Gives every action whose shortcut it cannot have the standard one again, and answers with what to tell of that. */
export function returnTakenKeys(shortcuts: Shortcuts, mac: boolean): string[] {
  for (const action of ACTIONS) {
    const standard = SC_DEFAULTS[action];
    if (sameShortcut(shortcuts[action], standard, mac)) continue;
    const objection = objectionTo(shortcuts[action], action, shortcuts, mac);
    if (!objection) continue;
    shortcuts[action] = standard;
    const told = `${objection}: el de «${t(BUTTONS[action])}» vuelve a ser ${shortcutText(standard, mac)}.`;
    // The standard one may be what another action was given meanwhile.
    return [told, ...returnTakenKeys(shortcuts, mac)];
  }
  return [];
}
