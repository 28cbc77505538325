// Ana has shared "general" with Eva, and her agents go on storing things there, on two computers and a third that has
// the first one's data root open.
import { expect, test } from 'vitest';
import { randomFrom } from '../../../../test/random.ts';
import { type ShareFault, startShareService } from '../../../../test/share-service.ts';
import { type Computer, computer, EVA } from '../../../../test/vault-shares.ts';
import type { Answer } from '../../../base/answer.ts';
import { HOUR } from '../../../base/durations.ts';
import type { VaultChange } from '../../channels.ts';

/**
 * "a 2" is also the name that a second "a" gets when two entries of one name meet, so the walk
 * stores and deletes under such names directly, too.
 */
const NAMES = ['a', 'b', 'c', 'a 2'];
const FAULTS: ShareFault[] = ['silent', 'lost', 'cut', { refuse: 'busy' }, { status: 502 }];

/**
 * Every choice of the walk is drawn from the seed, and the clock moves only in step, so a seed
 * that fails can be walked again with the same choices.
 */
async function openWalk(seed: number) {
  const { below, pick } = randomFrom(seed);
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join(EVA)];
  let time = Date.UTC(2026, 5, 1);
  const now = () => time;
  const first = computer(ana, now);
  const [hers, atEva] = [[first, computer(ana, now), computer(ana, now, first.at.world)], computer(eva, now)];
  const all = [...hers, atEva];
  const log: string[] = [];
  const [stored, unshared] = [new Set<string>(), new Set<string>()];
  let endFault = () => {};

  async function act(one: Computer, data?: string): Promise<void> {
    const name = pick(NAMES);
    // Eva's computer has a project name of its own for the share, so it is looked up each time. It
    // stays undefined when she has no share or the list cannot be had.
    const shares = one === atEva ? await one.at.shares() : [];
    const project = Array.isArray(shares) ? shares[0]?.project : undefined;
    const change = data ? one.at.set(name, data, project) : one.at.remove(name, project);
    const answer = (await change) as Answer<VaultChange>;
    log.push([all.indexOf(one), name, data ?? 'deleted', JSON.stringify(answer)].join(' '));
    if (!data || !answer.ok || one === atEva) return;
    stored.add(data);
    // An answer without sharedWith tells Ana that the value is private. From then on it must not
    // turn up at Eva's.
    if (!answer.sharedWith) unshared.add(data);
  }

  // The running number makes each value unique, so one that is found in the wrong place leads back
  // to a single line of the log.
  let count = 0;
  // An act that stands here more than once is drawn more often: of ten places, two store something
  // at Ana's and three sync.
  const acts: (() => unknown)[] = [
    ...[1, 2].map(() => () => act(pick(hers), `v${count++}`)),
    () => act(atEva, `e${count++}`),
    () => act(pick(all)),
    ...[1, 2, 3].map(() => async () => {
      const one = pick(all);
      await one.at.sync();
      log.push(`${all.indexOf(one)} syncs`);
    }),
    () => pick(all).kill(below(25)),
    () => {
      // The former fault ends before the next is set, so that one at most is in force.
      endFault();
      endFault = service.fail(pick(FAULTS));
    },
    () => endFault(),
  ];

  for (const one of all) await one.at.sync();
  await first.at.set('a', 'of the team');
  expect(await first.at.share(EVA, { kind: 'project', project: 'general' })).toMatchObject({ ok: true });

  const valuesAt = (computers: Computer[]) =>
    computers.flatMap(({ at }) => Object.values(at.values()).flatMap((entries) => Object.values(entries)));
  return {
    log,
    async step(): Promise<void> {
      time += below(HOUR);
      await acts[below(acts.length)]?.();
      // Checked after each step and not only at the end, since a private value that reached Eva
      // and was later withdrawn has still been seen.
      expect(valuesAt([atEva]).filter((value) => unshared.has(value))).toEqual([]);
    },
    /** All goes well until nobody has anything to send. */
    async settle(): Promise<void> {
      endFault();
      for (const one of all) one.spare();
      async function round(): Promise<boolean> {
        // A round is at rest when none of the requests since its start was a put. The first 21
        // rounds may still send something, and the 22nd that does is an error.
        const before = service.requests.length;
        for (const one of all) await one.at.sync();
        return !service.requests.slice(before).some(({ route }) => route === '/share/vault-put');
      }
      for (let rounds = 0; !(await round()); rounds++) if (rounds > 20) throw new Error('They never come to rest.');
      const left = new Set(valuesAt(hers));
      expect([...stored].filter((value) => !left.has(value))).toEqual([]);
    },
  };
}

test.each([1, 2, 3, 4])(
  'Eva never gets what was stored as private, and Ana loses nothing (%i)',
  async (seed) => {
    const { log, step, settle } = await openWalk(seed);
    try {
      for (let at = 0; at < 80; at++) await step();
      await settle();
    } catch (failure) {
      // The acts up to the failure become the message, and the failed expectation stays on as its
      // cause.
      throw new Error(log.join('\n'), { cause: failure });
    }
  },
  120_000,
);
