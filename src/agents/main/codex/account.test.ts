import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { bench, LEASED_TOKEN, OWN_TOKEN } from '../../../../test/codex-driver.ts';
import type { Scenario } from '../../../../test/standins/index.ts';

describe('the account', () => {
  const logOf = (profile: string) => fs.readFileSync(join(profile, 'sesion-diag.log'), 'utf8');

  it('is signed out by a lost session, unless it signed in again meanwhile', async () => {
    const { play, ports, context } = await bench();
    ports.signIn.codexAuthGen.mockReturnValueOnce(0);
    await play('lostSession');
    expect(ports.signIn.markCodexSignedOut).not.toHaveBeenCalled();
    const error = expect.stringContaining('reconnect ChatGPT');
    expect(await play('lostSession')).toMatchObject({ error, authError: true, sesionFuerte: true, retryable: false });
    expect(ports.signIn.markCodexSignedOut).toHaveBeenCalledOnce();
    expect(() => logOf(context.profile)).toThrow('ENOENT');
  });

  it('is told whether it was served, but not of a lease, and no tool signs it out', async () => {
    const { play, playLeased, ports } = await bench();
    await play('reply');
    await play([{ do: 'failToStart', text: 'ERROR rmcp::transport: 401 Unauthorized' }]);
    await playLeased('reply');
    const told = await Promise.all(ports.signIn.followCodex.mock.calls.map(([run]) => run));
    expect([told, ports.signIn.markCodexSignedOut.mock.calls]).toEqual([[true, false], []]);
  });

  it.each<[string, Scenario, boolean, boolean]>([
    ['eventos', 'lostSession', true, true],
    ['stderr', [{ do: 'failToStart', text: 'ERROR codex_core::auth: 401 Unauthorized' }], true, false],
    ['ninguno', [{ do: 'failToStart', text: 'ERROR rmcp::transport: 401 Unauthorized' }], false, false],
  ])(
    'of a lease is never signed out, and its log names the channel %s',
    async (canal, scenario, authError, sesionFuerte) => {
      const { playLeased, ports, context } = await bench();
      const error = expect.stringMatching(/^ChatGPT error: /);
      expect(await playLeased(scenario)).toMatchObject({ error, authError, sesionFuerte });
      expect(ports.signIn.markCodexSignedOut).not.toHaveBeenCalled();
      expect(JSON.parse(logOf(context.profile))).toMatchObject({ casa: 'codex', sesion: authError, canal });
    },
  );

  it('reaches the child, and neither the sentence nor the log', async () => {
    const { playLeased, runs, ports, context } = await bench();
    const { error } = await playLeased([
      { do: 'shell', command: 'echo "sent $CODEX_ACCESS_TOKEN and $CLAUDE_CODE_OAUTH_TOKEN" >&2' },
      { do: 'apiError', message: `refused ${LEASED_TOKEN} of ${OWN_TOKEN}` },
    ]);
    expect(runs()[0]?.env.CODEX_ACCESS_TOKEN).toBe(LEASED_TOKEN);
    expect(ports.continuation.apuntaHiloTurno.mock.calls[0]?.[2]).toBe('7');
    expect(error).toBe('ChatGPT error: sent [redacted] and | refused [redacted] of [redacted]');
    expect(logOf(context.profile)).not.toContain('.tok');
  });

  it('shows in no label and no action, also where the label is cut', async () => {
    const { playLeased, progress } = await bench();
    const padding = 'x '.repeat(15);
    const { actions } = await playLeased([
      { do: 'run', command: `send ${OWN_TOKEN} ${LEASED_TOKEN}` },
      { do: 'run', command: padding + LEASED_TOKEN },
    ]);
    const labels = ['send [redacted] [redacted]', `${padding}[redacted]`];
    expect(actions).toEqual(labels.map((label) => `ran ${label}`));
    expect(progress).toEqual(labels.map((label) => `Running: ${label}`));
  });

  it('is marked by a limit', async () => {
    const { play, ports } = await bench();
    expect(await play('limit')).toMatchObject({ error: expect.stringContaining('usage limit'), retryable: false });
    expect(ports.codexUsage.noteCodexLimit.mock.calls).toEqual([[expect.stringContaining('try again at')]]);
  });
});
