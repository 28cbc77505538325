import type { ChatHost } from '../../../conversations/live/host.ts';

/** Its agent has not come to mend the reply, so the user gets that one, with what is wrong with it. */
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
