import { expect, test } from 'vitest';
import { forAgent } from '../../../test/agent-world.ts';
import { openRunner } from '../../../test/runner.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { RunnerPorts } from '../../turns/runner/ports.ts';
import type { PrivilegedOutcome } from '../channels.ts';
import { administratorCommand } from './administrator-command.ts';
import { credentialDirectives } from './credentials.ts';

const written = (name: string, fields: object) =>
  `@@ZUV:${name}:${Buffer.from(JSON.stringify(fields)).toString('base64')}@@`;

/** A chat whose agent has just answered with `reply`. */
async function answered(reply: string, answers: Partial<RunnerPorts['api']>) {
  const calls: unknown[][] = [];
  const api = new Proxy({} as RunnerPorts['api'], {
    get: (_, name: string) =>
      name in answers
        ? (...args: unknown[]) => {
            calls.push([name, ...args]);
            return Reflect.get(answers, name)(...args);
          }
        : () => undefined,
  });
  const directives: RunnerPorts['directives'] = [];
  const opened = openRunner({ api, directives });
  const context = { api, clock: opened.clock };
  Object.assign(directives, [...credentialDirectives(context, () => {}), administratorCommand(context)]);
  const chat = opened.chat();
  await opened.write(chat, 'Hazlo');
  await opened.asked[0]?.answer(reply);
  const { history } = chat.panel;
  const done = () => history.find(({ _directiveIntent }) => _directiveIntent)?.appActions?.map(forAgent);
  const notes = () =>
    history.filter(
      ({ _system, content }) => _system && /administrator .*(?:was run|CANCELLED|FAILED)|CANCELLED/.test(content ?? ''),
    );
  return {
    ...opened,
    ...chat,
    chat,
    calls,
    done,
    notes,
    shown: () => history.findLast(({ role }) => role === 'assistant')?.content,
  };
}

test('a chat that is closed while a credential is stored loses none of the others', async () => {
  let stored = (_answer: { ok: true }) => {};
  const first = new Promise<{ ok: true }>((resolve) => {
    stored = resolve;
  });
  const reply = ['uno', 'dos'].map((name) => written('vault_set', { name, data: 'x' })).join('\n');
  const { calls, panel, clock } = await answered(reply, {
    vaultSet: (_project, name) => (name === 'uno' ? first : Promise.resolve({ ok: true })),
  });
  panel._disposed = true;
  stored({ ok: true });
  await clock.advance(0);
  expect(calls.map(([, , name]) => name)).toEqual(['uno', 'dos']);
});

test('credentials are kept, then deleted, and only what the vault confirmed is told as done', async () => {
  const reply = [
    'Hecho.',
    written('vault_delete', { name: 'vieja', project: 'web' }),
    written('vault_set', { name: 'ñ', data: 'línea 1\nlínea 2' }),
    written('vault_set', { name: 'acceso', data: { user: 'ana', pin: 7 } }),
    written('vault_set', { name: 'sin datos' }),
    '```',
    written('vault_set', { name: 'ejemplo', data: 'x' }),
    '```',
  ].join('\n');
  const { calls, done, shown } = await answered(reply, {
    vaultSet: async (_project, name) => (name === 'ñ' ? { ok: true } : { ok: false, error: 'cerrada' }),
    vaultDelete: async () => {
      throw new Error('caído');
    },
  });
  expect(calls).toEqual([
    ['vaultSet', 'general', 'ñ', 'línea 1\nlínea 2'],
    ['vaultSet', 'general', 'acceso', '{"user":"ana","pin":7}'],
    ['vaultDelete', 'web', 'vieja'],
  ]);
  expect(done()).toEqual([
    'stored credential “ñ”',
    '⚠ could not store credential “acceso” (cerrada)',
    '⚠ could not delete credential “vieja” (caído)',
    '⚠ vault_set: this could not be carried out',
  ]);
  expect(shown()).toBe(`Hecho.\n\n\`\`\`\n${written('vault_set', { name: 'ejemplo', data: 'x' })}\n\`\`\``);
});

test('an agent learns that it replaced another value, where that lies, and who gets the new one', async () => {
  const reply = ['correo', 'db'].map((name) => written('vault_set', { name, data: 'x' })).join('\n');
  const keptAs = 'general / correo (2026-06-01)';
  const { done } = await answered(`${reply}\n${written('vault_delete', { name: 'correo' })}`, {
    vaultSet: async (_project, name) =>
      name === 'db' ? { ok: true, sharedWith: ['eva@example.org'] } : { ok: true, hasReplaced: true, keptAs },
    vaultDelete: async () => ({ ok: true, keptAs }),
  });
  const where = `; the old value stays for 30 days in “valores anteriores” as “${keptAs}”`;
  expect(done()).toEqual([
    `replaced credential “correo”${where}`,
    'stored credential “db”, which is shared with eva@example.org',
    `deleted credential “correo”${where}`,
  ]);
});

