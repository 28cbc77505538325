// A turn that failed for its model, while the chat waits to hear what can be done.
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { FailedTurn } from '../../records.ts';
import type { Parts } from '../parts.ts';
import { holdBack } from '../queue/order.ts';

export interface ModelFailure {
  model: string;
  mayGoOn(): boolean;
  /** False once the user stopped the chat, another turn began in it or it left its panel. Asked after each wait. */
  isCurrent(): boolean;
  runAgain(): void;
  close(note: string): void;
}

export function modelFailure(
  { failures, runs, stops, tasks }: Parts,
  host: ChatHost,
  answer: FailedTurn,
): ModelFailure {
  const { panel } = host;
  const { _turnGen, _turnModel = '' } = panel;
  const history = host.history();
  const { length } = history;
  // Not only for the next try: the user or a restart may go on with the task before it comes to that.
  failures.conLoHecho(host, answer);
  const done = history[length];
  return {
    model: _turnModel,
    mayGoOn: () => stops.autoTurnAllowed(host, { counts: false }),
    isCurrent: () => host.isCurrent() && panel._turnGen === _turnGen && !stops.isUserStopped(host),
    runAgain: () => runs.start(host, { automatic: true }),
    close(note) {
      // The end of a turn tells by itself what was done.
      if (done && history.at(-1) === done) history.pop();
      failures.cierraTurnoConNota(host, answer, note);
      holdBack(host, { tasks });
    },
  };
}
