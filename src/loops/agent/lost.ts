// What agents replace or delete of loops. It goes whole into the loop agent's chat, from where a word brings it back.
import type { ChatMessage } from '../../conversations/records.ts';
import { path, quoted } from '../../turns/context/names.ts';
import { capRecentMessages, contentOf, serializedLength } from '../../turns/transcript.ts';
import { wantedOf } from '../live/merge.ts';
import { isSetting } from '../live/sound.ts';
import type { LoopList, LoopParts } from '../parts.ts';
import type { Loop, LoopFinding, LoopSettings } from '../records.ts';
import { fmtSched } from '../times.ts';
import { loopTypeOf } from '../types.ts';

/** A message of the application's in the loop agent's chat. One with an id stays when old reports go. */
export type Notice = Pick<ChatMessage, 'content' | 'text' | '_qid'>;

type Setting = [field: string, value: unknown];

/** The longest loop that can be kept. The prompt of an agent holds about twice as much of its chat. */
const MOST = 60_000;

/** A chat up to this length reaches its agent whole. Of a longer one, only so much of its end surely does. */
const READ_WHOLE = 80_000;
const SURELY_READ = 20_000;

const BRING_BACK = 'Si lo quieres de vuelta, dímelo aquí.';

const FURTHER_UP =
  'What agents have replaced or deleted of loops further up in this chat, word for word, whatever a summary says:';

/** How the user reads the settings. That of a context chat is an id, which says nothing to him. */
const SHOWN: { [field: string]: (loop: LoopSettings) => string } = {
  name: ({ name }) => `**Nombre:** ${name}`,
  task: ({ task }) => `**Objetivo:** ${task}`,
  stopWhen: ({ stopWhen }) => `**Criterio de parada:** ${stopWhen}`,
  gate: ({ gate }) => `**Disparador:** ${gate}`,
  intervalMin: (loop) => `**Tiempo:** ${fmtSched(loop)}`,
  type: ({ type }) => `**Tipo:** ${loopTypeOf(type).name}`,
  skills: ({ skills }) => `**Skills:** ${skills.join(', ')}`,
  model: ({ model }) => `**Modelo:** ${model}`,
};

/** What is wanted of the loop, as far as it says anything. */
const settingsOf = (loop: Loop): Setting[] =>
  Object.entries(wantedOf(loop)).filter(([field, value]) => isSetting(field) && String(value ?? '') !== '');

export const isTooLong = (loop: Loop): boolean => JSON.stringify(settingsOf(loop)).length > MOST;

/** The value on one line, as the agent can put it into a directive. */
const inert = (value: unknown): string =>
  Array.isArray(value) ? `[${value.map(inert).join(', ')}]` : path(String(value));

const ID = 'loop-lost:';
const newId = () => ID + crypto.randomUUID();

/** The user is shown what is lost, and the agent told all that a directive needs to bring it back. */
function noticeOf(loop: Loop, what: string, lost: Setting[], told: string, needed: Setting[]): Notice {
  const shown = lost.flatMap(([field]) => SHOWN[field]?.(wantedOf(loop)) ?? []);
  const fields = needed.map(([field, value]) => `${field}: ${inert(value)}`);
  return {
    text: [`**${loop.name}** — un agente ha ${what}`, ...shown, BRING_BACK].join('\n\n'),
    content: `[${[told, ...fields].join('\n')}]`,
    _qid: newId(),
  };
}

/** What an edit replaces. Nothing when it only adds. */
function replacedBy(edit: Partial<LoopSettings>, loop: Loop): Notice | undefined {
  const isReplaced = ([field, value]: Setting) =>
    field in edit && String(edit[field as keyof LoopSettings]) !== String(value);
  const lost = settingsOf(loop).filter(isReplaced);
  if (lost.length === 0) return undefined;
  const told = `An agent has changed the loop ${quoted(loop.name)}, id ${path(loop.id)}. Before, it said:`;
  // Without them, a gate that came with a new task would stay when the old one is back.
  const empty = Object.keys(edit).filter((field) => !settingsOf(loop).some(([known]) => known === field));
  const needed = [...empty.map((field): Setting => [field, '']), ...lost];
  const fields = needed.map(([field, value]): Setting => [field === 'name' ? 'newName' : field, value]);
  return noticeOf(loop, 'cambiado este bucle. Antes decía:', lost, told, fields);
}

/** `isOn`: whether it may run at once when it is made again. */
function deleted(loop: Loop, isOn: boolean): Notice {
  const lost = settingsOf(loop);
  const place: Setting[] = loop.folder ? [['workspace', loop.folder]] : [];
  const told = 'An agent has deleted a loop. loop_create makes it again, with all these fields:';
  return noticeOf(loop, 'borrado este bucle. Era así:', lost, told, [...lost, ...place, ['enabled', isOn]]);
}

/** What a loop had found that is about to be deleted. */
const foundBy = ({ name }: Loop, { text }: LoopFinding): Notice => ({
  text: `**${name}** había encontrado:\n\n${text}`,
  content: `[The loop ${quoted(name)} had found: ${inert(text)}]`,
  _qid: newId(),
});

/** What was lost so far up in the loop agent's chat that it may know it by a summary alone. */
export function lostFurtherUp(history: readonly ChatMessage[]): string {
  if (serializedLength(history) <= READ_WHOLE) return '';
  const recent = new Set(capRecentMessages(history, SURELY_READ));
  const lost = history.filter((message) => message._qid?.startsWith(ID) && !recent.has(message));
  if (lost.length === 0) return '';
  return `\n\n[${[FURTHER_UP, ...capRecentMessages(lost, 2 * MOST).map(contentOf)].join('\n')}]`;
}

/** The list for agents. It tells what they take from a loop. */
export const listForAgents = (
  { list, memories }: Pick<LoopParts, 'list' | 'memories'>,
  tell: (notice: Notice) => void,
): LoopList => ({
  ...list,
  editLoop(loop, edit) {
    const notice = replacedBy(edit, loop);
    if (notice) tell(notice);
    return list.editLoop(loop, edit);
  },
  deleteLoops(loops) {
    for (const loop of loops) {
      for (const finding of memories.of(loop.id).findings?.toReversed() ?? []) tell(foundBy(loop, finding));
      tell(deleted(loop, loop.enabled && !list.mustWait(loop)));
    }
    return list.deleteLoops(loops);
  },
});
