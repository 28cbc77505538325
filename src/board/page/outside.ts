import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import type { AnswerLines } from '../lines/index.ts';
import type { BoardSession } from '../session/index.ts';

export type Ports = Pick<Neighbours, 'cards' | 'managerView' | 'tasks' | 'turns' | 'updates' | 'web'>;

/** What the board is given from outside. This and the others here are filled by `start`. */
export const outside = {} as PageContext & Ports;

/** The board's document and all that is done with it: `session.live.KB` is the live one. */
export const session = {} as BoardSession;

export const answerLines = {} as AnswerLines;
