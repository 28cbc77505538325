// What the drivers and the CLIs really leave behind is what the memories look for. A mismatch fails nothing: every turn
// would just send its whole chat again, or do its work twice.
import { expect, onTestFinished, test } from 'vitest';
import { openAgentWork } from '../../test/agent-work.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { createWorld } from '../../test/world.ts';
import type { SentMessage } from '../agents/main/continuation/fingerprints.ts';
import { MARCA_REINICIO, NOTA_REINICIO } from '../agents/main/continuation/notes.ts';
import { killRunsOf } from '../agents/main/running-turns.ts';
import { HOUR } from '../base/durations.ts';

/**
 * Opens the agents over the given world and lifts the continuation functions to the top level, so
 * that tests can take apuntaCruce and the others straight from the result. Runs that are still
 * alive are killed when the test ends, also after a failed expectation.
 */
async function open(...where: Parameters<typeof openAgentWork>) {
  const work = await openAgentWork(...where);
  onTestFinished(work.agents.processes.killAllRuns);
  return { ...work, ...work.agents.continuation };
}

test("a chat's second Claude turn goes on in the session of its first", async () => {
  const world = createWorld();
  const service = await startAccountsService({ accounts: [{ id: 7, provider: 'claude' }] });
  const { accounts, agents, run, apuntaCruce, cruceClaude } = await open(world, service);
  const model = 'claude-opus-5';
  const asked: SentMessage[] = [{ role: 'user', content: 'Hola' }];
  const first = await run('claude', { reqId: 'first' });
  // The note is taken from the finished result, but the next turn must not start before cerrado
  // has settled.
  apuntaCruce('chat', first, model, asked, 'fp');
  await first.cerrado;

  const question: SentMessage = { role: 'user', content: 'Sigue' };
  // The history repeats what was asked and the very text of the first answer, then adds the new
  // question. Three messages go in and the delta holds one: Hola and its answer already stand in
  // the session.
  const history: SentMessage[] = [...asked, { role: 'assistant', content: first.text }, question];
  const cruce = await cruceClaude('chat', model, history, 'fp', 7);
  expect(cruce?.delta).toEqual([question]);
  // The prompt runs inside the turn that takes the lease for account 7, the same account the
  // continuation was looked up for. The equal sesion then proves that the first session was
  // resumed.
  const second = await accounts.leases.inTurn('claude', 'second', async () => {
    await accounts.policy.leaseForTurn(model, 7);
    return agents.claudePrompt({ reqId: 'second', prompt: 'Sigue', model, cwd: world.root, cruce });
  });
  expect(second).toMatchObject({ text: 'Done.', sesion: first.sesion });
});

test('a Codex run on a leased account is found again after each restart that cuts it, until it has finished', async () => {
  const world = createWorld();
  const service = await startAccountsService({ accounts: [6, 7].map((id) => ({ id, provider: 'codex' })) });
  const [reqId, model] = ['cut', 'gpt-5.5'];

  /** A start of the engine that repeats the turn. None gets as far as forgetting it. */
  async function restart() {
    // A new set of agents over the same world and service plays the part of the restarted engine.
    const { accounts, agents, ...memory } = await open(world, service);
    // On the first start no account is remembered, so the falsy answer falls back to 7.
    const account = memory.cuentaTrasReinicioCodex('codex', reqId, MARCA_REINICIO) || 7;
    const found = await memory.hiloTrasReinicioCodex(reqId, MARCA_REINICIO, account, 'fp');
    // Without a thread the whole request goes out, rules included. With one, the short restart
    // note is enough, because the thread already holds the request.
    const request = found.threadId
      ? { prompt: NOTA_REINICIO, resumeThread: found.threadId }
      : { sys: ' Reglas', prompt: 'Arréglalo 😀\n' };
    const run = (onProgress?: (progress: { summary?: string }) => void) =>
      accounts.leases.inTurn('codex', reqId, async () => {
        await accounts.policy.leaseForTurn(model, account);
        // Noted before the run begins, so that the note exists when the run is cut halfway.
        memory.noteCodexTurn(reqId, 'fp');
        return agents.codexExec({ reqId, model, onProgress, ...request });
      });
    return { found, run };
  }

  // Progress may come without a summary, hence the empty default. The scripted command hangs, so
  // it is this kill that ends the run.
  const cutAtWork = ({ summary = '' }) => summary.includes('deploy') && killRunsOf(reqId);
  world.codex.always([{ do: 'run', command: 'deploy', meanwhile: [{ do: 'hang' }] }]);
  expect(await (await restart()).run(cutAtWork)).toMatchObject({ aborted: true });
  const threadId = world.codex.runs('turn')[0]?.session;

  const second = await restart();
  // The same thread must turn up after the first cut and again after the second, although the
  // second run sent just the note and not the request.
  expect(second.found).toEqual({ threadId });
  expect(await second.run(cutAtWork)).toMatchObject({ aborted: true });

  world.codex.always('reply');
  const third = await restart();
  expect(await third.run()).toMatchObject({ clean: true, threadId });
  // This fourth start looks and runs nothing. Once the turn has finished, its thread is no longer
  // offered, and motivo says why.
  expect((await restart()).found).toEqual({ threadId: '', motivo: 'peticion-no-en-el-hilo' });
});

test("Codex's usage follows its runs: the logged quota, a limit error, and the turn that lifts it", async () => {
  const world = createWorld();
  world.codex.signIn();
  const { accounts, run } = await open(world);
  const { codexUsage } = accounts.codexUsage;
  // The error names a local time, without seconds.
  const resetsAt = new Date(Date.now() + 2 * HOUR).setSeconds(0, 0);
  // setSeconds has returned milliseconds with the seconds already cut: 14:05:37 becomes 14:05:00.
  // Without that cut the reset read from the error could not equal this one.
  const sessionReset = new Date(resetsAt).toISOString();
  // One script for each of the three runs below, in this order.
  world.codex.script([{ do: 'quota', session: 41.6, weekly: 7, resetsAt }], [{ do: 'limit', resetsAt }], 'reply');

  await run('codex', { reqId: 'quota' });
  // The logged 41.6 is shown rounded, as 42.
  expect(await codexUsage()).toMatchObject({ session: 42, sessionReset, weekly: 7 });
  await run('codex', { reqId: 'limit' });
  // The limit error lifts the session to 100 and leaves the weekly 7 as it was logged.
  expect(await codexUsage()).toMatchObject({ session: 100, sessionReset, weekly: 7 });
  await run('codex', { reqId: 'lifted' });
  // After a turn that succeeds, the last logged quota counts again: 42, neither 100 nor zero.
  expect(await codexUsage()).toMatchObject({ session: 42, sessionReset, weekly: 7 });
});
