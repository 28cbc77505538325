// What may be shown of a failure of the Grok CLI, whose own words can hold codes, keys and the user's prompt.
import { TERMINAL_ESCAPE } from '../../../../accounts/failures/diagnostic.ts';
import { recordOf, textOf } from '../../../../base/json.ts';
import { KiB } from '../../../../base/sizes.ts';

const DIAGNOSTIC_MAX = 500;
/** Enough for a diagnostic among terminal codes, and little enough of a flood. */
const READ_MAX = 64 * KiB;

const HARMLESS_PROMPT = new RegExp(
  [
    'prompt (is )?too (long|large)',
    'prompt (is )?exceeds? (the )?(context|limit|maximum)',
    'invalid prompt',
    'prompt file (is )?(missing|invalid|too large)',
  ].join('|'),
  'i',
);

const MASKS: [RegExp, string][] = [
  [/(authorization[\\"']*\s*[:=]\s*[\\"']*)((bearer|basic)\s+)?[^\s;,\\"']+/gi, '$1[redacted]'],
  [/\bbearer\s+[\w.~+/=-]+/gi, 'Bearer [redacted]'],
  [/((api[_ -]?key|access[_ -]?token|refresh[_ -]?token|client[_ -]?secret)\s*[:=]?\s*)[^\s;]+/gi, '$1[redacted]'],
  [/(https?:\/\/)?accounts\.x\.ai[^\s;]*/gi, '[redacted]'],
  [/\b[A-Z0-9]{4}-[A-Z0-9]{4}\b/g, '[redacted]'],
  [/\/(Users|private|tmp|var\/folders)\/[^\s;]*/g, '[redacted]'],
  [/[\w-]{40,}/g, '[redacted]'],
];

/** The beginning on one line. A word that the cut goes through is left out: half a key would not be known for one. */
function headOf(said: string): string {
  const line = said.trimStart().slice(0, READ_MAX).replace(TERMINAL_ESCAPE, '').replace(/\s+/g, ' ').trim();
  const head = line.slice(0, DIAGNOSTIC_MAX);
  return /[\w-]/.test(line.charAt(DIAGNOSTIC_MAX)) ? head.replace(/ ?[\w-]+$/, '') : head;
}

/** The reason that a failure gives, without secrets; the fallback when nothing of it may be shown. */
export function grokFailureMessage(failure: unknown, fallback = 'Grok stopped without returning a diagnostic'): string {
  const { message, error, result } = recordOf(failure);
  const inner = recordOf(result).error;
  const said = [message, recordOf(error).message, error, recordOf(inner).message, inner].find((text) =>
    textOf(text).trim(),
  );
  const head = headOf(textOf(said));
  if (/prompt/i.test(head) && !HARMLESS_PROMPT.test(head)) return fallback;
  const masked = MASKS.reduce((text, [secret, shown]) => text.replace(secret, shown), head);
  if (/secret|password/i.test(masked)) return fallback;
  return /\p{L}{3}/u.test(masked.replaceAll('[redacted]', '')) ? masked : fallback;
}

/** What the genuine program answers to `--version`. */
export function isGrokVersionLine(line: string): boolean {
  return /^grok \d+\.\d+\.\d+ \([0-9a-f]{12}\)( \[(stable|alpha|enterprise)\])?$/.test(line);
}
