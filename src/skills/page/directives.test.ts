/*
 * Runs replies through the skill directives against a faked api. `say` puts the fakes into the
 * shared `outside`, passes the text through the directives one after another, and returns the
 * remaining text, the calls and the told actions, which the tests compare.
 */
import { expect, test, vi } from 'vitest';
import { forAgent } from '../../../test/agent-world.ts';
import type { Answer } from '../../base/answer.ts';
import type { ReplyTurn } from '../../outcome/reply-outcome.ts';
import { skillDirectives } from './directives.ts';
import { outside } from './outside.ts';

/**
 * Buffer encodes the JSON as UTF-8 before base64, so a name such as `ñ` has to survive decoding.
 */
const directive = (name: string, payload: unknown) =>
  `@@ZUV:${name}:${Buffer.from(JSON.stringify(payload)).toString('base64')}@@`;

// There is no view to repaint.
vi.stubGlobal('document', { getElementById: () => null });

/** What a reply leaves of its text, what it asked for, and what it tells. */
async function say(text: string, answer: () => Answer = () => ({ ok: true })) {
  const calls: unknown[][] = [];
  const asked =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      return answer();
    };
  Object.assign(outside, { api: { skillDelete: asked('delete'), skillSetCategory: asked('category') } });
  const actions: string[] = [];
  let left = text;
  // Each directive gets the text the one before has left. Effects therefore follow the order of
  // `skillDirectives`, not the order in the reply.
  for (const { run } of skillDirectives) left = await run(left, { actions, owns: () => true } as unknown as ReplyTurn);
  return { left, calls, actions: actions.map(forAgent) };
}

test('skills are deleted before their categories change, and moving one does nothing', async () => {
  // A directive inside a code fence is a quotation: it must stay in the text and delete nothing.
  const quoted = `\n\`\`\`\n${directive('skill_delete', { name: 'citada' })}\n\`\`\``;
  const reply = [
    directive('skill_category', { name: 'a' }),
    directive('skill_category', { name: 'b', category: 'Docs' }),
    directive('skill_delete', { name: 'ñ', scope: 'global' }),
    directive('skill_move', { name: 'c', to: 'w1' }),
    quoted,
  ].join('');
  expect(await say(reply)).toEqual({
    left: quoted,
    calls: [
      ['delete', 'ñ'],
      ['category', 'a', null, ''],
      ['category', 'b', null, 'Docs'],
    ],
    actions: ['deleted skill “ñ”', 'set skill “a” category → (none)', 'set skill “b” category → Docs'],
  });
});

test('what names no skill of the one folder is left to be told as not done', async () => {
  // One payload has a scope other than `global`, one a blank name, and one is a bare string
  // without fields. `changeIn` gives undefined for all three.
  const reply = [{ name: 'a', scope: 'w1' }, { name: ' ' }, 'a']
    .map((payload) => directive('skill_delete', payload))
    .join();
  expect(await say(reply)).toEqual({ left: reply, calls: [], actions: [] });
});

test.each<[string, () => Answer]>([
  ['refuses', () => ({ ok: false, error: 'caído' })],
  [
    'breaks off',
    () => {
      // `asked` returns an async function, so this throw reaches the directive as a rejected
      // promise and is told just like a refusal.
      throw new Error('caído');
    },
  ],
])('a change that the application %s is told as failed', async (_how, answer) => {
  expect((await say(directive('skill_delete', { name: 'a' }), answer)).actions).toEqual([
    '⚠ skill operation failed: deleted skill “a” (caído)',
  ]);
});
