import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { put } from '../../../../test/files.ts';
import { HOUR } from '../../../base/durations.ts';
import type { HttpsClient } from '../../../base/main/https.ts';
import type { ModelEntry, ProviderCredential } from '../../records.ts';
import { codexHome, subscriptionCodexHome, userCodexHome } from '../cli-homes.ts';
import { createTurnScope, inTurnScope } from '../turn-scope.ts';
import { createModels } from './index.ts';

const answer = (body: unknown, status = 200) => ({ status, headers: {}, body: Buffer.from(JSON.stringify(body)) });
const cache = (home: string, ...models: unknown[]) => put(home, { 'models_cache.json': JSON.stringify({ models }) });

/** The CLI keeps it for itself. */
const HIDDEN = { slug: 'codex-auto', visibility: 'hide' };

const SERVED = [
  { id: 'claude-opus-6', display_name: 'Claude Opus 6' },
  { id: 'other', display_name: 'Other' },
  null,
  { id: 'claude-fable-7' },
];
const LISTED = [
  { id: 'claude-opus-6', name: 'Opus 6' },
  { id: 'claude-fable-7', name: 'claude-fable-7' },
];

function start() {
  const https = vi.fn<HttpsClient>(async () => answer({ data: SERVED, has_more: false }));
  const opened = vi.fn();
  const context = testContext({ services: { https, fs: watchedFs(({ name }) => name === 'open' && opened()) } });
  const list = () => vi.fn(async (): Promise<ModelEntry[]> => []);
  const ports = {
    claudeOAuthToken: vi.fn(async () => 'token'),
    clis: { updatedAt: vi.fn(() => 0), vigilaIdsNuevos: vi.fn() },
    grok: { models: list(), subscriptionModels: list() },
    updateTrayUsage: vi.fn(),
  };
  const models = createModels(context, ports);
  models.register();
  return { ...context, context, own: codexHome(context.profile), https, opened, ports, models };
}

describe('the Claude list', () => {
  test('is asked for once in six hours, outlives a restart, and moves the default Opus', async () => {
    const { context, invoke, clock, https, ports, models } = start();
    expect(models.mejorOpusDeLaApp()).toBe('claude-opus-5');
    expect(await Promise.all([invoke('claude:models'), invoke('claude:models')])).toEqual([LISTED, LISTED]);
    expect(https.mock.calls[0]?.[0]).toMatchObject({
      url: 'https://anthropic.invalid/v1/models?limit=100',
      headers: { Authorization: 'Bearer token', 'anthropic-version': '2023-06-01' },
    });
    expect(ports.clis.vigilaIdsNuevos.mock.calls).toEqual([['claude', LISTED]]);

    await clock.advance(6 * HOUR - 1);
    const restarted = createModels(context, ports);
    expect(restarted.mejorOpusDeLaApp()).toBe('claude-opus-6');
    expect(await restarted.claudeModels()).toEqual(LISTED);
    expect(https).toHaveBeenCalledOnce();

    await clock.advance(1);
    https.mockResolvedValue(answer({ data: [{ id: 'claude-opus-7' }], has_more: true }));
    await restarted.claudeModels();
    expect(restarted.anthropicModel()).toBe('claude-opus-7');
  });

  test.each<[string, (app: ReturnType<typeof start>) => unknown]>([
    ['no token', ({ ports }) => ports.claudeOAuthToken.mockResolvedValueOnce('')],
    ['a failing keychain', ({ ports }) => ports.claudeOAuthToken.mockRejectedValueOnce(new Error('locked'))],
    ['no network', ({ https }) => https.mockRejectedValueOnce(new Error('offline'))],
    ['a refusal', ({ https }) => https.mockResolvedValueOnce(answer({ data: SERVED }, 401))],
    ['an empty answer', ({ https }) => https.mockResolvedValueOnce(answer({}))],
  ])('stays as it was with %s, and is asked for again', async (_case, arrange) => {
    const app = start();
    const old = [{ id: 'claude-opus-4', name: 'Opus 4' }];
    put(app.profile, { 'claude-models.json': JSON.stringify({ models: [...old, 3], fetchedAt: 1 }) });
    arrange(app);
    expect(await app.invoke('claude:models')).toEqual(old);
    expect(await app.invoke('claude:models')).toEqual(LISTED);
  });
});

