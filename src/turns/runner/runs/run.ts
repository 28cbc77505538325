import type { ModelId } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import type { ChatTurn } from '../../../outcome/turn.ts';
import type { LeftTurn } from '../../records.ts';

/** A turn, with what only the runner's own steps need of it. */
export interface Run extends ChatTurn {
  silentRestart?: boolean;
  /** When Enter was pressed for it, else when it began. */
  readonly t0: number;
  /** The model that was chosen for it; null for the application's, which may not be certain yet. */
  readonly model: ModelId | null;
  /** The chat or its card chose it. */
  readonly modelPinned: boolean;
  /** What the engine tells of a turn that an earlier page began. */
  readonly left?: LeftTurn;
}

/** No later turn has come into the panel. */
export const isLatest = ({ host, reqId, generation }: Run) =>
  host.isCurrent() && host.panel.reqId === reqId && host.panel._turnGen === generation;

/** Weaker than `owns`: also true for a turn that the user has stopped, which still has to be told about. */
export const hasPanel = (run: Run) => isLatest(run) && run.host.keys().turn === run.chatKey;

/** Shows the panel at rest, whatever the window fails at: in a chat that stays busy, all messages wait. */
export function showIdle({ host }: Run): void {
  attempt(() => host.clearStatus());
  attempt(() => host.setBusy(false));
}
