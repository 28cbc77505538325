import { describe, expect, it, vi } from 'vitest';
import {
  ACTED,
  type AttemptsBench,
  answers,
  fails,
  openAttempts,
  type Step,
  setWaits,
} from '../../../../test/attempts.ts';
import { turnOf } from '../../../../test/turns.ts';
import { houseOf } from '../../../accounts/houses.ts';
import { waits as accountWaits } from '../../../accounts/waits.ts';
import { HOUR } from '../../../base/durations.ts';

const LIMIT = "You've hit your usage limit";
const LOST = { providerDiagnostic: 'Not logged in', sesionCaida: true };
const REVOKED = { providerStatus: 401, sesionCaida: true, sesionFuerte: true };
const HELD = { gate: 'held' };

describe('a stop', () => {
  const untouched = { safeToReplay: true, actions: [] };
  const acted = { safeToReplay: false, actions: ACTED.actions };

  const waitsForService = [
    ['the first listing', 'claude', 'connect', [], untouched],
    ['a probe', 'claude', 'credential', [], untouched],
    ['the lease', 'codex', 'credential', [], untouched],
    ['the listing of a rotation', 'codex', 'connect', [fails(LIMIT)], untouched],
    ['the listing after work', 'codex', 'connect', [fails(LIMIT, ACTED)], acted],
    ['the check for a replacement', 'claude', 'credential', [fails('Revoked', REVOKED)], { safeToReplay: false }],
    [
      'the probe of a relay',
      'claude',
      'credential',
      [fails('Lost', LOST), fails('Lost', { ...LOST, ...ACTED })],
      acted,
    ],
  ] as const;

  describe.each([
    ['by the user', (t: AttemptsBench, reqId?: string) => t.stop(reqId)],
    ['by the end of all runs, which sets no mark,', (t: AttemptsBench) => t.processes.killAllRuns()],
  ])('%s', (_how, stop) => {
    it.each(waitsForService)(
      'ends the turn while the service holds back %s',
      async (_name, house, route, steps, effects) => {
        const t = await openAttempts(house, [1, 2]);
        const { reqId } = turnOf();
        let heldAt = Number.POSITIVE_INFINITY;
        function hold(): void {
          heldAt = t.asked(route).length;
          t.service.script(route, HELD);
        }
        const holding =
          (step: Step): Step =>
          (turn) => {
            hold();
            return step(turn);
          };
        if (steps.length === 0) hold();
        const { ended, ranOn } = t.start([...steps.slice(0, -1), ...steps.slice(-1).map(holding), answers], { reqId });
        await expect.poll(() => t.asked(route).length > heldAt).toBe(true);
        stop(t, reqId);
        expect(await ended).toMatchObject({ aborted: true, text: '', tokens: 0, model: t.model, ...effects });

        t.service.open(HELD.gate);
        expect(await t.run([answers])).toMatchObject({ text: 'Done.' });
        expect(ranOn).toHaveLength(steps.length);
      },
    );
  });

  it('is no failure while the walk over the accounts waits', async () => {
    const t = await openAttempts('codex', [1]);
    setWaits(accountWaits, { accountRetry: HOUR });
    t.service.script('credential', 'html', 'html', 'html');
    const walk = vi.spyOn(t.policy, 'leaseTrasFallo');
    const { ended, ranOn } = t.start([answers], { reqId: 'walking' });
    await expect.poll(() => walk.mock.calls.length).toBe(1);
    t.stop('walking');
    expect(await ended).toMatchObject({ aborted: true, ...untouched });
    expect(ranOn).toEqual([]);
  });

  it('that crosses a failure starts nothing and asks the page for nothing', async () => {
    const t = await openAttempts('codex', [1, 2]);
    const crossing: Step = (turn) => {
      t.stop(turn.reqId);
      return fails('Lost', { ...LOST, ...ACTED })(turn);
    };
    expect(await t.run([crossing])).toMatchObject({ aborted: true, ...acted, ranOn: [1] });
  });

  it('that only the driver knows of, as at a quit, ends the turn too', async () => {
    const t = await openAttempts('codex', [1, 2]);
    expect(await t.run([() => ({ aborted: true })])).toMatchObject({ aborted: true, ranOn: [1] });
    expect(t.quota.modeloEnCuenta('codex', t.model, 1)).toBeNull();
  });
});

describe.each(['claude', 'codex'] as const)('a turn of %s ends', (house) => {
  type Mischief = (t: AttemptsBench) => void;
  const steady: Mischief = () => {};
  const sameCredentials: Mischief = ({ service }) => {
    for (const account of service.accounts) account.token = `same-${account.id}`;
  };
  const flapping: Mischief = ({ service }) => {
    for (const account of service.accounts.reverse()) account.paused = account === service.accounts[0];
  };
  const everNewAccounts: Mischief = ({ service }) => {
    for (const account of service.accounts) account.id += 3;
  };
  const endlessBudgets: Mischief = ({ policy }) => {
    policy.renuevaSesion = () => true;
    policy.reconoceRotacion = async () => ({ rotada: true, motivo: 'refresco', nuevaVida: HOUR });
  };

  it.each([
    ['every new credential is refused', steady, REVOKED, 'final', 20],
    ['the same credentials come for ever', sameCredentials, REVOKED, 'repetida', 12],
    ['the accounts flap', flapping, REVOKED, 'final', 20],
    ['ever new accounts are throttled', everNewAccounts, { providerStatus: 429 }, undefined, 32],
    ['every renewal is granted', endlessBudgets, REVOKED, undefined, 64],
  ] as const)('when %s', async (_name, mischief, flags, sentence, most) => {
    const t = await openAttempts(house, [1, 2, 3]);
    const ended = await t.run([
      (turn) => {
        mischief(t);
        return fails('Refused', flags)(turn);
      },
    ]);
    const error = sentence ? t.wording.mensajeSesionSuscripcion(houseOf(house), sentence) : 'Refused';
    expect(ended).toMatchObject({ error, safeToReplay: true });
    expect(ended.authRequired).toBe(sentence && true);
    expect(ended.ranOn.length).toBeLessThanOrEqual(most);
  });
});
