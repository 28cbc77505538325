import type { ChatMessage } from '../src/conversations/records.ts';
import type { Turn, TurnPrompt } from '../src/turns/main/turn.ts';

let turnsMade = 0;

/** The user speaks first, then each side in turn. */
export const historyOf = (...contents: string[]): ChatMessage[] =>
  contents.map((content, at) => ({ role: at % 2 ? 'assistant' : 'user', content }));

/** Each has a request id of its own, because a stop's mark outlives its test. */
export function turnOf(fields: Partial<Turn> = {}): Turn {
  return {
    reqId: `turn${++turnsMade}`,
    messages: historyOf('Hola'),
    model: 'claude-opus-5',
    modelPinned: false,
    onProgress() {},
    ...fields,
  };
}

/** Every piece is its own name, so that a test can read their order off a prompt. */
export function promptOf(fields: Partial<TurnPrompt> = {}): TurnPrompt {
  return {
    folder: '/project',
    carpetaDocs: '/project',
    instructions: '<instructions>',
    lang: undefined,
    openTask: [],
    convo: '<convo>',
    langNote: '<langNote>',
    noteA: '<noteA>',
    noteB: '<noteB>',
    noteC: '<noteC>',
    tailT: '<tailT>',
    identityNote: '',
    directive: '<directive>',
    shownName: 'Opus 5',
    vaultInjected: false,
    mandatesCross: false,
    ...fields,
  };
}
