// Drags of what the page lets the browser itself carry, such as a workspace. What comes from elsewhere is no drag of the
// page's.
import type { Parts } from '../parts.ts';
import { type InputData, idOf } from '../queue.ts';
import type { Moves } from './moves.ts';
import { fieldsOf, placedFieldsOf, targetOf } from './target.ts';

const TYPE = 'application/x-zuv-web-drag';

export function forwardDrags(parts: Parts, moves: Moves) {
  const { state, host, queue } = parts;
  let drag: { node: string; context: string } | undefined;
  const ignore = () => {};

  function end(data: InputData): void {
    if (!drag) return;
    const { node, context } = drag;
    drag = undefined;
    moves.forget();
    queue.enqueue(node, 'dragend', data, context).catch(ignore);
  }

  function onStart(event: DragEvent): void {
    const element = event.target instanceof Element ? event.target.closest<HTMLElement>('[draggable="true"]') : null;
    if (!state.isController || !element || !host.contains(element)) return;
    event.dataTransfer?.setData(TYPE, state.client);
    drag = { node: idOf(element), context: state.context };
    queue.enqueue(element, 'dragstart', placedFieldsOf(event, element)).catch(ignore);
  }

  function onDrag(event: DragEvent): void {
    const { type } = event;
    const element = targetOf(event, host);
    if (!state.isController || !drag || !element || !event.dataTransfer?.types.includes(TYPE)) return;
    event.preventDefault();
    const { context } = drag;
    const data = placedFieldsOf(event, element);
    const send = () => void queue.enqueue(element, type, data, context).catch(ignore);
    if (type === 'dragover') {
      moves.add(type, send);
    } else {
      moves.flush();
      send();
    }
  }

  host.addEventListener('dragstart', onStart, true);
  for (const type of ['dragenter', 'dragover', 'dragleave', 'drop'] as const) {
    host.addEventListener(type, onDrag, true);
  }
  window.addEventListener('dragend', (event) => end(fieldsOf(event)), true);

  return {
    end,
    forget(): void {
      drag = undefined;
    },
  };
}
