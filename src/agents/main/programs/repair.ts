// A CLI whose package is half-installed is repaired, one repair at a time.
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import type { Clock } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import type { CodexOutcome } from '../codex/index.ts';

/** `espera`: the time from which a repair may run again. It stands alone while an earlier failure rests. */
export type Repair = { ok: true; after: string } | { ok: false; error?: string; espera: number };

export interface Repairer {
  /** Repairs the CLI. Whoever asks during a repair gets its result. Never rejects. */
  asegura(): Promise<Repair>;
}

export interface Repairing {
  repara(): Promise<{ error?: string }>;
  /** Empty when the CLI does not answer. */
  version(): Promise<string>;
}

const LANZADOR_ROTO = /Missing optional dependency @openai\/codex-[a-z0-9-]+/;

/** Whether the run died in a broken launcher. The agent never began, so its task may simply be started again. */
export function lanzadorRoto(run: CodexOutcome | null | undefined): boolean {
  if (!run || run.aborted || run.hadAction || run.threadId || run.sawCompleted) return false;
  if (run.text.trim() || run.eventosError.length || run.actions.length) return false;
  return LANZADOR_ROTO.test(`${run.stderrError}\n${run.errorBlob}`);
}

export function reparador(clock: Clock, { repara, version }: Repairing): Repairer {
  let running: Promise<Repair> | undefined;
  let falloEn = 0;

  async function repair(): Promise<Repair> {
    const { error } = await repara().catch((failure: unknown) => ({ error: messageOf(failure) }));
    // Only its answer counts: npm can fail and leave a working CLI, and the other way round.
    const after = await attemptAsync(version);
    falloEn = after ? 0 : clock.now();
    if (after) return { ok: true, after };
    const espera = falloEn + waits.updateAfterFailure;
    return { ok: false, error: error || 'el CLI no arranca tras repararlo', espera };
  }

  return {
    async asegura() {
      const espera = falloEn + waits.updateAfterFailure;
      if (!running && falloEn && clock.now() < espera) return { ok: false, espera };
      running ??= repair().finally(() => {
        running = undefined;
      });
      return running;
    },
  };
}
