// What the user writes in a prompt or a rule is what the next turn reads, in every house and only in its own folder.
import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { HOUSES, MODELS, openTurns } from '../../test/agent-work.ts';
import { openChat } from '../../test/chat.ts';
import { put } from '../../test/files.ts';
import { createWorld } from '../../test/world.ts';
import { ruleBook } from '../rules/page/index.ts';
import { register } from './main/index.ts';

// Two folders have a chat each, and their turns take place by turns, so a text that went to the
// wrong folder or outlived a later save would show.
test.each(HOUSES)('%s reads each saved prompt from the next turn on', async (house) => {
  const world = createWorld();
  world.codex.signIn();
  const { channels, agents, context, invoke } = await openTurns(world);
  onTestFinished(agents.processes.killAllRuns);
  register(context);
  const [shop, blog] = ['shop', 'blog'].map((name) => join(world.root, name)) as [string, string];
  for (const folder of [shop, blog]) mkdirSync(folder);

  const chats = { [shop]: openChat(channels, { model: MODELS[house], cwd: shop }) };
  chats[blog] = openChat(channels, { model: MODELS[house], cwd: blog });
  // The turn must succeed before the last run is looked at, since a failed one could leave an
  // older run in that place. Rules and stdin are joined because a caller need not know by which
  // way a house gets its instructions.
  async function read(folder: string, rules: string[]): Promise<string> {
    expect(await chats[folder]?.say('Hola', { ctxTail: ruleBook.tail(rules) })).toMatchObject({ ok: true });
    const { rules: given = '', stdin = '' } = world[house].runs('turn').at(-1) ?? {};
    return `${given}\n${stdin}`;
  }
  const write = (dir: string, content: string) => invoke('prompt:save', { dir, kind: 'active', content });

  await write(shop, 'Use tabs.');
  await write(blog, 'Write in verse.');
  expect(await read(shop, [])).toContain("# Project instructions (this workspace's PROMPT.md)\nUse tabs.");
  await write(shop, 'Use spaces.');
  const next = await read(shop, ['Sin emojis']);
  expect(next).toContain('PROMPT.md)\nUse spaces.');
  // The closing line follows rule 1 directly, so the list holds this rule and no second one.
  expect(next).toMatch(/\n1\. Sin emojis\nHOW TO OBEY/);
  expect(next).not.toMatch(/Use tabs|in verse/);
  expect(await read(blog, ['Sin emojis'])).toContain('PROMPT.md)\nWrite in verse.');
});

test('claude gets the CLAUDE.md that it passes over itself, where the prompt says nothing, and no text twice', async () => {
  const world = createWorld();
  const { channels, agents, context } = await openTurns(world);
  onTestFinished(agents.processes.killAllRuns);
  const shop = join(world.root, 'shop');
  // A PROMPT.md with nothing but a blank counts as one that says nothing, which lets CLAUDE.md
  // take its place.
  put(shop, { 'CLAUDE.md': 'Use tabs.', 'PROMPT.md': ' ' });
  const chat = openChat(channels, { model: MODELS.claude, cwd: shop });
  // The setting is replaced before the turn starts. The pattern runs from the first file name to
  // the end of the rules, so the list has one entry at most, and a second file's text would show
  // inside it.
  async function given(mayRunSettings: boolean): Promise<string[]> {
    Object.assign(context.known, { mayRunSettings: () => mayRunSettings });
    expect(await chat.say('Hola')).toMatchObject({ ok: true });
    return (
      world.claude
        .runs('turn')
        .at(-1)
        ?.rules?.match(/(?<=this workspace's ).*\).*/gs) ?? []
    );
  }
  expect([await given(true), await given(false)]).toEqual([[], ['CLAUDE.md)\nUse tabs.']]);
  put(shop, { 'PROMPT.md': 'Use spaces.' });
  expect(await given(false)).toEqual(['PROMPT.md)\nUse spaces.']);
  // As it is where a team shares that file.
  rmSync(join(shop, 'PROMPT.md'));
  // Both names now lead to one text. Claude gets none of it where it may run settings, and
  // otherwise one copy, under the name PROMPT.md.
  symlinkSync('CLAUDE.md', join(shop, 'PROMPT.md'));
  expect([await given(true), await given(false)]).toEqual([[], ['PROMPT.md)\nUse tabs.']]);
  rmSync(join(shop, 'PROMPT.md'));
  put(world.home, { key: 'PRIVATE' });
  put(shop, { 'PROMPT.md': '' });
  rmSync(join(shop, 'CLAUDE.md'));
  // This CLAUDE.md leads out of the folder, so its text stays out of the turn, even with the
  // setting under which a plain CLAUDE.md was given above.
  symlinkSync(join(world.home, 'key'), join(shop, 'CLAUDE.md'));
  expect(await given(false)).toEqual([]);
});