describe('the Codex list', () => {
  test('names its entries and leaves out the reviewers, also when the watch for new ids fails', async () => {
    const { invoke, own, ports } = start();
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    onTestFinished(() => log.mockRestore());
    ports.clis.vigilaIdsNuevos.mockImplementation(() => {
      throw new Error('full');
    });
    cache(
      own,
      { id: 'a', slug: 'x', display_name: 'A', visibility: 'list' },
      { slug: 'b' },
      { model: 'c' },
      { slug: 'Review' },
      { id: 1 },
      HIDDEN,
    );
    expect(await invoke('codex:models')).toEqual([{ id: 'a', name: 'A' }, { id: 'b', name: 'b' }, { id: 'c' }]);
    expect(log.mock.calls).toEqual([['[codex] vigía de ids nuevos:', 'full']]);
  });

  test("is the leased home's, else the application's, else the user's", () => {
    const { profile, world, own, models } = start();
    const turn = { ...createTurnScope(profile, 'codex', 'turn'), cred: {} as ProviderCredential };
    const inTurn = () => inTurnScope(turn, models.codexConfigModelId);
    expect(inTurn()).toBeNull();
    cache(userCodexHome(world.home), { slug: 'users' });
    put(own, { 'models_cache.json': '{"models": [' });
    expect(inTurn()).toBe('users');
    cache(own, { slug: 'own' });
    expect(inTurn()).toBe('own');
    inTurnScope(turn, () => cache(subscriptionCodexHome(profile), { slug: 'leased' }));
    expect([inTurn(), models.codexConfigModelId()]).toEqual(['leased', 'own']);
  });

  test('is read once per change, and a failed read is not remembered', () => {
    const { own, opened, models } = start();
    cache(own, { slug: 'a' }, { slug: 'b' });
    opened.mockImplementationOnce(() => {
      throw systemError('EMFILE');
    });
    expect(models.codexConfigModelId()).toBeNull();
    expect(models.codexConfigModelId()).toBe('a');
    models.selectCodexModel('b');
    expect(models.codexConfigModelId()).toBe('b');
    expect(opened).toHaveBeenCalledTimes(2);
    cache(own, { slug: 'c' });
    expect(models.codexConfigModelId()).toBe('c');
  });

  test.each([
    ['gpt-b', 'o3', 'GPT-b'],
    ['gpt-gone', 'o3', 'o3'],
    ['claude-opus-5', 'o3', 'o3'],
    ['claude-opus-5', 'gpt-gone', 'First'],
  ])('with the main model %s and the Codex model %s, a turn is said to use %s', (main, codex, name) => {
    const { send, own, models } = start();
    expect(models.gptModelName()).toBe('GPT');
    cache(own, { slug: 'gpt-a', name: 'First' }, { model: 'gpt-b' }, { model: 'o3' }, { slug: 'claude-opus-5' });
    send('model:select', main);
    models.selectCodexModel(codex);
    expect(models.gptModelName()).toBe(name);
  });
});

describe('models:fresh', () => {
  test('takes only a whole live Claude list, and keeps nothing', async () => {
    const { invoke, https, models } = start();
    expect(await invoke('models:fresh', 'claude')).toEqual({ ok: true, ids: ['claude-opus-6', 'claude-fable-7'] });
    expect(models.loadClaudeModelsCache().models).toEqual([]);
    await models.claudeModels();
    https.mockResolvedValue(answer({ data: SERVED, has_more: true }));
    expect(await invoke('models:fresh', 'claude')).toEqual({ ok: false });
  });

  test.each([
    [0, { ok: false }],
    [4_999, { ok: true, ids: ['a'] }],
    [5_000, { ok: false }],
  ])('a Codex cache written at 5000, of a CLI updated at %d, gives %j', async (updatedAt, expected) => {
    const { invoke, own, ports } = start();
    cache(own, { slug: 'a' });
    fs.utimesSync(join(own, 'models_cache.json'), 5, 5);
    ports.clis.updatedAt.mockReturnValue(updatedAt);
    expect(await invoke('models:fresh', 'codex')).toEqual(expected);
  });

  test('needs both Grok lists, and knows no other house', async () => {
    const { invoke, ports } = start();
    ports.grok.models.mockResolvedValue([{ id: 'b' }]);
    expect(await invoke('models:fresh', 'grok')).toEqual({ ok: false });
    ports.grok.subscriptionModels.mockResolvedValue([{ id: 'grok:a' }]);
    expect(await invoke('models:fresh', 'grok')).toEqual({ ok: true, ids: ['grok:a', 'b'] });
    expect(await invoke('models:fresh', 'gemini')).toEqual({ ok: false });
    ports.grok.models.mockRejectedValue(new Error('gone'));
    expect(await invoke('models:fresh', 'grok')).toEqual({ ok: false });
  });
});

test('an empty main model is ignored, while an id of another house forgets the Claude one', () => {
  const { send, ports, models } = start();
  for (const id of ['gpt-5.5', '', null, 7]) send('model:select', id);
  send('claude:model', 'claude-opus-5');
  expect(models.selection).toMatchObject({ selectedModelMain: 'gpt-5.5', selectedClaudeModelMain: 'claude-opus-5' });
  expect(ports.updateTrayUsage).toHaveBeenCalledOnce();
  send('claude:model', 'gpt-5.5');
  expect(models.selection.selectedClaudeModelMain).toBeNull();
});
