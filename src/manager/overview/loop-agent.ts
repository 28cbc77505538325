import type { Asked } from '../../conversations/records.ts';
import { type Agent, rowOf } from './agent.ts';
import type { SpaceCard } from './overview.ts';

/** The id of the loop agent's card. No workspace has it. */
export const LOOP_AGENT = '__zuv_loops__';

const NAME = 'Agente de bucles';
const ROW = 'Bucles';

export interface LoopAgent extends Pick<Agent, 'isWorking' | 'rest' | 'status' | 'turnModels' | 'nextModel'> {
  /** What it asks the user. */
  question?: Asked;
  /** What it has done last, and whether the user has accepted it. */
  done: { text: string; rk: string; isGreen: boolean } | null;
}

/**
 * The loop agent has a card while it works, asks or is about to try again, and until the user has accepted what it has
 * done.
 */
export function loopAgentCard({ done, question, ...agent }: LoopAgent, now: number): SpaceCard | undefined {
  if (!agent.isWorking && !agent.rest && !question && (!done || done.isGreen)) return undefined;
  const chat = { id: LOOP_AGENT, title: ROW, titleCustom: true, updatedAt: now, lastSummary: done?.text, question };
  const line = { key: done?.rk ?? '', isGreen: done?.isGreen ?? false };
  return {
    id: LOOP_AGENT,
    name: NAME,
    rows: [rowOf({ ...agent, convId: LOOP_AGENT, chat, line, owed: [], asked: [] }, now)],
  };
}
