import * as fs from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { startShareService } from '../../../test/share-service.ts';
import { createApi } from '../../bridge/api.ts';
import { register as registerSkills } from '../../skills/main/index.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { SkillDelivery } from '../channels.ts';
import { createShareService, register } from '../main/index.ts';
import { waits } from '../waits.ts';
import { createSkillInbox } from './inbox.ts';

const TEXT = [{ p: 'SKILL.md', c: 'x' }];

/** Bea has sent skills to Ana, whose user gives these answers. */
async function openInbox(...answers: ('yes' | 'no' | 'later')[]) {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  const bea = service.join('bea@example.org');
  const context = testContext({ services: ana.services });
  useRoot(context);
  registerSkills(context);
  register(context, createShareService(context));
  const storage = memoryStorage();
  const asked: string[] = [];
  const told: string[] = [];
  /** A reloaded page hears no answer to what the one before had asked. */
  let page = 0;

  function openPage() {
    const own = ++page;
    const answer = async (channel: string, args: unknown[]) => {
      const value = await context.invoke(channel, ...args);
      return own === page ? value : new Promise<never>(() => {});
    };
    const api = createApi({ arguments: [], invoke: answer, send() {}, call() {}, listen() {} }, context.clock);
    return createSkillInbox({
      api,
      clock: context.clock,
      storage,
      tell: (text) => told.push(text),
      async ask({ name, fromEmail }: SkillDelivery) {
        asked.push(`${name} ${fromEmail}`);
        return answers.shift() ?? 'later';
      },
    });
  }

  let sent = 0;
  return {
    service,
    asked,
    told,
    openPage,
    check: openPage(),
    wait: () => context.clock.advance(waits.skillsLeft),
    give: (name: string, files: object[] = TEXT) =>
      bea.call('/share/skill-send', { email: ana.email, name, files, opId: String(++sent).padStart(32, '0') }),
    skills: () => treeOf(dataRoot.zuvSkillsDir),
  };
}

const installed = (dir: string) => ({ [`${dir}/SKILL.md`]: 'x', [`${dir}/.zuv-origin`]: 'importada\n' });

test('a skill comes in on a yes alone, a no is final, and what was put off is asked again at the next start', async () => {
  const { give, check, asked, told, skills, service, openPage, wait } = await openInbox('yes', 'no', 'later', 'yes');
  for (const name of ['pdf', 'spam', 'docs']) await give(name);
  await give('', TEXT);
  await check();
  expect(skills()).toEqual(installed('pdf'));
  expect(told).toEqual(['Te han compartido la skill "pdf" (bea@example.org)']);
  await wait();
  await check();
  expect(asked).toEqual(['pdf', 'spam', 'docs'].map((name) => `${name} bea@example.org`));
  await openPage()();
  expect(skills()).toEqual({ ...installed('pdf'), ...installed('docs') });
  expect([...service.state.gifts.values()].map(({ name }) => name)).toEqual(['']);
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
  void check();
  await expect.poll(() => asked).toHaveLength(1);
  const next = openPage();
  await expect.poll(skills).toEqual(installed('pdf'));
  await next();
  expect([asked.length, skills()]).toEqual([1, installed('pdf')]);
});

test('what cannot be installed is told once, tried without a word, and leaves no half skill', async () => {
  const { give, check, asked, told, skills, openPage, wait } = await openInbox('yes', 'yes');
  await give('never', [...TEXT, { p: 'SKILL.md/b', c: 'x' }]);
  await give('pdf');
  put(dataRoot.zuvSkillsDir, { '': 'in the way' });
  await check();
  fs.rmSync(dataRoot.zuvSkillsDir);
  await wait();
  await check();
  await openPage()();
  expect(skills()).toEqual(installed('pdf'));
  const failure = (name: string) =>
    `⚠ No se ha podido instalar la skill "${name}" (bea@example.org). Se intentará de nuevo.`;
  expect(told).toEqual([failure('never'), failure('pdf'), 'Te han compartido la skill "pdf" (bea@example.org)']);
  expect(asked).toHaveLength(2);
});
