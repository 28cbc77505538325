// The row under a message that waits.
import { type ChatPanel, hostOf, type Neighbours } from '../../conversations/page/index.ts';
import type { QueuedMessage } from '../../conversations/records.ts';
import { create } from '../../ui/page/index.ts';
import { outside } from './outside.ts';

const WAITS = 'en cola';

type Action = 'steerNow' | 'dropQueued';

const BUTTONS: { action: Action; label: string; title: string }[] = [
  {
    action: 'steerNow',
    label: '↑ dirigir ahora',
    title: 'Adjuntar este mensaje a la tarea que el agente está haciendo ahora mismo',
  },
  { action: 'dropQueued', label: '✕ eliminar', title: 'Quitar este mensaje de la cola (no se enviará)' },
];

function press(button: HTMLElement, panel: ChatPanel, msg: QueuedMessage, action: Action): void {
  const hadFocus = document.activeElement === button;
  outside.runner.queue[action](hostOf(panel), msg);
  // Its row is gone, and the keyboard with it.
  if (hadFocus && !button.isConnected) panel.input.focus();
}

export const addSteerBtn: Neighbours['turns']['addSteerBtn'] = (panel, el, msg) => {
  if (el.querySelector(':scope > .queue-row')) return;
  const buttons = create('div');
  const row = create('div', { className: 'queue-row' }, create('span', {}, WAITS), buttons);
  for (const { action, label, title } of BUTTONS) {
    const button = create('button', { type: 'button', title }, label);
    button.addEventListener('click', (event) => {
      event.stopPropagation();
      // The second half of a double click would hit the message that has moved up.
      if (event.detail < 2) press(button, panel, msg, action);
    });
    buttons.append(button);
  }
  // Held down, Enter would go on pressing.
  row.addEventListener('keydown', (event) => event.repeat && event.key === 'Enter' && event.preventDefault());
  el.append(row);
};
