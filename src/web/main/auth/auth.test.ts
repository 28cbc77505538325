/*
 * Runs small shell scripts as the sign-in programs of a provider and checks what the broker makes
 * of them. The broker takes a link from a script's output, shows it in its state, hands the user's
 * code to the script's input, and calls `complete` once the script has ended well and `verify`
 * agrees. Each test opens a world of its own, in which the file `code` is the proof of a sign-in.
 * The five-minute limit runs on that world's clock, which a test advances by hand.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openProcesses } from '../../../../test/agent-processes.ts';
import { held } from '../../../../test/held.ts';
import { shownBy } from '../../../../test/sign-in.ts';
import type { WebAuthSpec } from '../../../accounts/main/ports.ts';
import { MINUTE } from '../../../base/durations.ts';
import { createAuthBroker } from './index.ts';

const CANCELLED = { ok: false, error: 'Conexión cancelada.' };
const NOT_COMPLETED = 'No se completó la conexión con el proveedor.';

const LINK = 'https://claude.ai/oauth/authorize?state=x';
const DEVICE_LINK = 'https://auth.openai.com/codex/device';

/**
 * Writes what it reads to the file that `verify` looks for, so getting a code and being signed in
 * are one step here. `printf %s` adds no newline, which lets a test compare the file with the code
 * exactly.
 */
const KEEPS_CODE = `echo "visit: ${LINK}"; read -r code; printf %s "$code" > code`;
/**
 * `exec` puts sleep in the shell's place, so ending the one process leaves no child behind.
 */
const WAITS = `echo "${DEVICE_LINK}"; echo ABCD-12345; exec sleep 600`;

function open() {
  const { services, world, clock, liveProcs, ...processes } = openProcesses();
  const broker = createAuthBroker(services, processes);
  const file = join(world.home, 'code');
  const complete = vi.fn(async () => {});
  const given = { bin: 'sh', env: world.env, cwd: world.home, verify: () => existsSync(file) };
  return {
    broker,
    clock,
    complete,
    liveProcs,
    typed: () => readFileSync(file, 'utf8'),
    // The changes are spread last, so a case can replace any part of the spec, such as `bin`.
    steps: (script: string, changes: Partial<WebAuthSpec> = {}) => ({
      prepare: async () => ({ ...given, args: ['-c', script], ...changes }),
      complete,
    }),
    shown: () => shownBy(broker),
  };
}

test('the user gets the link of the program, and it gets his code', async () => {
  const { broker, steps, shown, typed, complete } = open();
  // Neither start is awaited, so the second meets a pending sign-in of the same provider and joins
  // it. Both get an answer, yet `complete` runs once. Another provider is turned away meanwhile.
  const answers = [broker.start('claude', steps(KEEPS_CODE)), broker.start('claude', steps(KEEPS_CODE))];
  expect(await broker.start('codex', steps(WAITS))).toEqual({
    ok: false,
    error: 'Termina la conexión pendiente primero',
  });
  const { id, url, needsCode } = await shown();
  expect([url, needsCode]).toEqual([LINK, true]);

  // A code has to be one line of text. The script reads up to a line break, so 'a\nb' would reach
  // it as two inputs.
  for (const code of ['', '  ', 'a\nb', 'a\rb', 'a\0b', 'x'.repeat(4097), 7, null]) {
    expect(() => broker.validate(id, code)).toThrow('Código inválido');
  }
  expect(() => broker.validate('another', 'a')).toThrow('Conexión obsoleta');
  await broker.input(id, '  a-b#c "$d" ');
  expect(await Promise.all(answers)).toEqual([{ ok: true }, { ok: true }]);
  expect(typed()).toBe('a-b#c "$d"');
  expect([broker.state(), complete.mock.calls.length]).toEqual([null, 1]);
  expect(() => broker.validate(id, 'a')).toThrow('Conexión obsoleta');
});

test('a device code is shown, and none is taken; after five minutes the program is ended', async () => {
  const { broker, steps, shown, clock, liveProcs } = open();
  const answer = broker.start('codex', steps(WAITS));
  const { id, url, needsCode } = await shown();
  await expect.poll(() => broker.state()?.code).toBe('ABCD-12345');
  expect([url, needsCode]).toEqual([DEVICE_LINK, false]);
  // The id is the right one and the code is well formed; it is refused because this sign-in takes
  // none.
  expect(() => broker.validate(id, 'a')).toThrow('Código inválido');

  // One tick short of the limit the sign-in is still pending, and the next tick ends both it and
  // its program.
  await clock.advance(5 * MINUTE - 1);
  expect(broker.state()).toMatchObject({ id });
  await clock.advance(1);
  expect(broker.state()).toBeNull();
  expect(await answer).toEqual({ ok: false, error: 'Conexión cancelada. (Han pasado cinco minutos)' });
  expect(liveProcs.size).toBe(0);
});

