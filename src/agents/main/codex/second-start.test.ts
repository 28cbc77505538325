/*
 * Plays a CLI whose launcher is broken, or whose output stays open after its end, and counts how
 * often the driver starts it. A successful repair leads to exactly one more start, a failed one to
 * none, and a run that got past its launcher is not started again. Each scenario ends with a check
 * that nothing is left behind.
 */
import { describe, expect, it } from 'vitest';
import { BROKEN, bench, TESTS } from '../../../../test/codex-driver.ts';
import type { Step } from '../../../../test/standins/index.ts';
import type { CodexLauncher } from './index.ts';

describe('a second start', () => {
  it('follows a repair', async () => {
    const { play, runs, ports, expectNothingLeft } = await bench();
    const told: unknown[] = [];
    // `push` returns the new length, so `ok` is true, and the repair lands in the same list as the
    // notices. That list then proves the order: notice, repair, notice withdrawn.
    ports.launcher.asegura.mockImplementation(async () => ({ ok: told.push('repair') > 0 }));
    const running = play(BROKEN, { onProgress: ({ waits }) => waits !== undefined && told.push(waits) });
    expect(await running).toMatchObject({ text: 'Done.', clean: true });
    expect(told).toEqual(['Se está preparando ChatGPT', 'repair', '']);
    // Two starts but one clamp of the effort: the second start reuses what the call had already
    // prepared.
    expect([runs().length, ports.codexHome.clampCodexEffort.mock.calls.length]).toEqual([2, 1]);
    await expectNothingLeft();
  });

  // The number is the expected count of starts: 2 when the repair claims success but the launcher
  // stays broken, 1 when it fails or rejects. The retry time of 12:00 UTC is told as 13:00, in a
  // zone one hour ahead.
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

// Silence is no error here: it gives an empty text that is not clean, whereas exit code 1 gives an
// error.
it.each<[string, Step[], object]>([
  ['an answer', [{ do: 'finish', text: 'Filed.' }], { text: 'Filed.', clean: true }],
  ['an answer after an action', [TESTS, { do: 'finish', text: 'Filed.' }], { text: 'Filed.', clean: true }],
  ['a bad exit', [{ do: 'finish' }, { do: 'exit', code: 1 }], { text: '', error: 'ChatGPT error: codex exited 1' }],
  ['silence', [{ do: 'exit', code: 0 }], { text: '', clean: false }],
])('a run whose output something else holds open ends with %s, and once', async (_, steps, expected) => {
  const { play, runs, outputIsGivenUp, expectNothingLeft } = await bench();
  const running = play([{ do: 'grandchild' }, ...steps]);
  await outputIsGivenUp();
  expect(await running).toMatchObject(expected);
  expect(runs()).toHaveLength(1);
  await expectNothingLeft();
});
