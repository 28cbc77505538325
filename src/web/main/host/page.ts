// What the server asks of its page, by the names under which `web/page` answers.
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { type Clock, pause } from '../../../base/clock.ts';
import { type Fields, recordOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { ShellWindow } from '../../../shell/index.ts';
import { UNSAVED } from '../../protocol/commands.ts';
import type { CommandResult } from '../../records.ts';
import { HttpFailure } from '../gateway/failure.ts';
import type { BridgeHost } from '../ports.ts';

const ADVICE = 'Si el disco del servidor está lleno, libera espacio: nada se pierde mientras siga en marcha.';

interface PageParts {
  clock: Clock;
  window: ShellWindow;
  bridge: BridgeHost;
  flush(): Promise<void>;
}

export function createPage({ clock, window, bridge, flush }: PageParts) {
  /** Asks the page something. When that fails there, the user reads only the words. */
  const call = (expression: string) =>
    window.evaluate(expression).catch((failure) => {
      const [first = ''] = messageOf(failure).split('\n');
      throw new Error(first.replace(/^(Uncaught )?\w*Error: /, ''), { cause: failure });
    });

  /** A text that changes with what is open in the page, so that no input lands on what has taken its target's place. */
  const place = async () => sha256Hex(String(await call('zuvWebSemanticContext()')));

  /** True when the last input has left something that is not on disk. */
  let isUnsaved = false;

  /** Has the page note from here on whether everything that it starts succeeds. */
  const beginEffects = () => call('api.webBeginEffects()');
  /** Ends that. Nobody has to wait for it: the page does one thing after another. */
  const endEffects = () => void attemptAsync(() => call('api.webEndEffects()'));

  async function withEffects<Result>(work: () => Promise<Result>): Promise<Result> {
    await beginEffects();
    try {
      return await work();
    } finally {
      endEffects();
    }
  }

  async function save(): Promise<Fields> {
    const saved = recordOf(await call('zuvWebCommit()'));
    await flush();
    return saved;
  }

  /** Saves all that an input has brought about. Resolves once it is on disk. */
  async function commit(): Promise<CommandResult> {
    // What the page does in answer to an event may begin only after it.
    await pause(clock, 0);
    isUnsaved = true;
    const saved = await save().catch((failure) => {
      throw new HttpFailure(UNSAVED, `${messageOf(failure)}. ${ADVICE}`);
    });
    isUnsaved = false;
    return { ...saved, ...(await bridge.mark(await place())) } as CommandResult;
  }

  return {
    place,
    beginEffects,
    endEffects,
    withEffects,
    commit,

    /**
     * Saves what could not be saved before. While that fails, an input is refused before it acts, so that the user need
     * not review it.
     */
    async checkSaving(hasBegunEffects = false): Promise<void> {
      if (isUnsaved) await (hasBegunEffects ? commit() : withEffects(commit));
    },

    settle: () => call('api.webSettleEffects()'),

    stopAll: async () => recordOf(await call('zuvWebStop()')),

    isIdle: async () => (await call('zuvWebRecoveryIdle()')) === true,
  };
}

export type Page = ReturnType<typeof createPage>;
