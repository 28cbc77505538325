// What of the owner's words goes along with a chat, and who reads that somebody has come to it.
import { expect, test } from 'vitest';
import { startShareService } from '../../../test/share-service.ts';
import { openSharer } from '../../../test/shared-chats.ts';

const [ANA, BEA, EVA] = ['ana@example.org', 'bea@example.org', 'eva@example.org'];
const ALL = { prompt: true, rules: true };
const OWN = { prompt: 'El margen es del 62 %', rules: ['Con Eva sé prudente'] };

/**
 * Eva only joins the service, so that a test can bring her into a chat later. `sent` joins the
 * text of the requests so far, which shows a leak by whatever route it went. `held` reads the
 * context of the last chat in the service's map, and is undefined while there is none.
 */
async function openAna() {
  const service = await startShareService();
  const ana = openSharer(service.join(ANA));
  const bea = openSharer(service.join(BEA));
  service.join(EVA);
  ana.own = OWN;
  ana.write('c1', 'Hola');
  const sent = () => service.requests.map(({ text }) => text).join('\n');
  const held = () => [...service.state.chats.values()].at(-1)?.ctx;
  return { service, ana, bea, sent, held };
}

// "62 %" and "Eva sé" are in the words at the time of sharing, "Nuevo" and "Nueva" in those that
// replace them. With only the prompt ticked, the first and third may therefore be found in the
// requests, and no rule.
test.each([
  [ALL, ['62 %', 'Eva sé', 'Nuevo', 'Nueva']],
  [{ prompt: true, rules: false }, ['62 %', 'Nuevo']],
  [{ prompt: false, rules: true }, ['Eva sé', 'Nueva']],
  [{ prompt: false, rules: false }, []],
])('only what was ticked leaves, now and when it changes: %o', async (along, expected) => {
  const { ana, bea, sent } = await openAna();
  await ana.share('c1', BEA, along);
  await ana.pass();
  ana.own = { prompt: 'Nuevo', rules: ['Nueva'] };
  ana.write('c1', 'Más');
  for (const one of [ana, bea, ana]) await one.pass();
  expect(['62 %', 'Eva sé', 'Nuevo', 'Nueva'].filter((text) => sent().includes(text))).toEqual(expected);
});

test('what is taken out later is gone for the others, also when the service was silent then', async () => {
  const { service, ana, bea, held } = await openAna();
  await ana.share('c1', BEA, ALL);
  for (const one of [ana, bea]) await one.pass();
  expect(bea.book.of(bea.received())?.ownerCtx).toEqual(OWN);

  // A part that is taken out is held as an empty value, here an empty list, while the prompt
  // stays.
  expect(await ana.choose('c1', { prompt: true, rules: false })).toBeUndefined();
  expect(held()).toEqual({ ...OWN, rules: [] });
  // The choice fails with "http_0" during the silence, so the service has yet to learn of it.
  const end = service.fail('silent');
  expect(await ana.choose('c1', { prompt: false, rules: false })).toBe('http_0');
  end();
  // The new sharer starts from the same disk. The choice made during the silence reaches Bea only
  // if it was stored there.
  const again = openSharer(ana.person, ana.disk);
  again.own = OWN;
  for (const one of [again, bea]) await one.pass();
  expect(bea.book.of(bea.received())?.ownerCtx).toEqual({ prompt: '', rules: [] });

  await again.choose('c1', ALL);
  for (const one of [again, bea, again]) await one.pass();
  expect([bea.book.of(bea.received())?.ownerCtx, again.book.of('c1')?.goesAlong]).toEqual([OWN, ALL]);
});

test('a share from before the choice keeps what the others have, and nothing more goes', async () => {
  const { ana, sent, held } = await openAna();
  ana.own = { ...OWN, prompt: 'Mira /home/ana/obra' };
  await ana.share('c1', BEA, ALL);
  await ana.pass();
  const record = ana.book.of('c1');
  // Without these two fields the record looks like one from before there was a choice.
  Object.assign(record ?? {}, { goesAlong: undefined, held: undefined });
  // Both new texts begin with "Nuev", so the one search below covers the prompt and the rules.
  ana.own = { prompt: 'Nuevo', rules: ['Nueva'] };
  for (let pass = 0; pass < 3; pass++) await ana.pass();
  // Nor does a local path reach whoever comes later.
  expect([held(), sent().includes('Nuev')]).toEqual([{ ...OWN, prompt: 'Mira <ruta local oculta>' }, false]);
  // So that the dialog can name it.
  expect(record?.held).toEqual(ALL);
  // An explicit choice still works on such a share and empties both parts at the service.
  await ana.choose('c1', { prompt: false, rules: false });
  expect(held()).toEqual({ prompt: '', rules: [] });
});

