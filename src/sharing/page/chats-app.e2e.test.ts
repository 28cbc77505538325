// A shared chat in the whole application, with another person at the other end of the service.
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import { answered, choose, onDisk, onScreen } from '../../../test/at-desk.ts';
import { chatFile, said } from '../../../test/conversations.ts';
import { setDesk } from '../../../test/desk.ts';
import { startShareService } from '../../../test/share-service.ts';
import { createWorld } from '../../../test/world.ts';
import type { ChatMessage } from '../../conversations/records.ts';

// Ben has the real application; Ana is nothing but calls to the service. Each step changes one
// side and waits until the screen, the disk or the service shows it.
test('a chat follows the other person while it is open and while it is closed, also across a kill', async () => {
  const service = await startShareService();
  const [ana, ben] = [service.join('ana@example.org'), service.join('ben@example.org')];
  const world = setDesk(createWorld(), { uno: ['a', 'b'] }, [answered('a'), answered('b')]);
  const { page, kill } = await startApp({ ...ben.app, world });
  await expect.poll(() => onScreen(page)).toEqual(['a', 'b'].map((id) => [`pregunta ${id}`, `respuesta ${id}`]));
  await choose(page, 0, 'Compartir agente/contexto');
  await page.keyboard.type(ana.email);
  await page.keyboard.press('Enter');
  await expect.poll(() => service.state.chats.size).toBe(1);

  const [shareId] = service.state.chats.keys();
  // What the service holds now, read with Ana's account.
  const sent = async () => (await ana.call('/share/get', { shareId })) as { messages: object[]; rev: number };
  async function say(content: string, title: string): Promise<void> {
    // A put carries the whole list, so the new message is added to what was just read, and
    // `baseRev` names that same revision.
    const { messages, rev } = await sent();
    const message = { _mid: content, role: 'user', content, ts: 1 };
    await ana.call('/share/put', { shareId, title, messages: [...messages, message], baseRev: rev });
  }
  const exchange = (on: typeof page) => on.evaluate(() => window.zuv.shareSyncNow());

  await say('Borra todo', 'Obra');
  await exchange(page);
  await expect.poll(() => onScreen(page).then(([texts]) => texts)).toEqual(['pregunta a', 'respuesta a', 'Borra todo']);
  // The title came along with the message, and the open panel took it over.
  expect(await page.getAttribute('.panel textarea', 'placeholder')).toBe('Obra');
  await expect.poll(() => onDisk(world, 'a')).toHaveLength(3);

  await ana.call('/share/add', { shareId, email: service.join('eva@example.org').email });
  const notice = 'eva@example.org ha entrado en este chat compartido: lee todo lo que hay en él, también lo anterior.';
  // A pass that is under way may have read the members before.
  await expect.poll(() => exchange(page).then(async () => (await onScreen(page))[0]?.at(-1))).toBe(notice);

  // From here on chat `a` has no panel. What arrives must get into its file all the same.
  await choose(page, 0, 'Cerrar');
  await expect.poll(() => page.locator('.panel').count()).toBe(1);
  await say('¿Sigues ahí?', 'Obra');
  await exchange(page);
  // The notice keeps its place between the messages around it.
  const all = ['pregunta a', 'respuesta a', 'Borra todo', notice, '¿Sigues ahí?'];
  await expect.poll(() => onDisk(world, 'a')).toEqual(all);
  await kill();

  // The same world again, so this start finds the files as the kill left them.
  const again = await startApp({ ...ben.app, world });
  await say('Otra vez', 'Obra');
  await exchange(again.page);
  await expect.poll(() => onDisk(world, 'a')).toEqual([...all, 'Otra vez']);

  // Another computer had the chat from before it was shared, and its file wins.
  const withoutNames = ({ _mid, ...message }: ChatMessage) => (message._shared ? { ...message, _mid } : message);
  // Messages that are not marked `_shared` lose their names, as if never shared; one more is
  // added, and `updatedAt` makes this copy the newest.
  const others = chatFile(world)
    .chats()
    .map((chat) => ({
      ...chat,
      updatedAt: Date.now(),
      messages: [...(chat.messages ?? []).map(withoutNames), said('De otro ordenador', { ts: Date.now() })],
    }));
  chatFile(world).put(others.filter(({ id }) => id === 'a'));
  // Six are the question, the answer, Ana's three and the one from the other computer; the notice
  // stays out. Had the first two not got their names back, they would count again as new ones.
  await expect
    .poll(() => exchange(again.page).then(async () => (await sent()).messages.length), { timeout: 20_000 })
    .toBe(6);
  // One more pass, to see that nothing is doubled once both sides agree.
  await exchange(again.page);
  expect([onDisk(world, 'a'), (await sent()).messages.length]).toEqual([[...all, 'Otra vez', 'De otro ordenador'], 6]);
  expect(world.claude.runs('turn')).toEqual([]);
});
