import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test('what a reply gets after it was drawn stands below it, above its time, and warns once', async () => {
  const { inside } = await open(['a']);
  const shown = await inside.evaluate(({ conversations }) => {
    const [panel] = conversations.chatState.panels;
    if (!panel) throw new Error('No panel.');
    const host = conversations.hostOf(panel);
    const reply = { role: 'assistant', content: 'Hecho', ts: Date.now(), tokens: 1200 } as const;
    host.draw(reply);
    host.draw({ role: 'user', content: 'Sigue', ts: Date.now() });
    host.warn(reply, 'sin pruebas');
    host.warn(reply, 'otra');
    host.drawLines(Object.assign(reply, { runTask: 'tarea en curso', appSummary: 'Pintado', appRk: 'a|k' }));
    host.warn({ ...reply }, 'de otra respuesta');
    const bubble = panel.messages.children[panel.messages.childElementCount - 2];
    return Array.from(bubble?.children ?? [], ({ className, textContent }) => [className, textContent]);
  });
  expect(shown.slice(-5)).toEqual([
    ['meta', '1.2k tokens'],
    ['meta nn-warn', '⚠ puede romper una regla: sin pruebas'],
    ['run-task-line', expect.stringContaining('tarea en curso')],
    ['app-action', 'Pintado'],
    ['msg-ts', expect.any(String)],
  ]);
});

test('a line that comes later takes the place of the old one, and moves nothing that the user reads', async () => {
  const { inside } = await open(['a']);
  const [lines, ...places] = await inside.evaluate(async ({ conversations }) => {
    const [panel] = conversations.chatState.panels;
    if (!panel) throw new Error('No panel.');
    const host = conversations.hostOf(panel);
    const order = { role: 'user', content: 'Pinta', text: 'Pinta', ts: 1, _qid: 'q1' } as const;
    const entry = { msg: order };
    host.drawQueued(entry);
    host.releaseQueued(entry);
    const replies = Array.from(
      { length: 40 },
      (_, at) => ({ role: 'assistant', content: `Parte ${at}`, ts: at }) as const,
    );
    for (const reply of replies) host.draw(reply);
    const frames = async () => {
      for (let left = 10; left > 0; left--) await new Promise(requestAnimationFrame);
    };
    await frames();
    panel.messages.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
    panel.messages.scrollTop = 400;
    await frames();
    const read = [...panel.messages.children].at(-20) as Element;
    const place = () => Math.round(read.getBoundingClientRect().top);
    const before = place();
    host.drawLines(Object.assign(order, { appSummary: 'To review — not closed', appRk: 'a|k' }));
    host.drawLines(Object.assign(order, { appSummary: 'Para revisar — sin cerrar' }));
    await frames();
    const shown = [...panel.messages.querySelectorAll('.app-action')].map(({ textContent }) => textContent);
    return [shown, before, place(), panel.stick] as const;
  });
  expect(lines).toEqual(['Para revisar — sin cerrar']);
  expect(places).toEqual([places[0], places[0], false]);
});
