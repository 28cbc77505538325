/*
 * Runs the skill inbox against a test service and the real handlers for sharing and skills, and
 * compares what was asked, told, installed and left waiting. `openInbox` builds one world per
 * test, with a queue of answers that all its pages draw from. Each `openPage` makes a new inbox,
 * by default over the same storage, so what the user decided carries over while put-off senders
 * and the pause between looks do not. Time moves through `laterOn`, because a look that comes too
 * early returns without asking the service.
 */
import * as fs from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { startShareService } from '../../../test/share-service.ts';
import { DAY } from '../../base/durations.ts';
import { createApi } from '../../bridge/api.ts';
import { register as registerSkills } from '../../skills/main/index.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import { createShareService, register } from '../main/index.ts';
import { waits } from '../waits.ts';
import { createSkillInbox } from './inbox.ts';

const TEXT = [{ p: 'SKILL.md', c: 'x' }];

/** Ana's user gives these answers. */
async function openInbox(...answers: ('yes' | 'no' | 'later')[]) {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  const context = testContext({ services: ana.services });
  useRoot(context);
  registerSkills(context);
  register(context, createShareService(context));
  const own = memoryStorage();
  /** Who sent what, in each question. */
  const asked: string[] = [];
  const told: string[] = [];
  /** A reloaded page hears no answer to what the one before had asked. */
  let page = 0;

  function openPage(storage = own) {
    const number = ++page;
    // The call reaches the main side even for a page that has been replaced; just its answer is
    // withheld. So a skill can land on disk without the page that asked ever noting it.
    const answer = async (channel: string, args: unknown[]) => {
      const value = await context.invoke(channel, ...args);
      return number === page ? value : new Promise<never>(() => {});
    };
    const api = createApi({ arguments: [], invoke: answer, send() {}, call() {}, listen() {} }, context.clock);
    return createSkillInbox({
      api,
      clock: context.clock,
      storage,
      tell: (text) => told.push(text),
      async ask({ sender, skills }) {
        asked.push([sender, ...skills.map(({ name }) => name)].join(' '));
        // The question is listed first, then the test may act, and then the answer is given. What
        // is sent in between is not part of the deliveries that this answer decides on.
        await world.whileAsked();
        return answers.shift() ?? 'later';
      },
    });
  }

  let sent = 0;
  const world = {
    service,
    asked,
    told,
    openPage,
    check: openPage(),
    /** What happens while a question is open. */
    whileAsked: async () => {},
    /** The next look that is not held back. */
    async laterOn(ms = waits.skillsLeft): Promise<void> {
      // A look is held back while the clock is below the end of the pause, so advancing by exactly
      // `waits.skillsLeft` is enough.
      await context.clock.advance(ms);
      await world.check();
    },
    give: (name: string, files: object[] = TEXT, from = 'bea@example.org') =>
      service
        .join(from)
        .call('/share/skill-send', { email: ana.email, name, files, opId: String(++sent).padStart(32, '0') }),
    skills: () => treeOf(dataRoot.zuvSkillsDir),
    waiting: () => [...service.state.gifts.values()].map(({ name }) => name),
  };
  return world;
}

const installed = (...dirs: string[]) =>
  Object.fromEntries(
    dirs.flatMap((dir) => [
      [`${dir}/SKILL.md`, 'x'],
      [`${dir}/.zuv-origin`, 'importada\n'],
    ]),
  );

test('one question names all that somebody sent, and a yes installs that and nothing that came since', async () => {
  const world = await openInbox('yes', 'no');
  const { give, asked, told, check, skills, waiting, laterOn } = world;
  await give('pdf');
  await give('docs');
  world.whileAsked = async () => void (await give('late'));
  await check();
  expect([skills(), waiting()]).toEqual([installed('pdf', 'docs'), ['late']]);
  expect(told).toEqual(['Te han compartido las skills "pdf", "docs" (bea@example.org)']);
  world.whileAsked = async () => {};
  // This look needs no wait: both skills were installed, so nothing was left open to start a
  // pause. The "no" to "late" does start one, which is why the look after it goes through
  // `laterOn`.
  await check();
  await laterOn();
  expect(asked).toEqual(['bea@example.org pdf docs', 'bea@example.org late']);
  expect([skills(), waiting()]).toEqual([installed('pdf', 'docs'), []]);
});

