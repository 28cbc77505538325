import { kbCtxMenu, zuvWebPrompt } from '../../../ui/page/index.ts';
import type { Loop } from '../../records.ts';
import { DEFAULT_INTERVAL } from '../../times.ts';
import { outside } from '../outside.ts';
import { minutesOf } from './form/fields.ts';
import { placeOf } from './parts.ts';

const INFINITE = '∞ Infinito (sin parar)';
const EVERY = 'Cada X minutos…';
const HOW_OFTEN = '¿Cada cuántos minutos?';

/**
 * Offers the schedules. A choice holds at once, also during a pass: it changes nothing of what the pass does. An edit
 * that waits for its end is older.
 */
export function openScheduleMenu(event: MouseEvent, chip: Element, loop: Loop, redraw: () => void): void {
  const set = (schedule: Partial<Loop>) => {
    Object.assign(loop, schedule);
    if (loop._pendingEdit) Object.assign(loop._pendingEdit, schedule);
    void outside.loops.list.saveLoops();
    redraw();
  };
  async function ask(): Promise<void> {
    const intervalMin = minutesOf(await zuvWebPrompt(HOW_OFTEN, String(loop.intervalMin || DEFAULT_INTERVAL)));
    if (intervalMin) set({ mode: 'every', intervalMin });
  }
  const { x, y } = placeOf(event, chip);
  kbCtxMenu(x, y, [
    { label: INFINITE, fn: () => set({ mode: 'inf' }) },
    { label: EVERY, fn: () => void ask() },
  ]);
}
