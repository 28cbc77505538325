/*
 * Runs withdrawAll against a share service started in the test, with a stub api between them that
 * can turn the answer for one title into a refusal. openDesk fills the module state that the code
 * under test reads (outside, chatState, workspaceState), so a test calls it before it shares or
 * withdraws. Results are then compared on three sides: the chats the service still holds, what it
 * was asked, and what the book remembers.
 */
import { expect, test, vi } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import { startShareService } from '../../../test/share-service.ts';
import { systemClock } from '../../base/clock.ts';
import { chatState } from '../../conversations/page/index.ts';
import { workspaceState } from '../../workspaces/page/index.ts';
import type { ChatShareRecord } from '../records.ts';
import { openShareBook } from '../share-book.ts';
import { outside } from './outside.ts';
import { withdrawAll } from './withdrawing.ts';

// Imports are evaluated before this runs, so only code that reads navigator when called sees the
// stub.
vi.stubGlobal('navigator', { platform: 'Linux' });

/** Ana shares chats with Eva. Each is named by its title. */
async function openDesk(titles: string[]) {
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join('eva@example.org')];
  const book = openShareBook(memoryStorage(), systemClock);
  const desk = {
    book,
    /** What the service is asked to withdraw. A refusal is the client's own, and may come although it was done. */
    asked: [] as string[],
    refusal: undefined as { of: string; error: string; isDone?: boolean } | undefined,
    shared: () => [...service.state.chats.values()].map(({ title }) => title),
    async share(title: string, record?: Partial<ChatShareRecord>): Promise<string> {
      // The same title gives the same id: "Plan" becomes 506c616e and 24 zeros.
      const opId = Buffer.from(title).toString('hex').padEnd(32, '0');
      const { shareId } = await ana.call('/share/create', { email: eva.email, title, messages: [], opId });
      const own = { members: [eva.email], rev: 1, owner: true, account: ana.email };
      // An empty record still makes a book entry. Without one, only the service knows the share,
      // as if it had been made on another computer.
      if (record) book.set(title, { shareId: String(shareId), ...own, ...record });
      return String(shareId);
    },
  };
  const api = {
    shareService: async () => ({ name: 'example.org', missing: '', email: ana.email, home: '/home/ana' }),
    async shareRevoke(shareId: string) {
      // Read before the revocation, which takes the chat out of the service's state.
      const title = String(service.state.chats.get(shareId)?.title);
      desk.asked.push(title);
      // Without a refusal `of` is undefined and matches no title, so the service's own answer goes
      // through.
      const { of, error, isDone = true } = desk.refusal ?? {};
      const answer = title === of && !isDone ? {} : await ana.call('/share/revoke', { shareId });
      return title === of ? { ok: false, error } : answer;
    },
  };
  Object.assign(outside, { api, book });
  chatState.conversations = titles.map((title) => ({
    id: title,
    title,
    titleCustom: true,
    updatedAt: 1,
    folder: null,
  }));
  workspaceState.WORKSPACES = [];
  return desk;
}

test.each([true, false])(
  'where one cannot be withdrawn, the next ones are left, and a second try goes on there (done unheard: %s)',
  async (isDone) => {
    const desk = await openDesk(['Plan', 'Nóminas', 'Obra']);
    for (const title of ['Plan', 'Nóminas', 'Obra']) await desk.share(title, {});
    desk.refusal = { of: 'Nóminas', error: 'http_0', isDone };
    const all = ['Plan', 'Nóminas', 'Obra'];
    expect(await withdrawAll(all)).toEqual({
      gone: ['Plan'],
      failure: 'No se ha eliminado nada: no he podido retirar «Nóminas». example.org no responde. Inténtalo más tarde.',
    });
    // "Obra" was not even asked for, as the loop stops at the first reason.
    expect([desk.asked, desk.shared()]).toEqual([['Plan', 'Nóminas'], isDone ? ['Obra'] : ['Nóminas', 'Obra']]);

    desk.refusal = undefined;
    // "Plan" has no live share left, so it is passed over and not named in `gone` again. A share
    // the service no longer has counts as withdrawn.
    expect(await withdrawAll(all)).toEqual({ gone: ['Nóminas', 'Obra'] });
    expect([desk.shared(), all.map(desk.book.of)]).toEqual([[], [null, null, null]]);
  },
);

test('only what this user has shared is withdrawn, also from another computer of his, but not as somebody else', async () => {
  const desk = await openDesk(['De Eva', 'Privado', 'Antiguo', 'De otra cuenta']);
  await desk.share('De Eva', { owner: false });
  // This one stands last in the list below, because its failure ends the run.
  await desk.share('De otra cuenta', { account: 'ana@trabajo.example' });
  const chatShares = { Antiguo: await desk.share('Antiguo') };
  workspaceState.WORKSPACES = [{ id: 'w', name: 'w', panels: [], chatShares }];
  expect(await withdrawAll(['De Eva', 'Privado', 'Antiguo', 'De otra cuenta'])).toEqual({
    gone: ['Antiguo'],
    failure: expect.stringContaining('Lo compartiste como ana@trabajo.example, y ahora usas ana@example.org.'),
  });
  expect(desk.shared()).toEqual(['De Eva', 'De otra cuenta']);
  // The book had never held this share: forget enters it first, so that there is something to end.
  expect(desk.book.isEnded(chatShares.Antiguo)).toBe(true);
});