test('who once got words unasked is told where the chat goes on, and once', async () => {
  const { ana, bea } = await openAna();
  for (const convId of ['c1', 'c2']) await ana.share(convId, BEA, ALL);
  await ana.pass();
  for (const [, record] of ana.book.all()) Object.assign(record, { goesAlong: undefined, held: undefined });
  // Only c1 goes on. Nothing is written in c2, so its texts must stay empty, without even a
  // notice.
  ana.write('c1', 'Más');
  // Further rounds would bring a second notice if the first were not remembered.
  for (let pass = 0; pass < 3; pass++) for (const one of [ana, bea]) await one.pass();
  const notice = expect.stringMatching(/se enviaron también las instrucciones .* y tus reglas\..*«↔ compartido»/);
  expect([ana.texts('c1'), ana.texts('c2')]).toEqual([['Hola', 'Más', notice], []]);
});

test('a tick that is taken away and set again at once goes along', async () => {
  const { service, ana, held } = await openAna();
  await ana.share('c1', BEA, ALL);
  await ana.pass();
  // Puts are held up until `end` is called, so the first choice is still on its way when the
  // second is made.
  const end = service.fail('held', { route: '/share/put' });
  const taken = ana.choose('c1', { prompt: false, rules: true });
  // Waits until the put without the prompt has arrived. Otherwise the second choice could overtake
  // it, and the test would miss the overlap.
  await expect.poll(() => service.requests.at(-1)?.route).toBe('/share/put');
  await ana.choose('c1', ALL);
  await ana.pass();
  end();
  await taken;
  // The first choice has now finished with its outdated context. After this pass the service must
  // have the prompt again.
  await ana.pass();
  expect(held()).toEqual(OWN);
});

test('what was taken out on one computer does not come back from the other one', async () => {
  const { ana, held } = await openAna();
  await ana.share('c1', BEA, ALL);
  await ana.pass();
  // This sharer gets no disk from Ana's, so the two share only the person and the service. The
  // record is therefore set by hand below.
  const other = openSharer(ana.person);
  other.write('c1', 'Hola');
  const { shareId = '' } = ana.book.of('c1') ?? {};
  other.book.set('c1', { shareId, members: [], rev: 1, owner: true });
  await other.pass();
  await other.choose('c1', { prompt: true, rules: false });
  // Ana's own record still ticks both parts. Her new prompt must go out, but the new rules must
  // not, and her record has to take over the other computer's choice.
  ana.own = { prompt: 'Nuevo', rules: ['Nueva'] };
  for (let pass = 0; pass < 3; pass++) await ana.pass();
  expect([held(), ana.book.of('c1')?.goesAlong]).toEqual([
    { prompt: 'Nuevo', rules: [] },
    { prompt: true, rules: false },
  ]);
});

// The rules are empty here because Ana has none for a while, not because their tick was removed.
// Empty rules at the service must not be read as a choice made elsewhere, so `goesAlong` stays as
// it was.
test('what this side took out itself comes back with new words, also when the answer got lost', async () => {
  const { service, ana, held } = await openAna();
  await ana.share('c1', BEA, ALL);
  for (let pass = 0; pass < 2; pass++) await ana.pass();
  // With the answers to two puts lost, Ana's side cannot tell from an answer that the empty rules
  // at the service are its own doing.
  service.fail('lost', { route: '/share/put', times: 2 });
  ana.own = { ...OWN, rules: [] };
  await ana.pass();
  ana.own = { ...OWN, rules: ['Nueva'] };
  for (let pass = 0; pass < 2; pass++) await ana.pass();
  expect([held(), ana.book.of('c1')?.goesAlong]).toEqual([{ ...OWN, rules: ['Nueva'] }, ALL]);
});

