// The done line of a turn, and what the agent learns of its directives.
import { firstText, textOf } from '../../base/json.ts';
import { _trimWords } from '../../base/prose.ts';
import type { Attachment } from '../../chat/records.ts';
import { _esAviso, isCompactionNote } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { shortName } from '../../ui/names.ts';
import { hasFailed, listed } from '../line-text.ts';
import type { OutcomePorts } from '../ports.ts';
import type { Lines } from '../reply-outcome.ts';
import { isVisible } from '../tasks/kinds.ts';

const ANSWERED = 'Respuesta: ';
const ANSWERED_WORDS = 8;

/** What the agent's next turn is told of these actions. */
function outcomesOf(actions: readonly string[]): string {
  const confirmed = actions.filter((action) => !hasFailed(action));
  return (
    `[VERIFIED app outcomes — Confirmed changes: ${listed(confirmed)}. Attempted but failed: ` +
    `${listed(actions.filter(hasFailed))}. Failed operations are not completed changes; do not claim success or ` +
    'repeat confirmed actions.]'
  );
}

function filesOf([first, ...others]: readonly Attachment[] = []): string {
  if (!first) return '';
  return shortName(first.name) + (others.length > 0 ? ` y ${others.length} más` : '');
}

/**
 * The line of a plain answer, which repeats the question. One of files alone has no words but those that tell the agent
 * to read them.
 */
function answered(history: readonly ChatMessage[]): string {
  const question = history.findLast((message) => isVisible(message) && !isCompactionNote(message));
  const beginning = (text: unknown) => _trimWords(textOf(text), ANSWERED_WORDS);
  // The name of one file may have as many words.
  const words = firstText(beginning(question?.text), filesOf(question?.attachments), beginning(question?.content));
  return words && ANSWERED + words;
}

export function createCommit({ nuevaClaveLinea }: OutcomePorts): Lines['commitActions'] {
  return function commitActions(host, message, line) {
    const { key, mayDerive = false, isRecord = false } = line;
    const history = host.history();
    // Two models that answer one turn may give the same directives.
    const actions = [...new Set(line.actions)];
    line.actions.length = 0;
    const summary = line.summary || (mayDerive && actions.length === 0 ? answered(history) : '');
    const hasLine = (summary !== '' || actions.length > 0) && !_esAviso(message);
    if (hasLine) {
      Object.assign(message, {
        ...(actions.length > 0 && { appActions: actions }),
        ...(summary && { appSummary: summary }),
        ...(isRecord ? { appSoloRegistro: true } : { appRk: key || nuevaClaveLinea(host.keys().doneLine) }),
      });
    }
    if (actions.length > 0) history.push({ role: 'user', _system: true, content: outcomesOf(actions) });
    return message.appRk;
  };
}
