import { renameSync, rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { memoryStorage } from '../../test/runner.ts';
import { heldAt, openSignIn } from '../../test/sign-in.ts';
import { createCatalog } from './catalog/catalog.ts';
import { loadModelChoice } from './catalog/choice.ts';
import { loadModelNews } from './catalog/model-news.ts';
import { latestSignIns, type SignIns } from './catalog/signed-in.ts';

type Opened = Awaited<ReturnType<typeof openSignIn>>;

const LEFT = 'Claude no tiene sesión: el modelo principal es ahora GPT-5.5, y volverá a ser Fable 5 cuando la tenga.';
const BACK = 'Claude vuelve a estar disponible: el modelo principal pasa de GPT-5.5 a Fable 5.';

/** What goes wrong and is over again, and what the user is told meanwhile and in the end. */
const TROUBLES: [string, (opened: Opened, look: () => Promise<void>) => Promise<void>, string, string][] = [
  [
    'a status question that hangs',
    async ({ claude, clock }, look) => {
      claude.scriptCommand('status', [{ do: 'finish' }, { do: 'hang' }]);
      const looked = look();
      await heldAt(claude, 'status', 'hang');
      await clock.advance(10_000);
      await looked;
    },
    '',
    '',
  ],
  [
    'a program that is away during its update',
    async ({ claude, clis }, look) => {
      renameSync(claude.path, `${claude.path}.away`);
      clis.hasBarrier.mockReturnValue(true);
      await look();
      renameSync(`${claude.path}.away`, claude.path);
      clis.hasBarrier.mockReturnValue(false);
    },
    '',
    '',
  ],
  [
    'a lost sign-in',
    async ({ claude }, look) => {
      claude.signOut();
      await look();
      claude.signIn();
    },
    LEFT,
    BACK,
  ],
];

async function openModels() {
  const opened = await openSignIn();
  const { clock, invoke } = opened;
  const storage = memoryStorage();
  storage.setItem('selectedModel', 'claude-fable-5');
  const catalog = createCatalog();
  const api = { setModel() {}, setCodexModel() {}, setClaudeModel() {}, setEffort() {} };
  const start = () => ({
    news: loadModelNews(catalog, storage),
    choice: loadModelChoice(catalog, { storage, api, isModelExhausted: () => false, unparkModel() {} }),
  });
  const models = start();
  let signIns: SignIns = {};
  async function look(): Promise<void> {
    await clock.advance(3000);
    signIns = latestSignIns(signIns, (await invoke('auth:info')) as SignIns);
    models.choice.repairAndPublish(signIns);
    models.news.follow(models.choice);
  }
  return { ...opened, ...models, look, restart: () => Object.assign(models, start()) };
}

test.each(TROUBLES)('after %s, the agents are on the model that the user chose', async (_case, trouble, left, back) => {
  const opened = await openModels();
  const { claude, codex, choice, news, look } = opened;
  claude.signIn();
  codex.signIn();
  await look();
  expect(news.text).toBe('');
  await trouble(opened, async () => {
    await look();
    expect(news.text).toBe(left);
  });
  await look();
  expect([choice.selectedModel, news.text]).toEqual(['claude-fable-5', back]);
});

test('a program that was never installed is signed out, which the next start tells nobody again', async () => {
  const { claude, codex, news, look, restart } = await openModels();
  codex.signIn();
  rmSync(claude.path);
  await look();
  expect(news.text).toBe(LEFT);
  news.settle();
  const next = restart();
  await look();
  expect([next.choice.selectedModel, next.news.text]).toEqual(['gpt-5.5', '']);
});
