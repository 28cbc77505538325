// The application dies at each change that a chat's turns make on the disk, and starts again.
import { once } from 'node:events';
import fs, { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { chatFile } from '../../test/conversations.ts';
import { CHAT, notes } from '../../test/crash/turns.ts';
import { startAct } from '../../test/crash.ts';
import { setDesk } from '../../test/desk.ts';
import type { Run, Step } from '../../test/standins/index.ts';
import { task } from '../../test/tasks.ts';
import { createWorld, type World } from '../../test/world.ts';
import { NOTA_REINICIO } from '../agents/main/continuation/notes.ts';
import { attempt } from '../base/answer.ts';
import { systemClock } from '../base/clock.ts';
import type { Conversation, QueuedMessage } from '../conversations/records.ts';
import { createPageStorage } from '../shell/main/storage.ts';

const LIVES_AT_ONCE = 4;

const ACTS: Step = { do: 'run', command: 'npm publish' };

const linesOf = (file: string) => (existsSync(file) ? (readFileSync(file, 'utf8').match(/.+/g) ?? []) : []);

/** Whether the act was confirmed; nothing when its process was killed. */
async function play(world: World, act: string): Promise<boolean | undefined> {
  const child = await startAct({ script: 'turns', act, world });
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child, 'exit');
  const end = linesOf(join(world.folder, 'reports')).at(-1);
  return end && JSON.parse(end).confirmed;
}

/** The messages that agents were given, in order, each with a star when its agent knew of an earlier try. */
function given(runs: Run[]): string {
  let message = '';
  // An agent that died before it had read anything was given nothing.
  const prompts = runs.flatMap(({ stdin }) => stdin || []);
  const told = prompts.map((prompt) => {
    // An open task that the conversation no longer shows is told before it.
    const recent = prompt.split('[Recent conversation]').at(-1) ?? '';
    message = [...recent.matchAll(/^User: (\w+)$/gm)].at(-1)?.[1] ?? message;
    return prompt.includes(NOTA_REINICIO) || /NO las repitas|NO consta|antes de repetirlo/.test(prompt)
      ? `${message}*`
      : message;
  });
  return told.join(' ');
}

/** The messages that the next page finds in the chat's queue. */
function waitingIn({ profile }: World): string[] {
  const { panelQueues = '{}' } = Object.fromEntries(createPageStorage({ fs, clock: systemClock }, profile).read());
  const queue: QueuedMessage[] = JSON.parse(panelQueues)[CHAT] ?? [];
  return queue.map(({ content }) => content);
}

interface Lives {
  /** The act that dies, and the one of the next start. */
  acts: [string, string];
  /** What the first agent does. */
  steps?: Step[];
  chat?: Partial<Conversation>;
  /** Dies only at every n-th change. */
  every?: number;
  check(left: {
    done: string[];
    texts: string[];
    waiting: string[];
    given: string;
    isConfirmed: boolean | undefined;
  }): void;
}

/** Answers whether the application died. */
async function dieAt(change: number, { acts: [first, next], steps, chat, check }: Lives): Promise<boolean> {
  const world = setDesk(createWorld(), { uno: [CHAT] }, [{ id: CHAT, model: 'claude-opus-5', messages: [], ...chat }]);
  const { claude } = world;
  if (steps) claude.script(steps);
  claude.always([ACTS, { do: 'say', text: 'Done.' }]);
  const { end, changes, done } = notes(world);
  writeFileSync(end, String(change));
  const hasLived = (await play(world, first)) !== undefined;
  // Every other time, its agents die as well.
  if (change % 2) for (const { pid } of claude.runs('turn')) attempt(() => process.kill(-pid, 'SIGKILL'));
  const acted = linesOf(done);
  const isConfirmed = await play(world, next);
  const [{ messages = [] } = {}] = chatFile(world).chats();
  const texts = messages.flatMap(({ content, _hidden }) => (_hidden || content.startsWith('⚠') ? [] : content));
  try {
    check({ done: acted, texts, waiting: waitingIn(world), given: given(claude.runs('turn')), isConfirmed });
  } catch (failure) {
    throw new Error(`Killed at change ${change}: ${linesOf(changes).at(-1)}`, { cause: failure });
  }
  return !hasLived;
}

/** Answers at how many changes the application has died: fewer when a busy machine lets saves fall together. */
async function dieEverywhere(lives: Lives): Promise<number> {
  const { every = 1 } = lives;
  let next = 0;
  let deaths = 0;
  let isOver = false;
  const lane = async () => {
    while (!isOver) {
      const change = next;
      next += every;
      if (await dieAt(change, lives)) deaths++;
      else isOver = true;
    }
  };
  await Promise.all(Array.from({ length: LIVES_AT_ONCE }, lane));
  return deaths;
}

const TIMEOUT = 300_000;

test('each message is answered once, in order, by an agent that knows what was done', {
  timeout: TIMEOUT,
}, async () => {
  const deaths = await dieEverywhere({
    acts: ['talk', 'goOn'],
    check({ done, texts, given, isConfirmed }) {
      expect(isConfirmed).toBe(true);
      expect(texts).toEqual(done.flatMap((text) => [text, 'Done.']));
      expect(given).toMatch(new RegExp(`^${done.map((text) => `${text}\\*?( ${text}\\*)?`).join(' ')}$`));
    },
  });
  expect(deaths).toBeGreaterThan(12);
});

test('"sigue" goes through the unfinished tasks, and begins none twice', { timeout: TIMEOUT }, async () => {
  const deaths = await dieEverywhere({
    acts: ['sayGoOn', 'goOn'],
    chat: { messages: [task('A'), task('B')], userStopped: 1 },
    every: 3,
    check({ done, texts, waiting, given, isConfirmed }) {
      expect(isConfirmed).toBe(true);
      if (done.length === 0) return;
      // The chat had not been saved yet, so for the next start the user's stop still holds.
      if (texts.length === 2) {
        expect([texts, waiting]).toEqual([['A', 'B'], ['sigue']]);
        return;
      }
      expect(texts).toEqual(['A', 'B', 'sigue', 'Done.', 'Done.']);
      expect(given).toMatch(/^sigue\*?( sigue\*)? sigue\*?( sigue\*)?$/);
    },
  });
  expect(deaths).toBeGreaterThan(4);
});

test('what the user has stopped, and what waits behind it, stays so until he has it go on', {
  timeout: TIMEOUT,
}, async () => {
  const deaths = await dieEverywhere({
    acts: ['stop', 'continueAgain'],
    steps: [ACTS, { do: 'hang' }],
    check({ done, texts, given, isConfirmed }) {
      // The stop itself was lost with the application.
      if (!done.includes('✕')) return;
      expect(isConfirmed).toBe(true);
      expect(texts).toEqual(['uno', 'sigue', 'Done.', 'dos', 'Done.']);
      expect(given).toMatch(/^uno sigue\* dos\*?$/);
    },
  });
  expect(deaths).toBeGreaterThan(1);
});
