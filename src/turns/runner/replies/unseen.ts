// What the replies that were sent back have left undone. The user has not seen them, and the last one may sound as if all
// were well.
import type { ChatHost } from '../../../conversations/live/host.ts';
import { isPerhapsDone } from '../../../outcome/checkpoint/replays.ts';
import { hasFailed } from '../../../outcome/line-text.ts';

/** The directives of the turn's tasks that failed or were not repeated, unless the user knows or they were done since. */
export function unseenFailures({ panel, history }: ChatHost): string[] {
  const messages = history();
  const start = messages.findIndex((message) => panel._turnTaskUsers?.includes(message));
  const since = start < 0 ? [] : messages.slice(start);
  const launched = since.flatMap(({ _directiveIntent }) => _directiveIntent?.signatures ?? []);
  const latest = new Map(launched.map(({ hash, outcome }) => [hash, outcome]));
  const left = new Set([...latest.values()].filter((outcome) => outcome && hasFailed(outcome)));
  const told = (isHidden: boolean) =>
    since.filter(({ _hidden }) => Boolean(_hidden) === isHidden).flatMap(({ appActions }) => appActions ?? []);
  const known = new Set(told(false));
  return [...new Set(told(true))].filter((one) => (left.has(one) || isPerhapsDone(one)) && !known.has(one));
}
