// On the local platform the Claude CLI may answer while work that it began goes on, and give its real answer later.
// Such a turn waits for that.
import type { ChildProcess } from 'node:child_process';
import type { Cancel } from '../../../base/clock.ts';
import type { Fields } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { RunProgress, RunResult } from '../../records.ts';
import { waits } from '../../waits.ts';
import { hasExited } from '../processes/groups.ts';
import type { Processes } from '../processes/index.ts';
import { createInterimAnswers, type InterimAnswers, sinCierre } from './interim.ts';
import { rastreador } from './tracker.ts';

type Counted = Pick<RunResult, 'text' | 'tokens' | 'inputTokens'>;

export interface BackgroundWatch {
  /** Takes an event before the driver reads it; `last` is what the result before it said. */
  note(event: Fields, last: Counted): void;
  /** Judges a result that the driver has read. */
  judge(result: Counted): void;
  /** Whether the last result was no answer yet. */
  isWaiting(): boolean;
  /** Whether the CLI was ended because nothing moved any more. */
  hasStalled(): boolean;
  /** What the run answers with: with the usage of all its results, and closing nothing when no last word came. */
  conclude<T extends Counted>(result: T): T;
  end(): void;
}

export interface Background extends Pick<InterimAnswers, 'cierre'> {
  follow(
    child: ChildProcess,
    reqId: string | undefined,
    hideCredentials: (text: string) => string,
    onProgress: (news: RunProgress) => void,
  ): BackgroundWatch;
}

/** The minutes without a move after which the work has stalled. Work that goes on has no limit. */
const STALL = 120;
/** A longer pause between two looks was the computer's sleep. */
const ASLEEP = 2 * 60_000;

export function createBackground(context: MainContext, processes: Pick<Processes, 'killTree'>): Background {
  const { clock, fs } = context.services;
  const { largo, marcaInterino, cierre } = createInterimAnswers(context);

  function follow(...[child, reqId, hideCredentials, onProgress]: Parameters<Background['follow']>): BackgroundWatch {
    const tracker = rastreador(fs, largo, hideCredentials);
    const pending = { tokens: 0, inputTokens: 0 };
    let isUncounted = false;
    let isStalled = false;
    let stall = 0;
    let lastLook = 0;
    let stopLooking: Cancel | undefined;

    function end(): void {
      stopLooking?.();
      stopLooking = undefined;
      stall = 0;
    }

    function look(): void {
      const isAwake = clock.now() - lastLook < ASLEEP;
      lastLook = clock.now();
      if (hasExited(child) || !tracker.interino()) {
        end();
        return;
      }
      const moves = tracker.avanza();
      // Otherwise the silence of an agent that waits would count as that of one that hangs.
      if (moves) onProgress({ tokens: 0 });
      if (tracker.vivos() === 0 || moves !== false) stall = 0;
      else if (isAwake) stall++;
      if (stall < STALL) return;
      isStalled = true;
      end();
      processes.killTree(child, 'SIGTERM');
      clock.after(waits.reapKill, () => hasExited(child) || processes.killTree(child));
    }

    return {
      note(event, { tokens = 0, inputTokens }) {
        tracker.note(event);
        if (event.type !== 'result' || !isUncounted) return;
        pending.tokens += tokens;
        pending.inputTokens += inputTokens ?? 0;
        isUncounted = false;
      },
      judge({ text = '', tokens = 0 }) {
        if (!tracker.resultado(text)) return;
        isUncounted = true;
        onProgress({
          tokens: tokens + pending.tokens,
          summary: `Trabajo de fondo en marcha: ${tracker.descr()}`,
        });
        lastLook = clock.now();
        stopLooking ??= clock.every(waits.backgroundLook, look);
      },
      isWaiting: tracker.interino,
      hasStalled: () => isStalled,
      conclude(result) {
        const { text, tokens = 0, inputTokens } = result;
        const isOpen = isStalled || tracker.interino();
        if (isOpen) marcaInterino(reqId);
        return {
          ...result,
          text: isOpen ? sinCierre(text).trim() : text,
          tokens: tokens + pending.tokens,
          inputTokens: inputTokens === null ? null : (inputTokens ?? 0) + pending.inputTokens,
        };
      },
      end,
    };
  }

  return { follow, cierre };
}
