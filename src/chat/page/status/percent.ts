import { randomBase36 } from '../../../base/ids.ts';
import { textOf } from '../../../base/json.ts';
import { type ChatPanel, hostOf } from '../../../conversations/page/panels/index.ts';
import { createEstimates, type Estimates } from '../../progress/estimates.ts';
import { outside } from '../outside.ts';

let estimates: Estimates;

/** The key under which a panel's turn began. Its own changes when its chat is first saved, cleared or replaced. */
const runningKeys = new WeakMap<ChatPanel, string>();

export function loadEstimates(): void {
  estimates = createEstimates(outside.storage, outside.clock);
}

export function pctKeyOf(panel: ChatPanel): string {
  const { doneLine: chat } = hostOf(panel).keys();
  if (chat) return chat;
  panel._pctKey ??= `p${randomBase36(5)}`;
  return panel._pctKey;
}

export const runningKeyOf = (panel: ChatPanel) => runningKeys.get(panel) ?? pctKeyOf(panel);

/** Gives the reader of the run's percentage. */
export function beginPct(key: string, owner: ChatPanel): () => number {
  runningKeys.set(owner, key);
  return estimates.begin(key);
}

export const calibratePct = (key: string, taskText: string) => estimates.calibrate(key, textOf(taskText));

export const pctNoteActivity = (key: string, summary: string) => estimates.noteActivity(key, summary);

/** Stops the run's time until it is begun again. */
export const holdPct = (key: string) => estimates.hold(key);

export const pctClear = (key: string) => estimates.clear(key);

/** Forgets the run of the panel's turn. A start time that stayed behind would make the next one begin near its end. */
export function endPctOf(panel: ChatPanel): void {
  pctClear(runningKeyOf(panel));
  runningKeys.delete(panel);
  pctClear(pctKeyOf(panel));
}
