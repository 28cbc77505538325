/*
 * Plays two users, at times with a second computer or a restart, against a started share service,
 * and checks what stands in their chats, their share books and the service's requests. A test
 * changes one or both sides, runs passes by hand and compares the outcome. That a chat has come to
 * rest is shown by counting requests or reads, running more rounds and finding the count
 * unchanged. Opening a sharer again on an old disk plays a restart: what the page held in memory
 * is gone, and only what was stored goes on.
 */
import { expect, test, vi } from 'vitest';
import { startShareService } from '../../../test/share-service.ts';
import { openSharer, type Sharer } from '../../../test/shared-chats.ts';
import { MiB } from '../../base/sizes.ts';
import { waits } from '../waits.ts';
import { SHARE_MAX_BYTES } from './messages.ts';

/**
 * Bea's address has a capital letter. The test of deleted copies puts it into an inbox in lower
 * case, and it must still count as hers.
 */
const [ANA, BEA] = ['ana@example.org', 'Bea@example.org'];

/** Ana has shared the chat "c1" with Bea, who has it under the name `theirs`. */
async function openPair(prepare: (ana: Sharer) => void = () => {}) {
  const service = await startShareService();
  const ana = openSharer(service.join(ANA));
  const bea = openSharer(service.join(BEA));
  ana.write('c1', 'Hola');
  // Runs after the first message and before the share, so what it writes or renames is already
  // part of what Bea first receives.
  prepare(ana);
  await ana.share('c1', BEA);
  await bea.pass();
  // The first share is not among these: the test of refused changes expects 1 after a single
  // attempt to send.
  const puts = () => service.requests.filter(({ route }) => route === '/share/put').length;
  const both = async (rounds = 1) => {
    // Ana goes first in each round. Her words can reach Bea in the same round, while what Bea
    // sends reaches Ana only in the next one, so an exchange in both directions needs two.
    for (; rounds > 0; rounds--) {
      await ana.pass();
      await bea.pass();
    }
  };
  return { service, ana, bea, theirs: bea.received(), puts, both };
}

test('what each says stands on both sides, and then nothing more is sent', async () => {
  const { ana, bea, theirs, puts, both } = await openPair();
  expect(bea.chats.get(theirs)).toMatchObject({ title: 'c1', folder: null, sharedClone: true });
  ana.write('c1', 'De Ana');
  bea.write(theirs, 'De Bea');
  await both(3);
  // Neither history is put in a new order: each side keeps its own words where they were written,
  // and what comes in goes to the end. The two lists may therefore differ for good.
  expect(ana.texts('c1')).toEqual(['Hola', 'De Ana', 'De Bea']);
  expect(bea.texts(theirs)).toEqual(['Hola', 'De Bea', 'De Ana']);
  // The mark stands on what came from others, here "Hola" and "De Ana". Bea's own message must
  // stay without it, since an unmarked message is what makes a chat count as answered.
  expect(bea.chats.get(theirs)?.messages.map(({ _shared }) => _shared)).toEqual([true, undefined, true]);
  expect(bea.told).toEqual(['Te han compartido un agente: c1', 'Chat compartido actualizado: c1']);
  const before = puts();
  await both(20);
  expect(puts()).toBe(before);
});

// After the name, the columns are the title when shared, Ana's new title, Bea's new title, and the
// titles expected at Ana's and at Bea's. With undefined, that side renames nothing. In the last
// row 160 characters become 79 at Bea's: 19 × 4 + 3, with no blank at the end.
test.each([
  ['when both rename it at once, the last one to arrive holds', 'Plan', 'De Ana', 'De Bea', 'De Bea', 'De Bea'],
  [
    'a title is no news because part of it stayed at home',
    'Mira /tmp/x',
    undefined,
    undefined,
    'Mira /tmp/x',
    'Mira <ruta local oculta>',
  ],
  ['the same when it was renamed', 'Plan', 'Mira /tmp/x', undefined, 'Mira /tmp/x', 'Mira <ruta local oculta>'],
  ['the other one renames it', 'Mira /tmp/x', undefined, 'De Bea', 'De Bea', 'De Bea'],
  ['a long title', 'Muy '.repeat(40), undefined, undefined, 'Muy '.repeat(40), `${'Muy '.repeat(19)}Muy`],
])('%s', async (_, title, ofAna, ofBea, atAnas, atBeas) => {
  const { ana, bea, theirs, puts, both } = await openPair((one) => one.rename('c1', title));
  // Bea renames before Ana and still wins the first row: what counts is whose pass reaches the
  // service last, and Ana's runs first in each round.
  if (ofBea) bea.rename(theirs, ofBea);
  if (ofAna) ana.rename('c1', ofAna);
  await both(4);
  expect([ana.chats.get('c1')?.title, bea.chats.get(theirs)?.title]).toEqual([atAnas, atBeas]);
  const before = puts();
  // In the rows with a path or a long title, the two sides hold different titles at rest. If that
  // difference passed for a rename, they would go on sending.
  await both(5);
  expect(puts()).toBe(before);
});

