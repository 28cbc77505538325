// The tasks that wait for the connection go on once it is back.
import { attempt } from '../../../base/answer.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { waits } from '../../waits.ts';
import { hasOpenTask, isIdle } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createConnectionWatch({ clock, chats, isOnline, onOnline }: RunnerPorts, parts: Parts) {
  function resume(host: ChatHost): void {
    const { panel } = host;
    if (!panel._connStalled || !isIdle(host) || !hasOpenTask(host)) return;
    // Also when the chat may not go on: a refusal that shows would come again with each look.
    Object.assign(panel, { _connStalled: false, _connMsgShown: false });
    if (parts.stops.autoTurnAllowed(host)) parts.runs.start(host, { automatic: true });
  }

  /** Whether the connection really works shows in the turns. */
  function resumeConnStalled(): void {
    for (const host of chats.all()) attempt(() => resume(host));
  }

  return function start(): void {
    onOnline(() => clock.after(waits.connectionBack, resumeConnStalled));
    clock.every(waits.connectionPoll, () => isOnline() && resumeConnStalled());
  };
}
