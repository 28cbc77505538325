import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { credential, event, hang, lastCall, startClaudeDriver } from '../../../../test/claude-driver.ts';
import { put } from '../../../../test/files.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { guardaCredencial, inTurnScope } from '../../../accounts/main/turn-scope.ts';
import { MINUTE } from '../../../base/durations.ts';
import { ownClaude } from '../houses/compat/environment.ts';
import { killRunsOf } from '../running-turns.ts';
import type { RenewerOptions } from './compat-houses.ts';

describe('a compatible house', () => {
  const kimi = { model: 'kimi:k3', cruce: { sid: 'never', cuenta: 9, at: 0 } };
  const lease = () => credential('kimi', '4', 'first-kimi-key');

  it('reads its key from a private file that lives as long as its own child', async () => {
    const t = await startClaudeDriver();
    const own = { ANTHROPIC_AUTH_TOKEN: 'own', HOME: '/else', PATH: '/for-its-commands' };
    put(t.world.home, { '.claude/settings.json': `\ufeff${JSON.stringify({ env: own })}` });
    const scope = t.scopeOf(lease());
    const dies: Step[] = [lastCall, { do: 'gate', name: 'end' }, { do: 'apiError', message: 'Bad second-kimi-key' }];
    const first = inTurnScope(scope, () => t.run(dies, kimi));
    await first.reachesLastCall();
    const { args, env } = t.lastRun();
    const file = join(scope.dir, `compat.${process.pid}.1.token`);
    expect(args.slice(0, 7)).toEqual(['-p', '--model', 'k3', '--settings', file, '--setting-sources', 'user']);
    const [programs] = env.PATH?.split(':') ?? [];
    expect(env.PATH).not.toContain(own.PATH);
    const known = { ANTHROPIC_AUTH_TOKEN: 'own', HOME: t.world.home, PATH: `${programs}:${own.PATH}` };
    expect(t.ports.compat.ajustesCompat).toHaveBeenCalledWith(file, expect.objectContaining(known));
    expect(JSON.stringify([args, env])).not.toMatch(/kimi-key|CODEX_HOME|--resume/);
    expect([statSync(scope.dir).mode & 0o777, statSync(file).mode & 0o777]).toEqual([0o700, 0o600]);

    await inTurnScope(scope, () => t.run('reply', kimi).result);
    expect(readdirSync(scope.dir).map((name) => join(scope.dir, name))).toEqual([file, env.CLAUDE_ENV_FILE]);
    expect(readFileSync(file, 'utf8')).toBe('first-kimi-key');
    t.tic.mockClear().mockRejectedValue(new Error('No renewal.'));
    await t.clock.advance(2 * MINUTE);
    expect(t.tic).toHaveBeenCalledTimes(2);

    t.renewers[0]?.escribe('second-kimi-key');
    expect(readFileSync(file, 'utf8')).toBe('second-kimi-key');
    t.world.claude.open('end');
    expect((await first.failure).message).toBe('Bad [redacted]');
    expect(readdirSync(scope.dir)).toEqual([]);
    // A hook may have left something running, which asks for `claude` only now.
    const found = execFileSync('/bin/sh', ['-c', 'command -v claude'], { env: { PATH: env.PATH } });
    expect(readFileSync(found.toString().trim(), 'utf8')).toBe(ownClaude(t.world.claude.path));
    await t.expectNothingLeft();
  });

  it('is told by its own name, and a plan that it refuses is no lost session', async () => {
    const t = await startClaudeDriver();
    const retry = (error: string, error_status: number) =>
      event({ type: 'system', subtype: 'api_retry', attempt: 3, max_retries: 10, error_status, error });
    const refusal: Step = { do: 'apiError', status: 403, message: 'Your plan is spent' };
    const helper: Step = { do: 'tool', name: 'Task', input: { model: 'haiku' } };
    const steps = [helper, retry('overloaded', 529), retry('authentication_failed', 403), refusal];
    const { failure, progress } = inTurnScope(t.scopeOf(lease()), () => t.run(steps, kimi));
    expect((await failure).message).toBe('API Error: 403 Your plan is spent');
    expect(progress.map(({ summary, models }) => summary ?? models).slice(0, 3)).toEqual([
      'Delegating to a helper',
      'Reconnecting… 3/10: Kimi is overloaded',
      'Reconnecting… 3/10: access is refused',
    ]);
  });

  it("renews only the turn's present account, in the turn's scope", async () => {
    const t = await startClaudeDriver();
    const held = lease();
    const scope = t.scopeOf(held);
    const { reqId, reachesLastCall } = inTurnScope(scope, () => t.run([lastCall, hang], kimi));
    await reachesLastCall();
    const { pide } = t.renewers[0] as RenewerOptions;
    const leaseCall = t.ports.leases.subscriptionsCredential;
    function serviceGives(account: string) {
      const fresh = credential('kimi', account, 'fresh-kimi-key');
      leaseCall.mockImplementationOnce(async () => {
        guardaCredencial('kimi', fresh);
        return fresh;
      });
      return fresh;
    }

    expect(await pide('5')).toBeNull();
    const foreign = serviceGives('5');
    expect([await pide('4'), scope.cred]).toEqual([foreign, held]);
    const renewed = serviceGives('4');
    expect([await pide('4'), scope.cred]).toEqual([renewed, renewed]);
    killRunsOf(reqId);
    await expect.poll(() => readdirSync(scope.dir)).toEqual([]);
    expect(await pide('4')).toBeNull();
    expect(leaseCall.mock.calls).toEqual(Array(2).fill(['kimi', true, '4']));
    expect(t.release).toHaveBeenCalledTimes(4);
  });

  it('launches nothing, and leaves no key, when the setup fails', async () => {
    const t = await startClaudeDriver();
    const scope = t.scopeOf(lease());
    const messageIn = async (within: typeof scope) =>
      (await inTurnScope(within, () => t.run('reply', kimi).failure)).message;
    expect(await messageIn(t.scopeOf(credential('claude', '7', 'leased-token')))).toBe(
      'Kimi K3 funciona con las cuentas de Redezod: no hay credencial para este turno.',
    );
    t.ports.compat.listoPuente.mockRejectedValueOnce(new Error('no bridge'));
    expect(await messageIn(scope)).toBe('no bridge');
    t.ports.compat.ajustesCompat.mockImplementationOnce(() => {
      throw new Error('casa_compat_ruta_invalida');
    });
    expect(await messageIn(scope)).toBe('casa_compat_ruta_invalida');
    t.ports.compat.ajustesCompat.mockReturnValueOnce('\0');
    expect(await messageIn(scope)).toMatch(/null bytes/);
    expect(readdirSync(scope.dir)).toEqual([]);
    expect(t.world.claude.runs()).toEqual([]);
    await t.expectNothingLeft();
  });
});
