import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import { codexHome } from '../cli-homes.ts';
import { createEffort } from '../effort/index.ts';
import { createModels, type ModelPorts } from '../models/index.ts';
import { createCodexHome } from './index.ts';

function start(config?: string) {
  const see = vi.fn<(operation: FileOperation) => void>();
  const context = testContext({ services: { fs: watchedFs(see) } });
  const effort = createEffort(context);
  const codex = createCodexHome(context, { effort, models: createModels(context, {} as ModelPorts) });
  codex.register();
  const home = codexHome(context.profile);
  const file = join(home, 'config.toml');
  if (config !== undefined) put(home, { 'config.toml': config });
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  return {
    ...{ send: context.send, see, effort, codex, home, file },
    text: () => fs.readFileSync(file, 'utf8'),
    writes: () => see.mock.calls.filter(([{ name }]) => name === 'rename').length,
    logged: () => log.mock.calls.map(([line]) => line),
    save: (level: string) => writeFileWhole(fs, effort.ficheroEsfuerzoMac3(), JSON.stringify({ level })),
    serve: (...ids: string[]) =>
      put(home, { 'models_cache.json': JSON.stringify({ models: ids.map((id) => ({ id })) }) }),
  };
}

test('the first start writes the level alone, in a private file', () => {
  const { codex, home, file, logged } = start();
  codex.writeCodexConfigModel();
  expect(filesIn(home)).toEqual({ 'config.toml': 'model_reasoning_effort = "high"\n' });
  expect(fs.statSync(file).mode & 0o777).toBe(0o600);
  expect(logged()).toEqual([]);
});

test("the file's own model stays until a served one is known, and redrawing the rail writes nothing", () => {
  const { send, serve, text, writes, logged } = start('# mine\n  model = "own"\r\n[a]\nmodel = "b"\n');
  const rest = '\nmodel_reasoning_effort = "high"\n# mine\n[a]\nmodel = "b"\n';
  send('codex:model', 'gpt-b');
  expect(text()).toBe(`  model = "own"\r${rest}`);
  serve('gpt-a', 'gpt-b');
  for (let drawing = 0; drawing < 3; drawing++) {
    send('effort:set', { provider: 'openai', level: 'low' });
    send('codex:model', 'gpt-b');
  }
  expect(text()).toBe(`model = "gpt-b"${rest}`);
  expect(writes()).toBe(2);
  send('codex:model', '');
  expect(text()).toBe(`model = "gpt-a"${rest}`);
  expect(logged()).toEqual([]);
});

test('a new level reaches the file in one write, whoever notices it', () => {
  const { effort, codex, save, text, writes } = start();
  save('max');
  effort.esfuerzoDe('claude');
  expect(text()).toBe('model_reasoning_effort = "xhigh"\n');
  save('low');
  codex.writeCodexConfigModel();
  expect(text()).toBe('model_reasoning_effort = "low"\n');
  expect(writes()).toBe(2);
});

test.each([
  ['is rewritten', '[profiles.a]\nmodel = "o4-mini"\n', /^model_reasoning_effort = "medium"\n/],
  ['is left alone', 'model = """o4-mini"""\n', /^model = /],
])('a mini model in a file that %s limits the runs that name no model', (_case, config, written) => {
  const { codex, save, text } = start(config);
  save('low');
  codex.writeCodexConfigModel();
  expect(text()).toMatch(written);
  expect([codex.clampCodexEffort(), codex.clampCodexEffort('gpt-5.5')]).toEqual(['medium', 'low']);
});

test.each<[string, Buffer, string]>([
  ['a split array', Buffer.from('rows = [\n  [1, 2],\n]\n'), 'construcciones que no toco'],
  ['bytes that are not UTF-8', Buffer.from('# \xff\n', 'latin1'), 'byte a byte (4 bytes)'],
  ['over 8 MiB', Buffer.alloc(8 * MiB + 1, '#'), 'no se pudo LEER config.toml (too-big)'],
])('a file of %s is left as it is', (_case, bytes, reason) => {
  const { codex, file, logged } = start('');
  fs.writeFileSync(file, bytes);
  codex.writeCodexConfigModel();
  expect(fs.readFileSync(file).equals(bytes)).toBe(true);
  expect(logged()).toEqual([expect.stringContaining(reason)]);
});

test('a FIFO in its place is neither waited for nor replaced', () => {
  const { effort, codex, serve, save, file, logged } = start();
  serve();
  execFileSync('mkfifo', [file]);
  save('low');
  effort.esfuerzoDe('codex');
  codex.writeCodexConfigModel();
  expect(fs.statSync(file).isFIFO()).toBe(true);
  expect(logged()).toEqual([expect.stringContaining('no es un fichero normal'), expect.stringContaining('(error)')]);
});

test.each(['read', 'writeFile', 'fsync', 'rename'])('a failing %s leaves the old file and nothing else', (failing) => {
  const { codex, see, home, logged } = start('a = 1\n');
  see.mockImplementation(({ name, tear }) => {
    if (name !== failing) return;
    tear?.();
    throw systemError('EIO');
  });
  codex.writeCodexConfigModel();
  expect(filesIn(home)).toEqual({ 'config.toml': 'a = 1\n' });
  expect(logged()).toEqual([expect.stringMatching(/^\[esfuerzo\] no se pudo /)]);
});

test.each([
  ['model = "gpt-a"\n[a]\nmodel_reasoning_effort = "high"\n', 'no quedó con el esfuerzo fijo'],
  ['model_reasoning_effort = "high"\n', 'perdió la línea del modelo'],
])('it is reported when another program leaves %j right after the write', (foreign, report) => {
  const { codex, see, serve, file, writes, logged } = start();
  serve('gpt-a');
  see.mockImplementation(({ name }) => name === 'open' && writes() > 0 && fs.writeFileSync(file, foreign));
  codex.writeCodexConfigModel();
  expect(logged()).toEqual([expect.stringContaining(report)]);
});

test('a leased account gets the selected model even when no list has it, with the level of that model', () => {
  const { send, codex, save, serve } = start();
  save('max');
  expect(codex.leasedCodexModel()).toEqual({ model: 'gpt-5.6-sol', effort: 'xhigh' });
  serve('gpt-a');
  expect(codex.leasedCodexModel().model).toBe('gpt-a');
  send('codex:model', 'gpt-b-mini');
  expect(codex.leasedCodexModel()).toEqual({ model: 'gpt-b-mini', effort: 'high' });
});
