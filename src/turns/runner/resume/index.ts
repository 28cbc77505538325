// How a chat goes on by itself after a restart, or after an error on another model.
import { isAnswer } from '../../../conversations/message-kinds.ts';
import { tasksOfTurn } from '../../../outcome/tasks/kinds.ts';
import type { Parts, Resume } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { letFollow } from '../queue/order.ts';
import { createCardReplies } from './card-replies.ts';
import { resumableErrorAt } from './errors.ts';
import { createRestart } from './restart.ts';

const GO_ON =
  '[The task above was interrupted by an error/limit, not finished. CONTINUE it now exactly where it left off: check ' +
  'what was already completed and do NOT redo it; finish the remaining work.]';

/** Goes on in a chat that ended on an error, after its user has chosen another model. */
function createAfterError({ runs, stops, web }: Parts): Pick<Resume, 'resumableAfterError' | 'continueAfterError'> {
  return {
    // Another model is no order to go on with what the user has stopped.
    resumableAfterError: (host) => (stops.isUserStopped(host) ? undefined : resumableErrorAt(host.history())),

    continueAfterError(host) {
      if (web.webExecutionBlocked()) return;
      const history = host.history();
      const failedAt = history.findLastIndex(isAnswer);
      const error = history[failedAt];
      // What stood behind the task counts on it still, but not what a stop had left there before.
      letFollow(host, Math.min(...tasksOfTurn(history, failedAt).map(({ ts = 0 }) => ts)));
      // It stays in the chat because it happened, but is the chat's trouble no more.
      if (error) error._retried = true;
      history.push({ role: 'user', content: GO_ON, _system: true });
      void host.save();
      host.panel._resumed = false;
      runs.start(host, { automatic: true });
    },
  };
}

export function createResume(ports: RunnerPorts, parts: Parts): Resume {
  return {
    ...createRestart(ports, parts),
    ...createAfterError(parts),
    respuestaDeTarjetaEnChat: createCardReplies(ports.board),
  };
}
