/*
 * Checks what the files on disk hold after an act was cut short: the page state, the command
 * journal and the list of agent runs. `prepare` lays down what was there before, `act` names what
 * is done to it, and `check` opens the files anew. Where `confirmed` is set the checks demand
 * more, because what was confirmed may not be lost. The file `effects` in the home folder stands
 * for the world outside, where an act leaves its trace.
 */
import * as fs from 'node:fs';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { inputOf } from '../../../test/crash/web.ts';
import { crashMatrix } from '../../../test/crash.ts';
import { lineOfChange } from '../../base/main/storage-log.ts';
import { createJournal } from './journal/index.ts';
import { openDurableMap } from './stores/durable-map.ts';
import { createExecutions } from './stores/executions.ts';

// Each test starts a process for every file operation of its act.
vi.setConfig({ testTimeout: 300_000 });

const services = { fs, clock: manualClock(), platform: process.platform };

const journalIn = (profile: string) =>
  createJournal({ services, folder: join(profile, 'journal'), epoch: 'one', onTimeout() {} });

/**
 * A missing file reads as '', so the checks can treat "nothing has acted" as an empty text.
 */
const effectsIn = (home: string) => {
  const file = join(home, 'effects');
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
};

test('a kill or a full disk at any moment leaves the old page state or the new one, and what was confirmed is kept', () =>
  crashMatrix({
    script: 'web',
    act: 'changeTwice',
    prepare({ profile }) {
      fs.mkdirSync(join(profile, 'web'), { recursive: true, mode: 0o700 });
      // A plain object filled by assignment would not keep `__proto__` as a key of its own, so
      // this one shows whether keys are taken literally.
      const changes: [string, string][] = [
        ['draft', 'the old text'],
        ['__proto__', 'a key like any other'],
      ];
      fs.writeFileSync(join(profile, 'web', 'durable-state.log'), changes.map(lineOfChange).join(''));
    },
    async check({ profile }, { confirmed }) {
      const map = openDurableMap(services, join(profile, 'web'));
      expect(map.isDamaged).toBe(false);
      expect(map.get('__proto__')).toBe('a key like any other');
      // Without a confirmation either text is right; with one, only the new text is.
      expect(confirmed ? ['the new text'] : ['the new text', 'the old text']).toContain(map.get('draft'));
      if (confirmed) expect(map.get('more')).toBe('words');
      // What a kill left behind must still take changes: this one is written, then read back
      // through a newly opened map.
      await map.change(['later', 'yes']);
      expect(openDurableMap(services, join(profile, 'web')).get('later')).toBe('yes');
    },
  }));

test('an input that dies on the way has acted at most once, and waits for the user unless it never began', () =>
  crashMatrix({
    script: 'web',
    act: 'actOnce',
    prepare() {},
    async check({ profile, home }, { confirmed }) {
      const journal = journalIn(profile);
      const hadActed = effectsIn(home);
      // Whatever the journal asks about is settled first, and then the same input is sent again.
      for (const { key } of journal.reviewPending()) await journal.reconcile(key, () => {});
      const act = async () => fs.appendFileSync(join(home, 'effects'), 'x');
      const again = await journal.execute('tab-one', inputOf(1), { validate: async () => {}, act }).then(
        () => 'done',
        ({ message }) => message,
      );
      // A second act would leave 'xx'. If nothing had acted, the file may now be empty or hold one
      // x; if an x was there, it must still be the only one.
      expect([hadActed, 'x']).toContain(effectsIn(home));
      if (confirmed) expect(again).toBe('done');
      // The row that confirms it may have reached the file, and its answer nobody.
      if (hadActed && !confirmed) expect(again).toMatch(/^(done|reviewed command will not repeat)$/);
    },
  }));

test('of several inputs in one go nothing has acted that is neither saved nor asked of', () =>
  crashMatrix({
    script: 'web',
    act: 'actTogether',
    prepare() {},
    check({ profile, home }, { confirmed }) {
      const [journal, effects] = [journalIn(profile), effectsIn(home)];
      const isAsked = journal.reviewPending().length > 0;
      // When nothing is asked, the file may be empty or hold '1 saved' or '12 saved'. A bare '1'
      // or '12' would be an act that was neither saved nor asked of.
      if (!isAsked) expect(effects).toMatch(/^(12? saved)?$/);
      if (confirmed) expect([effects.endsWith('saved'), isAsked]).toEqual([true, false]);
    },
  }));

test('a damaged journal asks until the user has looked, and then never again', () =>
  crashMatrix({
    script: 'web',
    act: 'reviewDamage',
    async prepare({ profile }) {
      await journalIn(profile).execute('tab-one', inputOf(1), { validate: async () => {}, act: async () => {} });
      // Half a row without a line end, as a write leaves it that was cut short.
      fs.appendFileSync(join(profile, 'journal', 'commands.jsonl'), '{"key":"tab-one:in');
    },
    async check({ profile }, { confirmed }) {
      const journal = journalIn(profile);
      // Read before the loop below settles anything, so that after a confirmed look it shows
      // whether the answer itself was kept.
      const asked = journal.reviewPending();
      if (confirmed) expect(asked).toEqual([]);
      for (const { key } of asked) await journal.reconcile(key, () => {});
      // The input executed in `prepare` still counts, although a broken row follows it, so its
      // number is not given out again.
      expect(journal.next('tab-one')).toBe(2);
      // A journal opened anew shows that the answers are on the disk and not just in the memory of
      // the one above.
      expect(journalIn(profile).reviewPending()).toEqual([]);
    },
  }));

test('no run of an agent has acted of which the next start knows nothing', () =>
  crashMatrix({
    script: 'web',
    act: 'beginRun',
    prepare() {},
    check({ profile, home }) {
      const executions = createExecutions(services.clock, openDurableMap(services, join(profile, 'executions')));
      // This holds in one direction only: a pending run without an effect is fine, an effect
      // without its pending run is not.
      if (effectsIn(home)) expect(executions.pending()).toMatchObject([{ reqId: 'run', convId: 'chat' }]);
    },
  }));
