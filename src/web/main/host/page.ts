// What the server asks of its page, by the names under which `web/page` answers.
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { type Clock, pause } from '../../../base/clock.ts';
import { recordOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import type { CommandResult } from '../../records.ts';
import type { BridgeHost } from '../ports.ts';

interface PageParts {
  clock: Clock;
  window: ShellWindow;
  bridge: BridgeHost;
  flush(): Promise<void>;
}

export function createPage({ clock, window, bridge, flush }: PageParts) {
  /** Of a failure there, the user reads only the words. */
  const call = (expression: string) =>
    window.evaluate(expression).catch((failure) => {
      const [first = ''] = messageOf(failure).split('\n');
      throw new Error(first.replace(/^(Uncaught )?\w*Error: /, ''), { cause: failure });
    });

  /** Changes with what is open there, so that no input lands on what has taken its target's place. */
  const place = async () => sha256Hex(String(await call('zuvWebSemanticContext()')));

  return {
    place,

    /** Inside, the page notes whether everything that it starts succeeds. */
    async withEffects<Result>(work: () => Promise<Result>): Promise<Result> {
      await call('api.webBeginEffects()');
      try {
        return await work();
      } finally {
        await attemptAsync(() => call('api.webEndEffects()'));
      }
    },

    settle: () => call('api.webSettleEffects()'),

    /** Resolves once all that an input has brought about is on disk. */
    async commit(): Promise<CommandResult> {
      // What the page does in answer to an event may begin only after it.
      await pause(clock, 0);
      const saved = recordOf(await call('zuvWebCommit()'));
      await flush();
      return { ...saved, ...(await bridge.mark(await place())) } as CommandResult;
    },

    stopAll: async () => recordOf(await call('zuvWebStop()')),

    isIdle: async () => (await call('zuvWebRecoveryIdle()')) === true,
  };
}

export type Page = ReturnType<typeof createPage>;