test('all who share a chat at rest read once that somebody has come', async () => {
  const { ana, bea, service } = await openAna();
  await ana.share('c1', BEA);
  for (const one of [ana, bea, ana, bea]) await one.pass();
  const { shareId = '' } = ana.book.of('c1') ?? {};
  // The owner's other computer has the share from their workspace.
  const other = openSharer(ana.person);
  // The message takes over Ana's `_mid`, so both computers hold the same message and not two that
  // merely read alike.
  other.write('c1', 'Hola', { _mid: ana.chats.get('c1')?.messages[0]?._mid });
  other.book.set('c1', { shareId, members: [], rev: 1, owner: true });
  await other.pass();

  // Bea calls the service directly, so Ana's computers can learn of Eva only through their own
  // passes.
  await bea.person.call('/share/add', { shareId, email: EVA });
  const notice = 'eva@example.org ha entrado en este chat compartido: lee todo lo que hay en él, también lo anterior.';
  // A pass while the chat is busy must not use up the news: the notice still has to appear
  // afterwards, and once.
  ana.busy.add('c1');
  await ana.pass();
  ana.busy.clear();
  for (let pass = 0; pass < 3; pass++) for (const one of [ana, other]) await one.pass();
  expect([ana.texts('c1'), other.texts('c1')]).toEqual([
    ['Hola', notice],
    ['Hola', notice],
  ]);
  // The newcomer reads something else: not that she has come, but who shares the chat with her.
  const eva = openSharer(service.join(EVA));
  await eva.pass();
  expect(eva.texts(eva.received())).toEqual([
    'Hola',
    'Este chat lo comparten contigo: ana@example.org, bea@example.org.',
  ]);
  // Notices belong to the side that shows them. Stored in the shared chat, they would reach the
  // others as messages.
  expect(JSON.stringify([...service.state.chats.values()])).not.toMatch(/ha entrado|lo comparten/);
});

test('nobody can be let in unseen, and many newcomers do not fill the chat', async () => {
  const { ana, bea, service } = await openAna();
  await ana.share('c1', BEA);
  for (const one of [ana, bea, ana]) await one.pass();
  const { shareId = '' } = ana.book.of('c1') ?? {};
  // Taken before anyone is let in, so that the second half can start again from the same chat.
  const before = service.copy();
  // With Eva these make 31 newcomers. The notice names five and counts the other 26.
  const others = Array.from({ length: 30 }, (_, at) => service.join(`p${at}@example.org`).email);
  const letIn = (email: string) => bea.person.call('/share/add', { shareId, email });
  for (const email of [EVA, ...others]) await letIn(email);
  const eva = openSharer(service.join(EVA));
  await eva.pass();
  // Eva writes before Bea's next pass, yet the notice has to stand above her words.
  eva.write(eva.received(), 'Soy Eva');
  for (const one of [eva, bea]) await one.pass();
  const notice = expect.stringMatching(/^eva@example\.org, p0@.*, y 26 más han entrado/);
  expect(bea.texts(bea.received())).toEqual(['Hola', notice, 'Soy Eva']);

  // Bea first says something under the name that the notice is going to have.
  const [_mid] = bea.chats.get(bea.received())?.messages[1]?._mid?.split('-') ?? [];
  // Ana has made no pass since the copy was taken, so for her none of the newcomers was ever
  // there.
  service.goBack(before);
  const { title, messages, rev } = await bea.person.call('/share/get', { shareId });
  // The word bears the part of the notice's `_mid` before the first hyphen. If Ana's side took it
  // for the notice itself, Eva would come in untold.
  const word = { _mid, role: 'user', content: 'Nada nuevo', ts: 1 };
  await bea.person.call('/share/put', { shareId, title, messages: [...(messages as object[]), word], baseRev: rev });
  // Ana takes in Bea's word first, so the name is already in her chat when Eva is let in.
  await ana.pass();
  await letIn(EVA);
  for (let pass = 0; pass < 3; pass++) await ana.pass();
  expect(ana.texts('c1')).toEqual(['Hola', 'Nada nuevo', expect.stringMatching(/^eva@example.org ha entrado/)]);
});
