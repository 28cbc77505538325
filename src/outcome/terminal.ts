// How the history keeps a turn that was cut or failed, so that nothing repeats what it may have done.
import { ACCIONES_INCOMPLETAS } from '../accounts/failures/external-kill.ts';
import { asTold, isUnfinished } from '../agents/unfinished.ts';
import { type KeyValueStorage, writeStored } from '../base/storage.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import { checkpointKey } from '../conversations/record/sent.ts';
import type { ChatMessage } from '../conversations/records.ts';
import type { OutcomeParts } from './ports.ts';
import type { TurnEffects } from './turn.ts';

const ACTIONS_LENGTH_MAX = 8192;

const NOTHING_KNOWN =
  '[El intento anterior se cortó a media tarea y NO consta qué llegó a ejecutar: COMPRUEBA el estado real antes de ' +
  'rehacer nada, y continúa desde donde estuviera]';
const DONE = '[Acciones ya ejecutadas en el intento anterior — NO las repitas, continua desde donde quedo: ';
const UNFINISHED = '[En marcha cuando se cortó, o no consta que terminara — COMPRUEBA cómo quedó antes de repetirlo: ';
const MORE = ' · hay más acciones que no constan aquí: COMPRUEBA el estado real antes de rehacer nada';

export const mayHaveActed = ({ safeToReplay, hadAction, actions }: TurnEffects) =>
  safeToReplay === false || hadAction === true || Boolean(actions?.length);

function firstThatFit(actions: string[]): string[] {
  let length = 0;
  const tooMuch = actions.findIndex((action) => {
    length += action.length;
    return length > ACTIONS_LENGTH_MAX;
  });
  return tooMuch < 0 ? actions : actions.slice(0, tooMuch);
}

/**
 * The hidden note to the agent. An empty list means that nothing is known, not that nothing was done. What still ran
 * comes first, so that no long list pushes it out.
 */
export function avisoAccionesHechas(done: readonly unknown[] = []): ChatMessage {
  const actions = done.map(String);
  const isDone = (action: string) => !isUnfinished(action);
  const kept = firstThatFit([...actions.filter(isUnfinished), ...actions.filter(isDone)]);
  const isWhole = kept.length === actions.length && !actions.includes(ACCIONES_INCOMPLETAS);
  const listed = (head: string, list: string[]) => (list.length > 0 ? [head + list.join(' · ')] : []);
  const told = [...listed(UNFINISHED, kept.filter(isUnfinished).map(asTold)), ...listed(DONE, kept.filter(isDone))];
  const content = actions.length === 0 ? NOTHING_KNOWN : `${told.join('] ')}${isWhole ? '' : MORE}]`;
  return { role: 'user', _hidden: true, content, toolActions: kept };
}

/** The message that closes a turn; the note of what it did goes into `history` before it. Adding this one is up to the caller. */
export function terminalTurnMessage(
  history: ChatMessage[],
  answer: TurnEffects,
  content: string,
  ts: number,
): ChatMessage {
  const { error, aborted = false, actions = [], safeToReplay } = answer;
  // A failure may have no words, and have acted all the same.
  if (error === undefined && !aborted) return { role: 'assistant', content, ts };
  const _unsafe = mayHaveActed(answer);
  if (_unsafe) history.push(avisoAccionesHechas(actions));
  return {
    role: 'assistant',
    content,
    ts,
    toolActions: [...actions],
    _unsafe,
    safeToReplay: _unsafe ? false : safeToReplay,
    aborted,
  };
}

/**
 * Ends a turn whose record the store did not take. The chat stands until the user acts, and finds `message` again also
 * after a restart: it is the only word of what the turn has done.
 */
export function stopWithRecord(
  { storage }: { storage: KeyValueStorage },
  { stops }: Pick<OutcomeParts, 'stops'>,
  host: ChatHost,
  message: ChatMessage,
): void {
  host.history().push(message);
  const { turn: chatKey } = host.keys();
  if (chatKey) writeStored(storage, checkpointKey(chatKey), JSON.stringify(message));
  stops.markUserStopped(host);
  host.draw(message);
}
