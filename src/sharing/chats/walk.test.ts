/*
 * Plays a random walk of 250 turns over one chat that three people share, and then checks that
 * they agree. A turn is a pass or, once the person has the chat, perhaps a step: an edit, a clock
 * that jumps, a disk about to fail, a service that fails or goes back to an earlier state. `said`
 * gathers what was written and `log` what was done. Afterwards faults end, all start anew from
 * their disks and pass a few rounds; texts, title and number of chats must then match, and further
 * passes must change nothing.
 */
import { expect, test } from 'vitest';
import { randomFrom } from '../../../test/random.ts';
import { startShareService } from '../../../test/share-service.ts';
import { openSharer, type Sharer } from '../../../test/shared-chats.ts';

const PEOPLE = ['ana@example.org', 'bea@example.org', 'carla@example.org'];
const DAY = 86_400_000;

test.each([1, 2, 3, 4, 5, 6, 7, 147])(
  'whatever happens to three people who share a chat, they end with the same one (%i)',
  async (seed) => {
    // People, steps and faults are drawn from the seed, so that a failing walk can be played again
    // by its number.
    const { below, pick } = randomFrom(seed);
    const service = await startShareService();
    const sharers = PEOPLE.map((email) => openSharer(service.join(email)));
    const [ana] = sharers as [Sharer];
    ana.write('c1', 'Hola');
    await ana.share('c1', PEOPLE[1] ?? '');
    const { shareId } = ana.book.of('c1') ?? {};
    await service.join(PEOPLE[0] ?? '').call('/share/add', { shareId, email: PEOPLE[2] });

    const said = ['Hola'];
    const log: string[] = [];
    let copy = service.copy();
    let endFault = () => {};
    // Ana keeps the chat as `c1`; the others have it under an id of their own, and none until it
    // has arrived.
    const chatOf = (sharer: Sharer) => (sharer.chats.has('c1') ? 'c1' : sharer.received());
    // Starts the same person anew on the same disk: what was only in memory is gone.
    const revive = (at: number) => {
      const { person, disk } = sharers[at] as Sharer;
      sharers[at] = openSharer(person, disk);
    };

    const steps = {
      write(one: Sharer) {
        // The first text is "1", since `said` begins with one entry. No two are alike, so a lost
        // or doubled one shows at the end.
        const text = `${said.length}`;
        one.write(chatOf(one), text, { role: pick(['user', 'assistant']) });
        said.push(text);
      },
      rename: (one: Sharer) => one.rename(chatOf(one), `Título ${below(100)}`),
      async invite({ person }: Sharer) {
        const { email } = service.join(`nueva${below(5)}@example.org`);
        await person.call('/share/add', { shareId, email });
      },
      // `delete` answers false when the chat was not in the set, and then it is added: each call
      // switches the state.
      work: (one: Sharer) => void (one.busy.delete(chatOf(one)) || one.busy.add(chatOf(one))),
      close: (one: Sharer) => void (one.closed.delete(chatOf(one)) || one.closed.add(chatOf(one))),
      clock: (one: Sharer) => one.clock.setNow(one.clock.now() + (below(800) - 400) * DAY),
      kill(one: Sharer) {
        one.disk.writesLeft = below(5);
      },
      fault() {
        endFault();
        endFault = service.fail(pick(['silent', 'lost', 'cut', { status: 502 }, { refuse: 'stale', rev: 3 }]), {
          times: 1 + below(4),
        });
      },
      remember() {
        copy = service.copy();
      },
      forget: () => service.goBack(copy),
    };
    const names = Object.keys(steps) as (keyof typeof steps)[];

    for (let turn = 0; turn < 250; turn++) {
      const at = below(sharers.length);
      const one = sharers[at] as Sharer;
      const name = chatOf(one) && below(2) === 0 ? pick(names) : 'pass';
      log.push(`${at} ${name}`);
      // With nine writes or fewer left, nobody writes or renames: the text would be in `said`
      // although the disk may never have taken it.
      if (name === 'pass') await one.pass();
      else if (one.disk.writesLeft > 9 || !['write', 'rename'].includes(name)) await steps[name](one);
      if (one.isDead()) revive(at);
    }

    endFault();
    for (const at of sharers.keys()) revive(at);
    // What the last one sends reaches the first only in a later round, so one would not do.
    for (let round = 0; round < 5; round++) for (const one of sharers) await one.pass();
    const noticesAt = (one: Sharer) =>
      (one.chats.get(chatOf(one))?.messages ?? []).flatMap(({ _aviso, content }) => (_aviso ? content : []));
    const ends = sharers.map((one) => ({
      texts: one
        .texts(chatOf(one))
        ?.filter((text) => !noticesAt(one).includes(text))
        .toSorted(),
      title: one.chats.get(chatOf(one))?.title,
      chats: one.chats.size,
    }));
    const [first] = ends;
    // Sorted, because the order of messages is not compared. A failure shows the last twelve
    // steps.
    expect(ends, log.slice(-12).join(' · ')).toEqual(ends.map(() => ({ ...first, texts: said.toSorted(), chats: 1 })));
    // Ana was there before all but Bea, and reads of each once. Nobody reads of anyone twice.
    const came = service.state.chats.get(shareId ?? '')?.members.slice(2) ?? [];
    const toldAt = (one: Sharer) =>
      noticesAt(one).flatMap((text) => /^(.*) han? entrado/.exec(text)?.[1]?.split(', ') ?? []);
    expect(toldAt(sharers[0] as Sharer)).toEqual(expect.arrayContaining(came));
    for (const one of sharers) expect(toldAt(one)).toEqual([...new Set(toldAt(one))]);

    // Once all agree, a pass may only read. Two pages that kept correcting one another would show
    // here as endless puts.
    const before = service.requests.length;
    for (let round = 0; round < 20; round++) for (const one of sharers) await one.pass();
    expect(service.requests.slice(before).filter(({ route }) => !/get|inbox/.test(route))).toEqual([]);
  },
);
