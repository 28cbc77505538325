// The one timer of the trash: a pass, the wait after a pass, or another look at a board that could not be read.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { proximoVencimiento, proximoVencimientoFuturo } from '../../trash.ts';
import { waits } from '../../waits.ts';
import type { BoardFolder } from '../folder.ts';
import type { Passes } from './pass.ts';

/** The waits after passes without news double up to the sixth. */
const MOST_IDLE_PASSES = 6;

/** Answers `kbProgramaPurga`, which arms, keeps or disarms the timer and never throws. */
export function createScheduler(context: MainContext, folder: BoardFolder, passes: Passes): () => void {
  const { clock } = context.services;
  let timer: { due: number; cancel: Cancel } | undefined;
  let passing = false;
  let idlePasses = 0;

  function disarm(): void {
    timer?.cancel();
    timer = undefined;
  }

  function arm(ms: number, run: () => unknown, due = clock.monotonic() + ms): void {
    disarm();
    const cancel = clock.after(Math.max(1, ms), () => {
      timer = undefined;
      run();
    });
    timer = { due, cancel };
  }

  async function passAndReport(): Promise<number> {
    const { nuevos, ...report } = await passes.kbPurgaEnSerie();
    if (report.bloqueada || report.ids.length || report.incoherentes.length || report.registro.length) {
      attempt(() => context.sendToPage('kb:purged', report));
    }
    return nuevos;
  }

  async function runPass(): Promise<void> {
    passing = true;
    const news = await attemptAsync(passAndReport);
    idlePasses = news ? 0 : Math.min(idlePasses + 1, MOST_IDLE_PASSES);
    const wait = news ? waits.soon : waits.idlePass * 2 ** (idlePasses - 1);
    passing = false;
    arm(Math.min(wait, proximoVencimientoFuturo(folder.known?.board, clock.now()) ?? wait), kbProgramaPurga);
  }

  async function schedule(): Promise<void> {
    if (passing) return;
    const read = await folder.readBoard();
    // A pass may have begun meanwhile.
    if (passing) return;
    if (!read.ok) {
      // Due before any target, so that no later call replaces it.
      if (!timer) arm(waits.recheck, kbProgramaPurga, -Infinity);
      return;
    }
    const left = proximoVencimiento(read.value, clock.now()) ?? (passes.isOwed() ? waits.recheck : undefined);
    if (left === undefined) {
      disarm();
      return;
    }
    const ms = left === 0 ? waits.soon : Math.min(left, waits.longestUntilPass);
    // A save every few seconds must never postpone a pass.
    if (!timer || timer.due > clock.monotonic() + ms) arm(ms, runPass);
  }

  function kbProgramaPurga(): void {
    void attemptAsync(schedule);
  }

  return kbProgramaPurga;
}
