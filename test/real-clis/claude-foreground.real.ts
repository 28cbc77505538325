// Work that the real `claude` would do after its answer.
import { expect, test } from 'vitest';
import { startClaudeDriver } from '../claude-driver.ts';
import { MODELS, realWorld } from './world.ts';

test('there is no way to leave work in the background, so the first answer is the last', async () => {
  const { world, folder } = await realWorld();
  const t = await startClaudeDriver({ world });
  t.ports.turnSetting.mockReturnValue({ folder, system: '' });
  const { text } = await t.run('reply', { prompt: 'real:later', model: MODELS.claude }).result;
  expect(text).toMatch(/unexpected parameter `run_in_background`[\s\S]* \/ [\s\S]*No such tool available: Monitor/);
});
