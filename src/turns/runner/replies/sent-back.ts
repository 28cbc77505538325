import type { ChatHost } from '../../../conversations/live/host.ts';

/** Shows the user the reply that was sent back, with what is wrong with it, when its agent has not come to mend it. */
export function showSentBack(host: ChatHost): void {
  const { panel } = host;
  const { reply, issue = '' } = panel._sentBack ?? {};
  panel._sentBack = null;
  if (!reply?.content) return;
  delete reply._hidden;
  if (!host.history().includes(reply)) host.history().push(reply);
  host.draw(reply);
  host.warn(reply, issue);
}