test('"later" rests whatever somebody sends for a day or until the next start, and nobody else', async () => {
  const { give, asked, openPage, laterOn } = await openInbox();
  for (let at = 0; at < 30; at++) await give(`gift-${at}`);
  await laterOn();
  await give('more');
  await give('notas', TEXT, 'eva@example.org');
  // Nine looks make 90 minutes, well within the day that a "later" lasts. One look asks about one
  // sender at most: the first of these passes over Bea, who is put off, and asks about Eva, and
  // the other eight find nobody left to ask about.
  for (let look = 0; look < 9; look++) await laterOn();
  const senders = () => asked.map((question) => question.split(' ')[0]);
  expect(senders()).toEqual(['bea@example.org', 'eva@example.org']);
  // After a day both senders may be asked about again, and Bea comes first as her gifts are the
  // oldest. The new page has no memory of who was put off and no pause, so it asks about Bea once
  // more.
  await laterOn(DAY);
  await openPage()();
  expect(senders().slice(2)).toEqual(['bea@example.org', 'bea@example.org']);
});

test('whoever sends one skill after another does not ask after each look', async () => {
  // The clock stands still in the loop. The first refusal starts the pause, so the other eight
  // checks return at once, and the look after it puts gift-1 to gift-8 into one question.
  const { give, asked, check, laterOn } = await openInbox('no', 'no');
  for (let look = 0; look < 9; look++) {
    await give(`gift-${look}`);
    await check();
  }
  expect(asked).toEqual(['bea@example.org gift-0']);
  await laterOn();
  expect(asked).toHaveLength(2);
});

test.each<['yes' | 'no', object]>([
  ['yes', installed('pdf')],
  ['no', {}],
])(
  'a %s holds though the service does not hear of it or forgets it, and through a new page',
  async (answer, expected) => {
    const { give, check, asked, skills, service, openPage } = await openInbox(answer);
    await give('pdf');
    const end = service.fail('silent', { route: '/share/skill-ack' });
    await check();
    await openPage()();
    end();
    // The copy still holds the gift, as its acknowledgement failed. The next page acknowledges it,
    // `goBack` brings it back, and the last page has to do so again from what storage remembers,
    // without a question.
    const copy = service.copy();
    expect(copy.gifts.size).toBe(1);
    await openPage()();
    service.goBack(copy);
    await openPage()();
    expect([asked.length, service.state.gifts.size, skills()]).toEqual([1, 0, expected]);
  },
);

test('a page that was reloaded while a skill was being installed installs no second one', async () => {
  const { give, check, asked, skills, openPage } = await openInbox('yes');
  await give('pdf');
  // Not awaited: once the next page is open, this one gets no more answers and its look may never
  // end. The "yes" is in storage before the installation starts, so the next page goes on with it
  // and does not ask.
  void check();
  await expect.poll(() => asked).toHaveLength(1);
  const next = openPage();
  await expect.poll(skills).toEqual(installed('pdf'));
  await next();
  expect([asked.length, skills()]).toEqual([1, installed('pdf')]);
});

test('two computers with one data root install a skill once, though both have asked', async () => {
  const { give, check, asked, skills, service, openPage } = await openInbox('yes', 'yes');
  await give('pdf');
  const before = service.copy();
  await check();
  // The gift is back at the service, and the second inbox has a storage of its own, so it knows of
  // no answer and asks. Just the data root, which both share, can tell that the skill is there.
  service.goBack(before);
  await openPage(memoryStorage())();
  expect([asked.length, skills()]).toEqual([2, installed('pdf')]);
});

test('what can never be installed is told once and gone, and what finds no room is tried again', async () => {
  const { give, check, told, skills, waiting, openPage, laterOn } = await openInbox('yes');
  await give('hidden', [
    { p: '.env', c: 'x' },
    { p: '../SKILL.md', c: 'x' },
  ]);
  await give('¡!');
  await give('pdf');
  // A file stands where the skills folder should be, so "pdf" fails for a reason that can pass.
  // The other two fail for what they are, and are settled and acknowledged in the same look.
  put(dataRoot.zuvSkillsDir, { '': 'in the way' });
  await check();
  expect(waiting()).toEqual(['pdf']);
  // Fails a second time without a word, because the delivery is already marked as told. The one
  // "yes" still counts: another question would get "later", and "pdf" would not be installed.
  await laterOn();
  fs.rmSync(dataRoot.zuvSkillsDir);
  await laterOn();
  await openPage()();
  expect([skills(), waiting()]).toEqual([installed('pdf'), []]);
  expect(told).toEqual([
    '⚠ No es posible instalar las skills "hidden", "¡!" (bea@example.org): su nombre o sus ficheros no valen. ' +
      '⚠ No ha sido posible instalar la skill "pdf" (bea@example.org). Se intentará de nuevo.',
    'Te han compartido la skill "pdf" (bea@example.org)',
  ]);
});
