import * as fs from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { createWorld } from '../../../../test/world.ts';
import { archivoConsultas, leeConsultas } from './consults.ts';

it('names a new file in a private folder, whatever the key holds', () => {
  const { profile } = createWorld();
  const file = archivoConsultas(fs, profile, `../a b${'c'.repeat(100)}`);
  expect(dirname(file)).toBe(join(profile, 'subscriptions-runtime', 'consultas'));
  expect(basename(file)).toMatch(/^\.\._a_bc{54}-[0-9a-f]{12}\.tsv$/);
  expect(fs.statSync(dirname(file)).mode & 0o777).toBe(0o700);
  expect(fs.existsSync(file)).toBe(false);
});

it('reads only whole, valid lines', () => {
  const file = join(createWorld().folder, 'report');
  const read = () => leeConsultas(fs, file, String);
  expect(read()).toEqual([]);
  const invalid = ['gpt\ta\tb', 'GPT\tgpt-5', `gpt\t${'a'.repeat(101)}`, 'gpt\ta b', 'gpt', 'kimi\tk3', ''];
  fs.writeFileSync(file, ['grok\tgrok-4.7', ...invalid, 'opus\t', 'opus\t', 'gpt\tgpt-5'].join('\n'));
  expect(read()).toEqual(['Grok 4.7', 'Opus', 'Opus']);
});
