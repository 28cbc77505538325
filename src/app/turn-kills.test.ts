// The application dies at each change that two turns make on the disk, and starts again.
import { once } from 'node:events';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { answered, onDisk } from '../../test/at-desk.ts';
import { CHAT, MESSAGES, notes } from '../../test/crash/turns.ts';
import { startAct } from '../../test/crash.ts';
import { setDesk } from '../../test/desk.ts';
import type { Run } from '../../test/standins/index.ts';
import { createWorld, type World } from '../../test/world.ts';
import { NOTA_REINICIO } from '../agents/main/continuation/notes.ts';
import { attempt } from '../base/answer.ts';

const LIVES_AT_ONCE = 4;

const linesOf = (file: string) => (existsSync(file) ? (readFileSync(file, 'utf8').match(/.+/g) ?? []) : []);

/** False when it was killed. */
async function play(world: World, act: string): Promise<boolean> {
  const [code] = await once(await startAct({ script: 'turns', act, world }), 'exit');
  return code === 0;
}

/** The messages that its agent was given, in order, each with a star when it was told that an earlier try may have acted. */
function given(runs: Run[]): string {
  let message = '';
  return runs
    .flatMap(({ stdin }) => {
      // It died before it had read anything.
      if (!stdin) return [];
      message = [...stdin.matchAll(/^User: (\w+)$/gm)].at(-1)?.[1] ?? message;
      const isTold = stdin.includes(NOTA_REINICIO) || /NO las repitas|NO consta/.test(stdin);
      return `${message}${isTold ? '*' : ''}`;
    })
    .join(' ');
}

/** Answers whether the application died. */
async function dieAt(change: number): Promise<boolean> {
  const world = setDesk(createWorld(), { uno: [CHAT] }, [{ ...answered(CHAT), model: 'claude-opus-5' }]);
  const { claude } = world;
  claude.always([
    { do: 'run', command: 'npm publish' },
    { do: 'say', text: 'Done.' },
  ]);
  const { end, operations, written } = notes(world);
  writeFileSync(end, String(change));
  const hasLived = await play(world, 'talk');
  // Every other time, its agents die as well.
  if (change % 2) for (const { pid } of claude.runs('turn')) attempt(() => process.kill(-pid, 'SIGKILL'));
  const where = `killed at change ${change}, ${linesOf(operations).at(-1)}`;
  expect(await play(world, 'goOn'), where).toBe(true);

  const texts = onDisk(world, CHAT)?.filter((text) => !text.startsWith('['));
  const messages = linesOf(written);
  expect(texts?.slice(2), where).toEqual(messages.flatMap((text) => [text, 'Done.']));
  const once_ = messages.map((text) => `${text}\\*?( ${text}\\*)?`).join(' ');
  expect(given(claude.runs('turn')), where).toMatch(new RegExp(`^${once_}$`));
  return !hasLived;
}

test('wherever the application dies, each message is answered once, in order, by an agent that knows what was done', async () => {
  let next = 3;
  let isOver = false;
  const lane = async () => {
    while (!isOver) if (!(await dieAt(next++))) isOver = true;
  };
  await Promise.all(Array.from({ length: LIVES_AT_ONCE }, lane));
  expect(next).toBeGreaterThan(MESSAGES.length * 10);
}, 120_000);