test('a title that nobody changed goes back as it came', async () => {
  const title = 'Muy '.repeat(100_000);
  const { service, bea, theirs, both } = await openPair((one) => one.rename('c1', title));
  bea.write(theirs, 'De Bea');
  await both(2);
  // Bea's message takes a title back with it. The service must still hold all 4 × 100,000
  // characters, not a form shortened for her copy.
  expect([...service.state.chats.values()].map((chat) => [chat.title, chat.rev])).toEqual([[title, 2]]);
  // Everything else that the page stores needs the room.
  expect(bea.disk.storage.getItem('zuvShares')?.length).toBeLessThan(1000);
});

test('a chat of more than may travel comes to rest, and no word is lost', async () => {
  // One such message takes a twelfth of what may travel. The 20 written before the share, on top
  // of "Hola", are thus too much from the start, and Bea receives fewer than 12.
  const heavy = (text: string) => text.padEnd(SHARE_MAX_BYTES / 12, 'x');
  const { ana, bea, theirs, puts, both } = await openPair((one) => {
    for (let at = 0; at < 20; at++) one.write('c1', heavy(`${at} `));
  });
  const known = bea.texts(theirs)?.length ?? 0;
  for (let at = 0; at < 8; at++) {
    ana.write('c1', heavy(`Ana ${at} `));
    bea.write(theirs, heavy(`Bea ${at} `));
    // Rounds run only after 0, 3 and 6, so up to three heavy messages pile up on each side between
    // them. The last pair is left for the rounds after the loop.
    if (at % 3 === 0) await both();
  }
  await both(3);
  // Ana had 21 messages, "Hola" and 20 heavy ones, and both sides gain the 16 new ones. Older ones
  // that never travelled are not made up for at Bea's.
  expect([known < 12, ana.texts('c1')?.length, bea.texts(theirs)?.length]).toEqual([true, 21 + 16, known + 16]);
  const before = puts();
  await both(6);
  expect(puts()).toBe(before);
});

test('a chat is read again only when one of the sides has moved', async () => {
  const { ana, bea, theirs, both } = await openPair();
  ana.closed.add('c1');
  await both(3);
  const before = ana.reads;
  await both(5);
  expect(ana.reads).toBe(before);
  bea.write(theirs, 'De Bea');
  await both(2);
  ana.write('c1', 'De Ana');
  await both(2);
  expect(ana.texts('c1')).toEqual(['Hola', 'De Bea', 'De Ana']);
  expect(bea.texts(theirs)).toEqual(['Hola', 'De Bea', 'De Ana']);
  await both(2);
  // A fresh sharer on the same disk remembers nothing, so zero reads means that the stored state
  // alone is enough to see that neither side has moved.
  const again = openSharer(ana.person, ana.disk);
  await again.pass();
  expect(again.reads).toBe(0);
});

test('a chat at work is left for the next pass', async () => {
  const { ana, bea, theirs, both } = await openPair();
  ana.busy.add('c1');
  ana.write('c1', 'De Ana');
  bea.write(theirs, 'De Bea');
  await both(2);
  expect([ana.texts('c1'), bea.texts(theirs)]).toEqual([
    ['Hola', 'De Ana'],
    ['Hola', 'De Bea'],
  ]);
  ana.busy.clear();
  // One round is enough: Bea's words already wait at the service, so Ana's pass takes them in and
  // sends her own before Bea's pass runs.
  await both();
  expect([ana.texts('c1'), bea.texts(theirs)]).toEqual([
    ['Hola', 'De Ana', 'De Bea'],
    ['Hola', 'De Bea', 'De Ana'],
  ]);
});

