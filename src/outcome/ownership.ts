import type { ChatHost } from '../conversations/live/host.ts';
import type { StopGate } from './ports.ts';

/**
 * Notes what a turn owns, once it has its request, its generation and its tasks. Answers the test whether it still
 * does.
 */
export function captureTurnOwnership(
  host: ChatHost,
  { isUserStopped }: Pick<StopGate, 'isUserStopped'>,
): () => boolean {
  const { panel } = host;
  const history = host.history();
  const { reqId, _turnGen, convId, _turnTaskUsers, _turnTaskCards } = panel;
  return () =>
    host.isCurrent() &&
    panel.reqId === reqId &&
    panel._turnGen === _turnGen &&
    panel.convId === convId &&
    host.history() === history &&
    panel._turnTaskUsers === _turnTaskUsers &&
    panel._turnTaskCards === _turnTaskCards &&
    !isUserStopped(host);
}