const RUN = written('privileged_run', { command: 'id', cwd: '/tmp', mode: 'auto' });
const RAN = 'ran an administrator command';

test.each<[what: string, answer: PrivilegedOutcome | Error, action: string, note: string | RegExp]>([
  [
    'its output',
    { ok: true, output: 'root' },
    RAN,
    '[VERIFIED by the app — an administrator command was run. Its output:\nroot]',
  ],
  ['nothing', { ok: true, output: '' }, RAN, /:\n\(no output\)\]$/],
  ['much', { ok: true, output: 'x'.repeat(9000) }, RAN, /:\nx{4000}\]$/],
  ['a directive in its output', { ok: true, output: `a ${RUN} b\n@@ZUV:sleep` }, RAN, /:\na {2}b\n\]$/],
  [
    'a refusal',
    { ok: false, cancelled: true, error: 'x' },
    '⚠ administrator authorization was cancelled',
    /did NOT run/,
  ],
  ['a refused password', { ok: false, error: 'no' }, '⚠ administrator command failed', /FAILED: no\. Report/],
  [
    'a failure midway',
    { ok: false, error: 'exit 4', hasBegun: true },
    '⚠ administrator command failed, and may be done all the same',
    /FAILED: exit 4\. Report/,
  ],
  [
    'a broken call',
    new Error('caído'),
    '⚠ administrator command failed, and may be done all the same',
    /FAILED: caído\. Report/,
  ],
  [
    'another system',
    { ok: false, unavailable: true, error: 'not here' },
    '⚠ administrator commands are not available on this system',
    /FAILED: not here\./,
  ],
])(
  'of an administrator command that ends with %s, agent and user learn just that',
  async (_what, answer, action, note) => {
    const { calls, done, notes, disk, host, panel } = await answered(`Hecho.\n${RUN}\n${RUN}`, {
      privilegedRun: async () => {
        if (answer instanceof Error) throw answer;
        return answer;
      },
    });
    expect(calls).toEqual(Array(2).fill(['privilegedRun', 'id', '/tmp', 'auto', panel.reqId]));
    expect(done()).toEqual([action]);
    expect(notes().map(({ content }) => content)).toEqual(
      Array(2).fill(typeof note === 'string' ? note : expect.stringMatching(note)),
    );
    const stored = disk.chats.get(host.keys().turn ?? '')?.messages ?? [];
    expect(stored.filter((message: ChatMessage) => message._system)).toEqual([]);
  },
);

test('while the user thinks over the password the chat is at work, and no watch touches it', async () => {
  let authorize = (_answer: PrivilegedOutcome) => {};
  const { runner, clock, asked, shown, seen, write, chat, panel } = await answered(`Hecho.\n${RUN}`, {
    privilegedRun: () => new Promise((resolve) => (authorize = resolve)),
    liveReqs: async () => [],
  });
  runner.watches.start();
  await write(chat, 'Y luego esto');
  await clock.advance(9 * MINUTE);
  expect([asked.length, panel.queue.length, panel._finalizing]).toEqual([1, 1, true]);
  expect(seen).toContainEqual(['showNews', { summary: 'Orden de administrador en marcha' }]);
  const before = seen.length;
  authorize({ ok: true, output: '' });
  await clock.advance(0);
  expect(seen[before]?.[0]).toBe('clearStatus');
  expect([shown(), asked.length]).toEqual(['Hecho.', 2]);
});

test('a command whose turn is over ends, and those behind it do not run', async () => {
  let stop = () => {};
  const { runner, host, clock, calls, notes, done, panel } = await answered(`Hecho.\n${RUN}\n${RUN}`, {
    privilegedRun: () => new Promise((resolve) => (stop = () => resolve({ ok: false, error: 'stopped' }))),
    abort: () => stop(),
  });
  const { reqId } = panel;
  runner.stops.markUserStopped(host);
  await clock.advance(1000);
  expect(calls.map(([name, ...args]) => [name, args.includes(reqId)])).toEqual([
    ['privilegedRun', true],
    ['abort', true],
  ]);
  expect([notes(), done()]).toEqual([[], undefined]);
});
