// Two people share a project. Ana has two installations, and the first one's data root is open on another computer, too.
import { expect, test } from 'vitest';
import { randomFrom } from '../../../../test/random.ts';
import { type ShareFault, startShareService } from '../../../../test/share-service.ts';
import { ACME, type Computer, computer, EVA } from '../../../../test/vault-shares.ts';
import type { Answer } from '../../../base/answer.ts';
import { DAY, HOUR } from '../../../base/durations.ts';

const NAMES = ['a', 'b', 'c', 'd', 'e', '__proto__'];
const CLOCKS = [0, 0, HOUR, -HOUR, 400 * DAY, -400 * DAY];
const FAULTS: ShareFault[] = ['silent', 'lost', 'cut', { refuse: 'busy' }, { status: 502 }];

/** Where the project lies there, and the entry that is also shared alone. */
async function projectsOf(one: Computer): Promise<string[]> {
  const shares = await one.at.shares();
  // It was killed just now.
  if (!Array.isArray(shares)) return projectsOf(one);
  return ['', 'a'].map((entry) => shares.find((share) => share.entry === entry)?.project ?? '');
}

async function openWalk(seed: number) {
  const { below, pick } = randomFrom(seed);
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join('eva@example.org')];
  let time = Date.UTC(2026, 5, 1);
  const now = () => time;
  const first = computer(ana, now);
  const computers = [first, computer(eva, now), computer(ana, now), computer(ana, now, first.at.world)];
  const log: string[] = [];
  const written = ['v0'];
  const [stored, deleted] = [new Set(['a']), new Set<string>()];
  let endFault = () => {};

  const tell = (one: Computer, ...words: unknown[]) => void log.push([computers.indexOf(one), ...words].join(' '));
  const placeOf = async (one: Computer, name: string) => (await projectsOf(one))[name === 'a' ? below(2) : 0];

  async function set(one: Computer, name: string): Promise<string> {
    const value = `v${written.length}`;
    written.push(value);
    const { ok } = (await one.at.set(name, value, await placeOf(one, name))) as Answer;
    if (ok) stored.add(name);
    tell(one, name, '=', value, ok);
    return value;
  }

  async function remove(one: Computer, name: string): Promise<undefined> {
    deleted.add(name);
    const { ok } = (await one.at.remove(name, await placeOf(one, name))) as Answer;
    tell(one, 'deletes', name, ok);
  }

  async function sync(one: Computer): Promise<void> {
    await one.at.sync();
    tell(one, 'syncs');
  }

  /** Answers whether nothing was sent. */
  async function round(): Promise<boolean> {
    const before = service.requests.length;
    for (const one of computers) await sync(one);
    return !service.requests.slice(before).some(({ route }) => /put|create|revoke|leave/.test(route));
  }

  /** All goes well until nobody has anything to send. Answers what they have agreed on. */
  async function settle(): Promise<Map<string, string>> {
    endFault();
    for (const one of computers) one.spare();
    for (let rounds = 0; !(await round()); rounds++) if (rounds > 20) throw new Error('They never come to rest.');
    const all: Record<string, string>[] = [];
    for (const one of computers) {
      const [project = '', alone = ''] = await projectsOf(one);
      const values = one.at.values();
      all.push(values[project] ?? {});
      expect(values[alone]?.a).toBe(values[project]?.a);
    }
    const [values = {}] = all;
    for (const others of all) expect(others).toEqual(values);
    return new Map(Object.entries(values));
  }

  for (const one of computers) await sync(one);
  await first.at.set('a', 'v0', 'acme');
  for (const scope of [ACME, { kind: 'entry', project: 'acme', name: 'a' } as const]) await first.at.share(EVA, scope);
  await settle();

  let copy = service.copy();
  const acts: (() => unknown)[] = [
    ...[1, 2].map(() => () => set(pick(computers), pick(NAMES))),
    ...[1, 2].map(() => () => sync(pick(computers))),
    () => remove(pick(computers), pick(NAMES)),
    () => pick(computers).kill(below(25)),
    () => pick(computers).setClock(pick(CLOCKS)),
    () => {
      endFault();
      endFault = service.fail(pick(FAULTS));
    },
    () => endFault(),
    () => {
      copy = service.copy();
    },
    () => service.goBack(copy),
  ];

  return {
    log,
    round,
    settle,
    async chaos(): Promise<void> {
      time += below(HOUR);
      const at = below(acts.length);
      log.push(`act ${at}`);
      await acts[at]?.();
    },
    /** One change on a clock that is wrong. Answers what all must have then. */
    async change(): Promise<[string, string | undefined]> {
      const [one, name] = [pick(computers), pick(NAMES)];
      one.setClock(pick(CLOCKS));
      return [name, below(3) > 0 ? await set(one, name) : await remove(one, name)];
    },
    /** Nothing is gone that nobody deleted, and nothing is there that nobody wrote. */
    check(values: Map<string, string>): void {
      expect([...values.keys()]).toEqual(expect.arrayContaining([...stored].filter((name) => !deleted.has(name))));
      expect(written).toEqual(expect.arrayContaining([...values.values()]));
    },
  };
}

test.each([1, 2, 3, 4, 5])(
  'whatever goes wrong, all agree in the end and then stand still (%i)',
  async (seed) => {
    const { log, chaos, settle, check, change, round } = await openWalk(seed);
    try {
      for (let step = 0; step < 60; step++) await chaos();
      check(await settle());
      for (let turn = 0; turn < 8; turn++) {
        const [name, value] = await change();
        expect((await settle()).get(name)).toBe(value);
      }
      for (let more = 0; more < 20; more++) expect(await round()).toBe(true);
    } catch (failure) {
      throw new Error(log.join('\n'), { cause: failure });
    }
  },
  120_000,
);
