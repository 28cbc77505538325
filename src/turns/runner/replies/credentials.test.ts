import { expect, test } from 'vitest';
import { directive } from '../../../../test/agent-world.ts';
import { emptyWorld, openMortalPage } from '../../../../test/mortal-page.ts';
import { openRunner } from '../../../../test/runner.ts';
import { MINUTE } from '../../../base/durations.ts';
import { encodedDirective, fieldsOf } from '../../../outcome/directives/directive.ts';

const KEEP = directive('vault_set', { name: 'banco', data: 'SECRETO' });
const LOOP = directive('loop_create', { name: 'diario' });
const REPLY = `He guardado la clave.${KEEP}${LOOP}\n@@ZUV:await_user:¿De qué color el panel?@@`;

/** A chat whose agent has stored a credential, and asks. `told` is what the vault says of it. */
async function openAsking(told = 'stored credential “banco”', isHeld = true, reply = REPLY) {
  const done: unknown[] = [];
  const taking = (name: string) =>
    encodedDirective({
      name,
      read: fieldsOf,
      carryOut: (fields) => {
        done.push(fields.name);
        return name === 'vault_set' ? told : '';
      },
    });
  const opened = openRunner({ outcome: {}, directives: ['vault_set', 'loop_create'].map(taking) });
  if (!isHeld) Object.assign(opened.runner.pauses, { parkTaskWait: async () => false });
  const chat = opened.chat();
  await opened.write(chat, 'Guarda la clave de mi banco y haz el panel');
  await opened.asked[0]?.answer(reply);
  const last = () => chat.host.history().findLast(({ role, _hidden }) => role === 'assistant' && !_hidden);
  return { ...opened, chat, done, last };
}

test('a credential beside a question is stored at once, and only once; what else the reply orders waits', async () => {
  const { asked, chat, clock, done, last, write } = await openAsking();
  expect([done, last()?.waitingForUser, last()?.content]).toEqual([
    ['banco'],
    true,
    'He guardado la clave.\n\n¿De qué color el panel?\n\nDirectivas no ejecutadas durante esta pausa: loop_create.',
  ]);
  expect(JSON.stringify(chat.host.history())).not.toContain(KEEP.slice(20, 40));

  await clock.advance(MINUTE);
  await write(chat, 'Rojo');
  expect(asked[1]?.request.messages?.map(({ content }) => content)).toContainEqual(
    expect.stringContaining('confirmed changes: stored credential “banco”'),
  );
  await asked[1]?.answer(`Hecho.${KEEP}${LOOP}`);
  expect(done).toEqual(['banco', 'diario']);
});

test.each([
  'replaced credential “banco”; the old value stays for 30 days',
  '⚠ could not store credential “banco” (cerrada)',
])('what became of it is told below the question: %s', async (told) => {
  const { last } = await openAsking(told);
  expect([last()?.waitingForUser, last()?.appActions]).toEqual([true, [told]]);
});

test('a card that the same reply calls done is not told as a failure', async () => {
  const { last } = await openAsking(undefined, true, `${directive('kanban_done', { id: 'k1' })}\n${REPLY}`);
  expect(last()?.appActions).toEqual(['stored credential “banco”']);
});

test('beside a question that nothing waits for, it is stored and told once', async () => {
  const { done, last } = await openAsking(undefined, false);
  expect([done, last()?.appActions]).toEqual([['banco', 'diario'], ['stored credential “banco”']]);
});

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number): Promise<boolean> {
  const world = emptyWorld();
  const done: string[] = [];
  function openPage() {
    const keep = encodedDirective({
      name: 'vault_set',
      read: fieldsOf,
      carryOut: () => {
        page.act(() => done.push('banco'));
        return 'stored credential “banco”';
      },
    });
    const page = openMortalPage(world, { outcome: {}, directives: [keep] });
    return page;
  }
  const page = openPage();
  await page.write(page.chat, 'Guarda la clave de mi banco y haz el panel');
  page.life.effects = effects;
  await page.reply(REPLY.replace(LOOP, ''));
  const next = openPage();
  await next.resume();
  const last = next.chat.host.history().findLast(({ role, _hidden }) => role === 'assistant' && !_hidden);
  expect([last?.waitingForUser, last?.content], `after ${effects} effects`).toEqual([
    true,
    'He guardado la clave.\n\n¿De qué color el panel?',
  ]);
  // Where nobody knows whether it was stored, the user is told to look.
  const isTold = last?.appActions?.some((action) => action.includes('perhaps done already'));
  expect(done.length === 1 || (done.length === 0 && isTold), `after ${effects} effects`).toBe(true);
  return page.life.effects > 0;
}

test('wherever the page dies, the credential is stored once or the user told to look, and the question stands', async () => {
  let effects = 0;
  while (!(await dieAfter(effects))) effects++;
  expect(effects).toBeGreaterThan(3);
});