test('a copy that the user deleted never comes back, and one that is only not listed yet is not deleted', async () => {
  const { service, ana, bea, theirs, both } = await openPair();
  const inbox = () => [...service.state.chats.values()].map((chat) => chat.inbox.length);
  for (const chat of service.state.chats.values()) chat.inbox = ['bea@example.org'];
  // While the index lacks chats, the inbox is not looked at, because a missing chat would pass for
  // one that the user deleted. The entry therefore stays, and so does the record.
  bea.isIndexWhole = false;
  await bea.pass();
  expect([bea.book.of(theirs)?.shareId, inbox()]).toEqual([expect.any(String), [1]]);

  bea.isIndexWhole = true;
  bea.delete(theirs);
  await both(2);
  // The entry is gone from the inbox without a new copy, and Ana's side stays shared: deleting a
  // received copy does not end the share for its sender.
  expect([bea.received(), inbox(), ana.book.of('c1')?.shareId]).toEqual(['', [0], expect.any(String)]);
});

test('of two computers, a received chat comes to the one that asks first, and goes on there', async () => {
  const { ana, bea, theirs, both } = await openPair();
  // The same person with a disk of its own. Bea's first computer has already taken the chat in, so
  // this one must find nothing, now or after later changes.
  const other = openSharer(bea.person);
  await other.pass();
  ana.write('c1', 'De Ana');
  await both();
  await other.pass();
  expect([other.chats.size, bea.texts(theirs)]).toEqual([0, ['Hola', 'De Ana']]);
});

test('killed at any write, nothing comes twice and nothing is lost', async () => {
  const service = await startShareService();
  const people = [service.join(ANA), service.join(BEA)] as const;
  let survived = false;
  // Each turn allows one more disk write before the kill, so the cut moves through the writes one
  // by one. The loop ends with the first turn in which nobody dies.
  for (let writes = 0; !survived; writes++) {
    service.goBack({ ...service.copy(), chats: new Map() });
    let ana = openSharer(people[0]);
    ana.write('c1', 'Hola');
    await ana.share('c1', BEA);
    let bea = openSharer(people[1]);
    bea.disk.writesLeft = writes;
    await bea.pass();
    survived = !bea.isDead();
    bea = openSharer(people[1], bea.disk);
    await bea.pass();
    const theirs = bea.received();

    ana.write('c1', 'De Ana');
    bea.write(theirs, 'De Bea');
    // The same allowance counts again here, so that kills also fall into the exchange of messages
    // and not only into the arrival of the chat.
    for (const one of [ana, bea]) one.disk.writesLeft = writes;
    await ana.pass();
    await bea.pass();
    survived &&= !ana.isDead() && !bea.isDead();
    [ana, bea] = [openSharer(people[0], ana.disk), openSharer(people[1], bea.disk)];
    for (const one of [ana, bea, ana, bea]) await one.pass();
    // The texts are sorted because their order depends on where the kill fell. One chat and three
    // texts on each side show that nothing was doubled or lost.
    expect([bea.chats.size, ana.texts('c1')?.toSorted(), bea.texts(theirs)?.toSorted()]).toEqual([
      1,
      ['De Ana', 'De Bea', 'Hola'],
      ['De Ana', 'De Bea', 'Hola'],
    ]);
  }
});

test('what had come in but had not reached the disk at a kill comes again', async () => {
  const { ana, bea, theirs } = await openPair();
  const stored = bea.disk.chats.get(theirs) ?? '';
  ana.write('c1', 'De Ana');
  await ana.pass();
  await bea.pass();
  // Only the chat goes back. The share book on the same disk stays as the later pass left it, so
  // it cannot be taken as proof that the message is in the chat.
  bea.disk.chats.set(theirs, stored);
  const again = openSharer(bea.person, bea.disk);
  await again.pass();
  expect(again.texts(theirs)).toEqual(['Hola', 'De Ana']);
});

