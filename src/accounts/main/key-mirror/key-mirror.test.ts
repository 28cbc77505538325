import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { createKeyMirror } from './index.ts';

const OLD = `zuv_${'a'.repeat(24)}`;
const NEW = `zuv_${'b'.repeat(24)}`;
const base64 = (key: string) => Buffer.from(key).toString('base64');
const state = (key: string, enabled = true) => ({ enabled, key, connectedAt: 1 });

/** A keychain with the application's one item. */
function open({ seeded = true, held = '' } = {}) {
  const keychain = { held, refuses: '', lines: [] as string[] };
  const answer = (status: number, stdout = '') => ({ status, stdout });
  function security(_tool: string, args: string[], { input = '' }: { input?: string }) {
    keychain.lines.push(args.join(' '));
    const order = `${args.join(' ')} ${input}`;
    if (keychain.refuses && order.includes(keychain.refuses)) return answer(1);
    if (order.includes('find-generic')) return keychain.held ? answer(0, `${keychain.held}\n`) : answer(44);
    keychain.held = order.includes('delete-generic') ? '' : (/-w (\S+)/.exec(input)?.[1] ?? '');
    return answer(0);
  }
  const context = testContext({ services: { spawnSync: security as never } });
  const root = join(context.profile, 'root');
  mkdirSync(root, { recursive: true });
  const seed = () => writeFileSync(join(root, '.seeded'), '');
  if (seeded) seed();
  const mirror = createKeyMirror(context);
  const file = (name: string) => JSON.parse(readFileSync(join(root, 'mac3', name), 'utf8'));
  const start = (key = OLD, text = (language: string) => `${language} MAC-ONLY text`) =>
    mirror.arranca({ estado: () => state(key), texto: text, docs: () => ['PROMPT.md'], quita: () => ['', 'MAC-ONLY'] });
  return { ...context, keychain, root, seed, mirror, file, start };
}

test('a new key is vouched for only once it was read back, and stands in no argument', () => {
  const t = open();
  t.start();
  const first = t.file('zazu-clave.json').h;
  expect([t.keychain.held, first]).toEqual([base64(OLD), expect.stringMatching(/^[0-9a-f]{16}$/)]);
  t.mirror.invalida();
  expect(t.file('zazu-clave.json').h).toBe('');
  t.mirror.clave(state(NEW));
  expect([t.keychain.held, t.file('zazu-clave.json').h]).toEqual([base64(NEW), expect.not.stringContaining(first)]);
  expect(t.keychain.lines.join()).not.toContain(base64(NEW));

  t.keychain.refuses = 'add-generic';
  t.mirror.clave(state(OLD));
  expect([t.keychain.held, t.file('zazu-clave.json').h]).toEqual(['', '']);
});

test.each([state(OLD, false), state(''), state('zuv_short'), state(`zuv_${'a'.repeat(121)}`)])(
  'settings without a usable key leave no copy: %o',
  (settings) => {
    const t = open({ held: base64(OLD) });
    t.start('');
    t.keychain.held = base64(OLD);
    t.mirror.clave(settings);
    expect([t.keychain.held, t.file('zazu-clave.json').h]).toEqual(['', '']);
  },
);

test('a copy that can neither be discredited nor deleted stops the change of the key', () => {
  const t = open({ held: base64(OLD) });
  t.mirror.invalida();
  expect(t.keychain.held).toBe('');
  Object.assign(t.keychain, { held: base64(OLD), refuses: 'delete-generic' });
  expect(t.mirror.invalida).toThrow('No se pudo invalidar la copia de la clave para la nube (1)');
});

test('nothing is written before the server has prepared its folder, and all of it soon after', async () => {
  const t = open({ seeded: false });
  t.start();
  t.mirror.invalida();
  await t.clock.advance(10_000);
  expect(existsSync(join(t.root, 'mac3'))).toBe(false);
  t.seed();
  await t.clock.advance(2_000);
  const { es, en, docs } = t.file('zazu-sistema.json');
  expect([es, en, docs]).toEqual([
    expect.stringMatching(/^SPANISH\s+text WHERE YOU RUN/),
    expect.stringMatching(/^ENGLISH\s+text WHERE YOU RUN/),
    ['PROMPT.md'],
  ]);
});

test('a word that holds only on the Mac never goes to the cloud', () => {
  const t = open();
  t.start(OLD, (language) =>
    language === 'ENGLISH' ? 'You run directly on the owner’s' : "run directly ON the owner's Mac",
  );
  expect([t.file('zazu-sistema.json').es, t.file('zazu-sistema.json').en]).toEqual([
    '',
    expect.stringContaining('WHERE'),
  ]);
});
