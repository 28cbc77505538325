// A chat that is shared already goes to one more person.
import { expect, test, vi } from 'vitest';
import { startShareService } from '../../../test/share-service.ts';
import { openSharer, type Sharer } from '../../../test/shared-chats.ts';
import { chatState } from '../../conversations/page/index.ts';
import { outside } from './outside.ts';
import { sendChat } from './sending.ts';

vi.stubGlobal('navigator', { platform: 'Linux' });

const [ANA, BEA, EVA, LEO] = ['ana@example.org', 'bea@example.org', 'eva@example.org', 'leo@example.org'];

/** Ana shares a chat with Bea. `add` lets somebody else in, as the dialog does. */
async function openShared() {
  // Bea, Eva and Leo all join the service, but the chat is shared with Bea alone, so a test can
  // add Eva or Leo as somebody new.
  const service = await startShareService();
  const ana = openSharer(service.join(ANA));
  for (const email of [BEA, EVA, LEO]) service.join(email);
  ana.own = { prompt: 'El margen es del 62 %', rules: [] };
  ana.write('c1', 'Hola');
  await ana.share('c1', BEA);
  const chat = { id: 'c1', title: 'c1', titleCustom: true, updatedAt: 1 };
  chatState.conversations = [chat];
  async function add({ api, book }: Sharer, email: string) {
    // sendChat reads `api` and `book` from the common `outside` object when it runs, so those of
    // the sharer who adds must be put there first.
    Object.assign(outside, { api, book });
    // With no `along` passed, what may go along is taken from the `goesAlong` of the sharer's own
    // record, if it has one.
    return sendChat({ chat, srcFolder: null, email, service: await api.shareService() });
  }
  return { service, ana, add };
}

test('whoever is added gets nothing that was taken out while the service was silent', async () => {
  const { service, ana, add } = await openShared();
  await ana.pass();
  const end = service.fail('silent');
  await ana.choose('c1', { prompt: false, rules: true });
  end();
  // Here join calls takeOut with the stored choice before shareAdd. In the opposite order, Eva
  // could be let in while the prompt was still there.
  expect(await add(ana, EVA)).toEqual({ ok: true, to: EVA });
  expect([...service.state.chats.values()]).toEqual([
    expect.objectContaining({ ctx: { prompt: '', rules: [] }, members: [ANA, BEA, EVA] }),
  ]);
});

test('nobody who was there before is told as a newcomer', async () => {
  const { ana, add } = await openShared();
  const other = openSharer(ana.person);
  other.write('c1', 'Hola', { _mid: ana.chats.get('c1')?.messages[0]?._mid });
  // The same share in a second book, with its members unknown. join keeps an empty list empty:
  // storing [EVA] after the first add would make the list look complete, though Bea is missing
  // from it.
  other.book.set('c1', { shareId: ana.book.of('c1')?.shareId ?? '', members: [], rev: 1, owner: true });
  for (const email of [EVA, LEO]) await add(other, email);
  await other.pass();
  expect(other.texts('c1')).toEqual(['Hola']);
});