test('put back from before it was shared, a chat knows its own words again', async () => {
  const { service, ana, bea, theirs, both } = await openPair((one) => {
    // Imported ones have no time.
    for (const words of ['Sí', 'Sí']) one.write('c1', words, { ts: undefined });
    one.write('c1', 'Mira /home/ana/x', { text: 'Mira' });
  });
  const texts = ana.texts('c1');
  bea.write(theirs, 'De Bea');
  await both(2);
  const chat = ana.chats.get('c1');
  // Keeps "Hola", both "Sí" and the one with the path, drops "De Bea" and takes away the names, so
  // the messages can only be known again by what they say.
  const messages = chat?.messages.slice(0, 4).map((message) => ({ ...message, _mid: undefined }));
  ana.disk.chats.set('c1', JSON.stringify({ ...chat, updatedAt: 1, messages }));
  const again = openSharer(ana.person, ana.disk);
  again.write('c1', 'Sí');
  const before = service.requests.length;
  for (const one of [again, bea, again, bea]) await one.pass();
  // The third "Sí" is new although its text is not: two are matched with the two already shared,
  // and the one left over travels. Bea must get exactly one more.
  expect(again.texts('c1')).toEqual([...(texts ?? []), 'Sí', 'De Bea']);
  expect(bea.texts(theirs)).toEqual(['Hola', 'Sí', 'Sí', 'Mira', 'De Bea', 'Sí']);
  expect(service.requests.slice(before).filter(({ route }) => route === '/share/put')).toHaveLength(1);
});

test('a withdrawn chat says so once, keeps its record, and is there again when the service has it again', async () => {
  const { service, bea, theirs, both } = await openPair();
  const before = service.copy();
  service.state.chats.clear();
  await both(3);
  expect(bea.told.slice(1)).toEqual(['«c1» ya no está compartido. Tu copia se queda como está.']);
  // A withdrawn record is hidden from a lookup by chat but still kept in the book. Without it,
  // nothing could tie the copy to the share when the service has it again.
  expect([bea.book.of(theirs), bea.book.all().length]).toEqual([null, 1]);
  service.goBack(before);
  // When a share was last asked for is kept in memory only, so a reopened page asks at once and
  // need not wait as an open one does.
  const again = openSharer(bea.person, bea.disk);
  await again.pass();
  expect(again.book.of(theirs)?.shareId).toEqual(expect.any(String));
  // Nor does a page that stays open give it up.
  await bea.clock.advance(waits.refused);
  await bea.pass();
  expect(bea.book.of(theirs)?.shareId).toEqual(expect.any(String));
});

test('signed in with another address, a share rests', async () => {
  const { service, ana } = await openPair();
  const other = openSharer(service.join('otra@example.org'), ana.disk);
  await other.pass();
  // The record belongs to another account than the one signed in, so passes skip it. It must not
  // be ended either, or the share would be lost when the first user returns.
  expect([other.told, other.book.of('c1')?.shareId]).toEqual([[], expect.any(String)]);
});

test('when the service is silent, the first question is the last one', async () => {
  const { service, ana } = await openPair();
  ana.write('c2', 'Otro');
  await ana.share('c2', BEA);
  const end = service.fail('silent');
  const before = service.requests.length;
  await ana.pass();
  // Each of the two passes has asked once, and the client once more.
  expect(service.requests.length - before).toBe(4);
  end();
  service.fail('lost', { route: '/share/put', times: 2 });
  ana.write('c1', 'De Ana');
  await ana.pass();
  await ana.pass();
  expect(ana.texts('c1')).toEqual(['Hola', 'De Ana']);
});

test('a chat that is too long to be read holds up no other', async () => {
  const { service, ana, bea, theirs } = await openPair();
  ana.write('c2', 'Largo');
  await ana.share('c2', BEA);
  // Both chats shared so far become too long. For "c1" Bea has a copy already, while "c2" would be
  // new to her, so reading fails for a known chat and for an arriving one.
  for (const chat of service.state.chats.values()) chat.messages = [{ content: 'x'.repeat(8 * MiB) }];
  ana.write('c3', 'Otro');
  await ana.share('c3', BEA);
  for (let pass = 0; pass < 2; pass++) await bea.pass();
  const [other = ''] = [...bea.chats.keys()].filter((id) => id !== theirs);
  bea.write(other, 'De Bea');
  // The other one is then unanswered too, and the long one must not stay before it.
  const end = service.fail('silent');
  await bea.pass();
  end();
  for (let pass = 0; pass < 2; pass++) await bea.pass();
  // "c3" was shared last, so it stands last in the map. Bea's answer has arrived there although
  // the long chats are still in the way.
  expect([...service.state.chats.values()].at(-1)?.messages).toMatchObject([
    { content: 'Otro' },
    { content: 'De Bea' },
  ]);
});

