/*
 * Draws messages through a panel's host in a real page, then reads what a screen reader would get:
 * the text in `#spoken`, and the named groups within the chat's region.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../test/chat-page.ts';

const open = chatPages();

test('a screen reader hears in which chat an answer came, and finds there who said what', async () => {
  const chats = [
    { id: 'a', title: 'Informe' },
    { id: 'b', title: 'Textos' },
  ];
  const { page, inside } = await open({ panels: ['a', 'b'], chats });
  const spoken = page.locator('#spoken');
  const draw = (role: 'assistant' | 'user', content: string) =>
    inside.evaluate(
      ({ conversations }, message) => {
        const [panel] = conversations.chatState.panels;
        if (panel) conversations.hostOf(panel).draw(message);
      },
      { role, content, ts: 9 },
    );
  await draw('user', 'Sigue');
  // The user's own message is drawn but not announced.
  expect(await spoken.textContent()).toBe('');
  await draw('assistant', 'Listo');
  expect(await spoken.textContent()).toBe('Informe: mensaje nuevo');

  const chat = page.getByRole('region', { name: 'Informe' });
  const saidBy = async (name: string) => (await chat.getByRole('group', { name }).allInnerTexts()).join();
  // The `s` flag lets the dot cross line breaks, as each message may span several lines of the
  // joined text.
  expect(await saidBy('Tú')).toMatch(/Hola.*Sigue/s);
  expect(await saidBy('Agente')).toMatch(/Hecho.*Listo/s);
});