test('a link to a page that nobody knows is not shown, and why nothing came of it is told', async () => {
  const { broker, steps, clock } = open();
  // The script stays alive after printing, so only the time limit can end this, and the answer
  // then adds that no link was found.
  const answer = broker.start('claude', steps('echo "visit: https://moved.example/authorize "; exec sleep 600'));
  await expect.poll(() => broker.state()).toMatchObject({ kind: 'auth', title: 'Conectar claude', url: '', code: '' });
  await clock.advance(5 * MINUTE);
  expect(await answer).toEqual({ ok: false, error: expect.stringMatching(/^Conexión cancelada\. \(.*ningún enlace/) });
});

test('whoever cancels and begins anew gets a sign-in of his own', async () => {
  const { broker, steps, shown, complete } = open();
  const first = broker.start('codex', steps(WAITS));
  const { id } = await shown();
  await broker.cancel(id);
  // The first answer has not been awaited yet, but cancelling has already made room for another
  // provider. The old id is dead from here on and cannot cancel the new sign-in.
  const second = broker.start('claude', steps(KEEPS_CODE));
  expect(await first).toEqual(CANCELLED);
  const next = await shown();
  expect(next.url).toBe(LINK);
  await expect(broker.cancel(id)).rejects.toThrow('Conexión obsoleta');
  await broker.input(next.id, 'a');
  expect(await second).toEqual({ ok: true });
  expect(complete).toHaveBeenCalledOnce();
});

test('one that is cancelled while its program is being installed starts none', async () => {
  const { broker, steps, liveProcs } = open();
  const installed = held<void>();
  const { prepare, complete } = steps(WAITS);
  // `prepare` hangs until `installed` ends, which happens after the stop. It then still yields a
  // usable spec, and the broker must not run it.
  const answer = broker.start('codex', { complete, prepare: () => installed.promise.then(prepare) });
  broker.stop('claude');
  broker.stop('codex');
  installed.end();
  expect(await answer).toEqual(CANCELLED);
  expect([broker.state(), liveProcs.size]).toEqual([null, 0]);
});

test('what the program says of a code reaches the user, without the code, while it waits for another', async () => {
  const { broker, steps, shown } = open();
  // The script repeats the code on stderr, and the complaint shows six dots for the three letters
  // of 'abc', so not even its length is given away. The last complaint, 'No.', becomes the reason
  // in the answer.
  const script = `echo "${LINK}"; read -r code; echo "Half a code: $code" >&2; read -r code; echo No. >&2; exit 1`;
  const answer = broker.start('claude', steps(script));
  const { id } = await shown();
  await broker.input(id, 'abc');
  await expect.poll(() => broker.state()?.complaint).toBe('Half a code: ••••••');
  await broker.input(id, 'abc#def');
  expect(await answer).toEqual({ ok: false, error: `${NOT_COMPLETED} (No.)` });
});

// Exit code and `verify` both have to agree. The first script leaves the file but exits with 1,
// the second exits with 0 but leaves no file.
test.each<[string, string, Partial<WebAuthSpec>]>([
  ['fails', 'touch code; exit 1', {}],
  ['leaves the old credentials', 'echo Signed in. >&2; exit 0', {}],
  ['is not there', '', { bin: '/none' }],
])('a program that %s signs nobody in', async (_, script, changes) => {
  const { broker, steps, complete } = open();
  expect(await broker.start('claude', steps(script, changes))).toEqual({ ok: false, error: NOT_COMPLETED });
  expect(complete).not.toHaveBeenCalled();
});

test('what keeps a sign-in from beginning, or from being noted, is told with its reason', async () => {
  const { broker, steps, complete } = open();
  const told = { ok: false, error: 'No se pudo preparar la conexión con el proveedor. (No network.)' };
  const prepare = () => Promise.reject(new Error('No network.'));
  expect(await broker.start('codex', { prepare, complete })).toEqual(told);
  // This time the program succeeds and the file is there, so the failure comes from `complete`,
  // and it is told in the same words as one from `prepare`.
  complete.mockRejectedValue(new Error('No network.'));
  expect(await broker.start('claude', steps('touch code'))).toEqual(told);
});