test('what nobody has asked for comes in up to a limit', async () => {
  const { ana, bea, theirs, both } = await openPair();
  const account = 'otra@example.org';
  function fill(): void {
    bea.write('full', 'Mucho');
    // Exactly the limit: room needs a sum below 128 MiB, so this record alone leaves none. Its
    // account is not Bea's, so passes leave it alone, yet it counts because its chat is in her
    // index.
    bea.book.set('full', { shareId: 's1', members: [], rev: 1, owner: false, account, unanswered: 128 * MiB });
  }
  fill();
  ana.write('c1', 'De Ana');
  ana.write('c2', 'Otro');
  await ana.share('c2', BEA);
  await both(2);
  expect([bea.chats.size, bea.texts(theirs)]).toEqual([2, ['Hola']]);
  expect(bea.told.slice(1)).toEqual([
    expect.stringMatching(/más chats de los que caben/),
    expect.stringMatching(/«c1» trae más/),
  ]);
  // An answer lifts the limit for this chat alone. "De Ana" now comes in although the total is
  // still full.
  bea.write(theirs, 'De Bea');
  await both();
  expect(bea.texts(theirs)).toEqual(['Hola', 'De Bea', 'De Ana']);
  // Deleted on another computer, but there is no room to note who shares the next one.
  bea.chats.delete('full');
  // Makes storing the share book fail. A chat must not be added then, as nothing would note whom
  // it is shared with; it comes once writing works again.
  const writing = vi.spyOn(bea.disk.storage, 'setItem').mockImplementation(() => {
    throw new Error('full');
  });
  await both(2);
  writing.mockRestore();
  expect([bea.chats.size, bea.told.at(-1)]).toEqual([1, expect.stringMatching(/no queda sitio/)]);
  await both();
  expect(bea.chats.size).toBe(2);
  fill();
  ana.write('c3', 'Otro más');
  await ana.share('c3', BEA);
  await both(2);
  // Told once for each time the room runs out, not once for good: there was room in between, so
  // the second shortage is told again.
  expect(bea.told.filter((text) => /más chats de los que caben/.test(text))).toHaveLength(2);
});

test('what the service will not take is told once, and not sent again as it is', async () => {
  const { service, ana, bea, theirs, puts, both } = await openPair();
  const end = service.fail({ refuse: 'too_large' }, { route: '/share/put' });
  ana.write('c1', 'De Ana');
  await both(4);
  // Four rounds make one attempt and one notice, since what would be sent has not changed. The
  // next new message makes it worth another attempt.
  expect([puts(), ana.told]).toEqual([1, [expect.stringMatching(/«c1».*too_large/)]]);
  end();
  ana.write('c1', 'Más');
  await both(2);
  expect(puts()).toBe(2);

  // The refusal may have been the service's own trouble, and these the last words of the chat.
  service.fail({ refuse: 'internal' }, { route: '/share/put', times: 1 });
  ana.write('c1', 'Adiós');
  await both();
  // Nothing is written after the refusal here, so only the time that has passed can bring about
  // the second attempt.
  await ana.clock.advance(waits.refused);
  await both();
  expect(bea.texts(theirs)?.at(-1)).toBe('Adiós');
});

test("the owner's prompt and rules travel when they change, and stay when they cannot be read", async () => {
  const { ana, bea, theirs, puts, both } = await openPair();
  const ctx = { prompt: 'Sé breve', rules: ['Sin colores'] };
  ana.own = ctx;
  bea.own = { prompt: 'De Bea', rules: [] };
  await both(2);
  ana.own = { ...ctx, prompt: null };
  await both(3);
  // The single put is the one with Ana's prompt and rules. A prompt of null does not wipe what Bea
  // has, and Bea's own words are not sent, as she is not the owner.
  expect([bea.book.of(theirs)?.ownerCtx, puts()]).toEqual([ctx, 1]);
});

test('agents go on in the folder that moved', async () => {
  const { ana } = await openPair();
  const record = ana.book.of('c1');
  if (record) record.srcFolder = '/datos/casa/obra';
  ana.folderMoved('/datos/ca', '/otra');
  // The slash at the end has to go before the old path is cut off: 11 characters leave "/obra",
  // while 12 would give "/datos/pisoobra". The move before this one must change nothing, as
  // "/datos/ca" is only the beginning of a name and not a folder above.
  ana.folderMoved('/datos/casa/', '/datos/piso');
  expect(ana.book.of('c1')?.srcFolder).toBe('/datos/piso/obra');
  // The user has put the chat elsewhere, where the old folder may be deleted.
  ana.chatMoved('c1');
  expect(ana.book.of('c1')?.srcFolder).toBeNull();
});
