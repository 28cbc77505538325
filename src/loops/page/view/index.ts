import { $, isShown } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';

const EMPTY = 'Aún no hay bucles. Crea uno — ejecuta su tarea a cada intervalo mientras Telvano está abierto.';

/** The list in the manager's view, if it is shown. */
export function renderLoopsView(): void {
  if (!isShown($('zuvLoops'))) return;
  const { LOOPS } = outside.loops.list;
  $('zuvLoopsList').textContent = LOOPS.length > 0 ? LOOPS.map(({ name }) => name).join(', ') : EMPTY;
}

export function startLoopsView(): void {}
