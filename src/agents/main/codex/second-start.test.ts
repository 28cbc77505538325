import { describe, expect, it } from 'vitest';
import { BROKEN, bench, TESTS } from '../../../../test/codex-driver.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { CODEX_STUCK } from '../../../accounts/failures/codex-wording.ts';
import type { CodexLauncher } from './index.ts';

describe('a second start', () => {
  it('follows a repair and then a stall, and is the last', async () => {
    const { play, runs, world, ports, progress, stall, expectNothingLeft } = await bench();
    const running = play(BROKEN);
    world.codex.always('openPipes');
    await stall(1);
    await stall(2);
    expect(await running).toMatchObject({ error: CODEX_STUCK, externalKill: false, safeToReplay: false });
    expect([runs().length, progress]).toEqual([3, ['Continuing after a stall…']]);
    expect(ports.codexHome.clampCodexEffort).toHaveBeenCalledOnce();
    await expectNothingLeft();
  });

  it.each<[string, Step[], boolean]>([
    ['an action', [TESTS], false],
    ['a line too long to read', [{ do: 'flood', megabytes: 4, as: 'line' }], false],
    ['a resume', [], true],
  ])('never follows a stall after %s', async (_, steps, resumes) => {
    const { play, runs, stall, expectNothingLeft } = await bench();
    const { threadId } = await play('reply');
    const running = play(
      [...steps, { do: 'grandchild' }, { do: 'exit', code: 0 }],
      resumes ? { resumeThread: threadId } : {},
    );
    await stall(1);
    expect([(await running).error, runs().length]).toEqual([CODEX_STUCK, 2]);
    await expectNothingLeft();
  });

  it.each<[string, Step[]]>([
    ['without an action', []],
    ['with an action', [TESTS]],
  ])('never follows a finished turn %s, whose answer outlives pipes that stay open', async (_, steps) => {
    const { play, runs, stall, expectNothingLeft } = await bench();
    const running = play([...steps, { do: 'grandchild' }, { do: 'finish', text: 'Filed.' }]);
    await stall();
    expect(await running).toMatchObject({ text: 'Filed.', clean: true });
    expect(runs()).toHaveLength(1);
    await expectNothingLeft();
  });

  it('never follows a completed turn that exited badly, which is no success either', async () => {
    const { play, runs, stall, expectNothingLeft } = await bench();
    const running = play([TESTS, { do: 'grandchild' }, { do: 'finish', text: 'Filed.' }, { do: 'exit', code: 1 }]);
    await stall();
    expect(await running).toMatchObject({ text: '', error: CODEX_STUCK });
    expect(runs()).toHaveLength(1);
    await expectNothingLeft();
  });

  it.each<[string, CodexLauncher['asegura'], number]>([
    ['volvió a fallar justo después de repararla. No se', async () => ({ ok: true }), 2],
    [
      'no lo ha arreglado (se vuelve a intentar sola a las 13:00). No se',
      async () => ({ ok: false, espera: Date.UTC(2026, 0, 1, 12) }),
      1,
    ],
    ['no lo ha arreglado. No se', () => Promise.reject(new Error('npm is gone')), 1],
  ])('gives way to the sentence "… %s …"', async (words, asegura, starts) => {
    const { play, runs, world, ports, expectNothingLeft } = await bench();
    ports.launcher.asegura.mockImplementation(asegura);
    world.codex.always(BROKEN);
    const error = expect.stringContaining(words);
    expect(await play(BROKEN)).toMatchObject({ error, hadAction: false, actions: [], safeToReplay: false });
    expect(runs()).toHaveLength(starts);
    await expectNothingLeft();
  });
});
