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
