// What the replies that were sent back have left undone. The user has not seen them, and the last one may sound as if all
// were well.
import { isPerhapsDone } from '../../../outcome/checkpoint/replays.ts';
import { mayBeDone } from '../../../outcome/directives/outcomes.ts';
import { hasFailed, toldAsFailed } from '../../../outcome/line-text.ts';
import type { Reply } from './reply.ts';

/**
 * What failed or was refused for the turn's tasks, or may be done or not, unless it was done since or this reply tells
 * of it, or an earlier one that the user has seen.
 */
export function unseenFailures({ host: { panel, history }, actions, repeats }: Reply): string[] {
  const messages = history();
  const start = messages.findIndex((message) => panel._turnTaskUsers?.includes(message));
  const since = start < 0 ? [] : messages.slice(start);
  const told = (isHidden: boolean) =>
    since.filter(({ _hidden }) => Boolean(_hidden) === isHidden).flatMap(({ appActions }) => appActions ?? []);

  const launched = since.flatMap(({ _directiveIntent }) => _directiveIntent?.signatures ?? []);
  const latest = new Set(new Map(launched.map(({ hash, outcome }) => [hash, outcome])).values());
  const replaced = launched.flatMap(({ outcome }) => (outcome && !latest.has(outcome) ? outcome : []));
  const ran = since.flatMap(({ toolActions }) => toolActions ?? []);
  const known = new Set([...actions, ...told(false), ...replaced, ...toldAsFailed(ran)]);
  const isDoubtTold = repeats.some(isPerhapsDone);
  return [...new Set(told(true))].filter(
    (one) => hasFailed(one) && !known.has(one) && !(isDoubtTold && mayBeDone(one)),
  );
}
