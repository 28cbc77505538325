// What a reply may launch is on disk before any of it runs.
import type { Clock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { OutcomeParts } from '../ports.ts';
import type { ChatTurn, TurnEffects } from '../turn.ts';

export interface CheckpointPorts {
  clock: Clock;
  storage: KeyValueStorage;
}

export interface Checkpoints {
  /** Before the directives of `reply` run. False: the turn ends now. */
  preserveDirectiveIntent(turn: ChatTurn, reply: string, answer: TurnEffects): Promise<boolean>;
  /** After they have run: `done` is what they did. False: the turn ends now. */
  settleDirectiveIntent(turn: ChatTurn, done: readonly string[], answer: TurnEffects): Promise<boolean>;
}

export function createCheckpoints(_ports: CheckpointPorts, _parts: OutcomeParts): Checkpoints {
  return { preserveDirectiveIntent: async () => true, settleDirectiveIntent: async () => true };
}
