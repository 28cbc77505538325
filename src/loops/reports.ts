// One line for each pass in the loop agent's chat. It costs no tokens, and tells when a loop runs for nothing.
import { attempt } from '../base/answer.ts';
import { _trimWords, corta } from '../base/prose.ts';
import type { LoopParts } from './parts.ts';
import type { LoopPorts } from './ports.ts';
import type { Loop, LoopRun } from './records.ts';
import { fmtAgoEs, schedText } from './times.ts';
import { loopTypeOf } from './types.ts';

const MOST_WORDS = 30;
const FEWEST_WORDS = 10;
const ERROR_WORDS = 12;
/** The longest report. A text without blanks, such as data or Chinese, is one word. */
const MOST_CHARACTERS = 500;

const CUT_SHORT =
  'pasada interrumpida antes de terminar (cierre o reinicio de Telvano); no cuenta como hallazgo y se reintentará en la siguiente vuelta.';

/** What the report says of a pass. Counts the quiet ones. */
function bodyOf(loop: Loop, state: LoopRun['state'], note: string, now: number): string {
  switch (state) {
    case 'ok':
      loop._dry = 0;
      loop._lastFind = now;
      return _trimWords(note, MOST_WORDS);
    case 'vigilando':
    case 'vacía': {
      const dry = (loop._dry ?? 0) + 1;
      loop._dry = dry;
      const since = loop._lastFind ? fmtAgoEs(loop._lastFind, now) : `${dry} pasadas`;
      return `sin hallazgos (${dry} pasadas seguidas, nada nuevo desde hace ${since}). Si sigue así, conviene pararlo y dedicar el tiempo a otra cosa.`;
    }
    case 'error':
      return `falló la pasada: ${_trimWords(note, ERROR_WORDS)}. Revisa el objetivo o el modelo antes de dejarlo corriendo.`;
    default:
      return CUT_SHORT;
  }
}

function explained(body: string, loop: Loop): string {
  if (body.split(/\s+/, FEWEST_WORDS).length >= FEWEST_WORDS) return body;
  return `${body} (bucle de tipo ${loopTypeOf(loop.type).name}, ${schedText(loop)}).`;
}

export function createReports({ clock, report }: LoopPorts): LoopParts['loopReport'] {
  return (loop, state, note, saysAll) =>
    void attempt(() => {
      const body = saysAll ? `⚠ ${note}` : explained(bodyOf(loop, state, note, clock.now()), loop);
      report(`**${loop.name}** — ${corta(_trimWords(body, MOST_WORDS), MOST_CHARACTERS)}`);
    });
}
