// Whole turns from the real page: the bridge, the engine, a stand-in CLI or provider, and back.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MODELS } from '../../test/agent-work.ts';
import { type App, type AppOptions, startApp } from '../../test/app.ts';
import { openChat, type TurnChannels } from '../../test/chat.ts';
import { put } from '../../test/files.ts';
import { isRunning } from '../../test/processes.ts';
import { errorLog } from '../../test/profile.ts';
import { startAccountsService } from '../../test/standins/accounts.ts';
import { type ModelReply, startAnthropic } from '../../test/standins/anthropic.ts';
import type { Step } from '../../test/standins/index.ts';
import { MARCA_REINICIO, NOTA_REINICIO } from '../agents/main/continuation/notes.ts';
import { REVIEW_SENTINEL } from '../turns/language.ts';
import type { ProgressEvent } from '../turns/records.ts';

const says = (text: string): Step[] => [{ do: 'say', text }];

/**
 * Gives the test the same channels a chat uses, but each call goes through `window.api` in the
 * page and so crosses the real bridge. The progress listener is installed before anything can be
 * sent, so no early event is missed.
 */
async function turnsOf({ page }: App) {
  // The array stays in the page and only a handle comes back. It lasts as long as the page does; a
  // reload discards it.
  const heard = await page.evaluateHandle(() => {
    const events: ProgressEvent[] = [];
    window.api.onProgress((event) => events.push(event));
    return events;
  });
  const channels: TurnChannels = {
    // The request travels to the page as one object and is spread there into positional arguments,
    // so their order must match that of `window.api.send`.
    send: (request) =>
      page.evaluate(
        (sent) =>
          window.api.send(
            sent.messages,
            sent.reqId,
            sent.cwd,
            sent.mode,
            sent.ctx,
            sent.model,
            sent.convId,
            sent.ctxTail,
          ),
        request,
      ),
    replyStored: (receipt) =>
      page.evaluate(({ convId, sha, reqId }) => window.api.replyStored(convId, sha, reqId), receipt),
  };
  // Each call copies the events collected so far; a copy taken earlier does not grow.
  return { channels, progress: () => heard.jsonValue() };
}

/**
 * Signed in unless the options say otherwise, since they are spread last.
 */
async function start(options?: AppOptions) {
  const app = await startApp({ signedIn: true, ...options });
  return { ...app, ...(await turnsOf(app)) };
}

test.each(['claude', 'codex'] as const)('a chat on %s shows its work and sends only what is new', async (house) => {
  const { world, channels, progress, page } = await start();
  const cli = world[house];
  const cwd = join(world.folder, 'project');
  put(cwd, { 'PROMPT.md': 'Siempre en verso.' });
  // `ctx` is the full context and `ctxTail` the part that is repeated with each message. The
  // language mark at its end must become a rule for the agent and not reach the prompt as text.
  const request = { model: MODELS[house], cwd, ctx: 'EL CONTEXTO', ctxTail: 'LAS REGLAS\n[[NN_LANG:ENGLISH]]' };
  // The stored reply differs from what the engine returned, 'Done. (guardado)' against 'Done.'.
  // The second turn must still count as a continuation of the same session.
  const chat = openChat(channels, request, (reply) => `${reply} (guardado)`);
  const lastRun = () => cli.runs('turn').at(-1);
  const ended = () => expect.poll(() => isRunning(lastRun()?.pid ?? 0)).toBe(false);

  cli.script('tools');
  const first = await chat.say('primera tarea', { reqId: 'first' });
  expect(first).toMatchObject({ ok: true, text: 'Done.', safeToReplay: false, abortReason: null });
  const events = await progress();
  expect(events[0]).toEqual({ reqId: 'first', label: 'Thinking…', tokens: 0 });
  expect(events).toContainEqual(expect.objectContaining({ reqId: 'first', summary: 'Running: npm test' }));
  // Nothing but white space may follow the rules, which shows that the language mark was taken
  // out. The `s` flag lets the dots run across lines.
  expect(lastRun()?.stdin).toMatch(/User: primera tarea.*EL CONTEXTO\n\nLAS REGLAS\s*$/s);
  // Rules and prompt are joined, so the check holds whichever of the two a CLI receives them in.
  expect([lastRun()?.rules, lastRun()?.stdin].join()).toMatch(/language is ENGLISH.*Siempre en verso\./s);
  expect(lastRun()?.args.join()).not.toContain('verso');

  await ended();
  await chat.say('segunda tarea');
  // The prompt now begins with the new message, since the resumed session already knows the first
  // one. The tail is sent again.
  expect(lastRun()?.stdin).toMatch(/^User: segunda tarea.*LAS REGLAS\s*$/s);
  expect(lastRun()?.session).toBe(cli.runs('turn')[0]?.session);

  await ended();
  // Changing a message that was already sent makes the session's memory wrong. The next turn must
  // therefore start a new session and send all three messages again.
  Object.assign(chat.messages[0] ?? {}, { content: 'primera, corregida' });
  await chat.say('tercera tarea');
  expect(lastRun()?.stdin).toMatch(/primera, corregida.*segunda tarea.*tercera tarea/s);
  expect(lastRun()?.session).not.toBe(cli.runs('turn')[0]?.session);

  expect(await page.evaluate(() => window.api.liveReqs())).toEqual([]);
  expect(errorLog(world)).toEqual([]);
});

test('two models compare, debate and review, and a stop is no answer', async () => {
  const { world, channels, progress, page } = await start();
  const { claude, codex } = world;
  codex.signIn();
  // Opens a new chat for each question, so no comparison inherits a session or history from the
  // one before.
  const ask = (text: string, more = {}) => openChat(channels, { model: MODELS.claude }).say(text, more);

  claude.script(says('Digo yo.'));
  codex.script(says('Dice el otro.'));
  expect(await ask('usa los dos modelos para revisar esto', { reqId: 'both' })).toMatchObject({
    text: expect.stringMatching(/^Digo yo\.\n\n\*Redezod implicados: Opus 5 \+ .+\*$/),
    gptRan: true,
  });
  // Both models report under the one request id. This has to be read before the next question,
  // whose events would join the same list.
  expect(new Set((await progress()).map(({ reqId }) => reqId))).toEqual(new Set(['both']));

  // The turns alternate: Abro, Open, Replico, Reply, Concluyo. The closing run must therefore be
  // given the four earlier statements in that order.
  claude.script(says('Abro.'), says('Replico.'), says('Concluyo.'));
  codex.script(says('Open.'), says('Reply.'));
  expect(await ask('usa los dos modelos y debatid')).toMatchObject({ text: 'Concluyo.' });
  expect(claude.runs('turn').at(-1)?.stdin).toMatch(/Abro\..*Open\..*Replico\..*Reply\./s);

  // Each argument scripts one run: the first does the work, the second is the review that the
  // sentinel in `ctxTail` demands. The review's text is appended below a rule, and its `codex exec
  // review` command goes with `gptRan` being true.
  claude.script('tools', [{ do: 'run', command: 'codex exec review' }, ...says('Aprobado.')]);
  expect(await ask('arregla el fallo', { ctxTail: REVIEW_SENTINEL })).toMatchObject({
    text: 'Done.\n\n---\n\n**codex-review (NN-enforced)**\n\nAprobado.',
    gptRan: true,
  });

  claude.script('hang');
  codex.script('hang');
  const stopped = ask('usa los dos modelos', { reqId: 'stopped' });
  const lastRuns = () => [claude, codex].map((cli) => cli.runs('turn').at(-1));
  // Both agents must have reached their hang before the abort, or the test could pass with one of
  // them never started.
  await expect.poll(() => lastRuns().map((run) => run?.waitingAt)).toEqual(['hang', 'hang']);
  await page.evaluate(() => window.api.abort('stopped', 'lo detuviste tú'));
  // A stop comes back as `ok` with an empty text, and the reason is handed through word for word.
  expect(await stopped).toMatchObject({ ok: true, text: '', aborted: true, abortReason: 'lo detuviste tú' });
  await expect.poll(() => lastRuns().filter((run) => isRunning(run?.pid ?? 0))).toEqual([]);
});

test('a spent account hands over to the next, but never a turn that has acted', async () => {
  const service = await startAccountsService({ accounts: [1, 2, 3].map((id) => ({ id, provider: 'claude' })) });
  // With no sign-in of its own, the application can get credentials only from the accounts
  // service, and only after the key is set.
  const { world, channels, progress, page } = await start({
    signedIn: false,
    env: { QOR_MODELOS_LOCAL: service.origin },
  });
  const chat = openChat(channels, { model: MODELS.claude });
  expect(await chat.say('Hola')).toEqual({ ok: false, error: 'Not logged in.', needsUser: true });
  await page.evaluate((key) => window.api.subscriptionsSetKey(key), service.key);

  // One entry for each run: account 1 is spent at once, account 2 answers, and then account 2 runs
  // out after it has acted.
  world.claude.script('limit', says('Con la segunda.'), 'limitAfterAction');
  expect(await chat.say('Hola')).toMatchObject({ ok: true, text: 'Con la segunda.' });
  expect(await progress()).toContainEqual(expect.objectContaining({ summary: 'Trying another subscription account…' }));
  // No other account is tried here, because repeating a turn that has acted could do its work
  // twice.
  expect(await chat.say('Sigue')).toMatchObject({ ok: false, cuentaSaturada: true, safeToReplay: false });

  const accountOf = (token?: string) => service.leases.find((lease) => lease.token === token)?.accountId;
  // Tokens are traced back to accounts through the leases. The list 1, 2, 2 shows one handover, no
  // fourth run after the action, and no run for the first 'Hola', which had no credential.
  expect(world.claude.runs('turn').map(({ env }) => accountOf(env.CLAUDE_CODE_OAUTH_TOKEN))).toEqual([1, 2, 2]);
});

test.each(['claude', 'codex'] as const)('a turn on %s that a quit cut goes on in its own session', async (house) => {
  const service = await startAccountsService();
  const env = { QOR_MODELOS_LOCAL: service.origin };
  const first = await start({ env });
  await first.page.evaluate((key) => window.api.subscriptionsSetKey(key), service.key);
  const { world } = first;
  const cli = world[house];
  const request = {
    model: MODELS[house],
    reqId: 'cut',
    convId: 'chat',
    messages: [{ role: 'user' as const, content: 'Hola' }],
  };
  // The hang runs alongside the command, so the quit cuts the turn while the command is still in
  // progress.
  cli.script([{ do: 'run', command: 'npm publish', meanwhile: [{ do: 'hang' }] }]);
  // Not awaited, because the quit takes the page away before an answer can come. The rejection is
  // caught so that it does not fail the run as unhandled.
  first.channels.send(request).catch(() => {});
  await expect.poll(first.progress).toContainEqual(expect.objectContaining({ summary: 'Running: npm publish' }));
  await first.control.choose('Telvano', 'Salir de Telvano');
  await first.exitCode;

  const { channels } = await start({ world, env });
  // The same request is sent again, with the restart mark in its tail to tell the engine that this
  // is a turn to be taken up.
  const answer = await channels.send({ ...request, ctxTail: `${MARCA_REINICIO}]` });
  expect(answer).toMatchObject({ ok: true, text: 'Done.' });
  const [cut, resumed, ...more] = cli.runs('turn');
  // The resumed run has the session of the cut one and is given only the restart note, not 'Hola'
  // again. `more` must be empty: one resumption, no further try.
  expect([resumed?.session, resumed?.stdin.trim(), more]).toEqual([cut?.session, NOTA_REINICIO, []]);
});

test('the direct loop runs a command only when the user allows it', async () => {
  const provider = await startAnthropic();
  const { world, channels, page, main } = await start();
  await main(
    ({ context }, { origin, session }) => {
      context.services.endpoints.anthropicApi = origin;
      context.accounts.signIn.saveSession(session);
    },
    { origin: provider.origin, session: provider.session },
  );
  const chat = openChat(channels, { model: MODELS.claude, cwd: world.root });
  // The command leaves a file behind, so the disk shows whether it really ran.
  const touch = (name: string): ModelReply => ({ use: [['run', { command: `touch ${name}` }]] });
  const asked = (name: string) => page.locator('#runApprove').getByText(`touch ${name}`).waitFor();
  const made = () => ['no', 'yes', 'stopped', 'reloaded'].filter((name) => existsSync(join(world.root, name)));

  provider.script(touch('no'), touch('yes'), 'Hecho.');
  const answer = chat.say('Crea los archivos');
  await asked('no');
  await page.locator('#runDeny').click();
  await asked('yes');
  await page.locator('#runOnce').click();
  // The denied command is counted among the actions too, so two entries appear although only one
  // file was made.
  expect(await answer).toMatchObject({ text: 'Hecho.', actions: ['used run', 'used run'], safeToReplay: false });
  // The second request carries the refusal back to the model as the command's result, and the loop
  // goes on from there.
  expect(provider.requests[1]?.results).toEqual(['Command denied by the user. Do not retry it.']);

  provider.script(touch('stopped'));
  const stopped = chat.say('Otro', { reqId: 'stopped' });
  await asked('stopped');
  await page.evaluate(() => window.api.abort('stopped'));
  // The abort gave no reason, so the default one is reported.
  expect(await stopped).toMatchObject({ aborted: true, abortReason: 'detenido desde la app' });
  await page.locator('#runApprove').waitFor({ state: 'hidden' });

  provider.script(touch('reloaded'), 'Sin permiso.');
  chat.say('Uno más').catch(() => {});
  await asked('reloaded');
  // The reload takes away the page that was asking. The open question must then end as a refusal,
  // not wait forever or run the command.
  await page.reload();
  // Three requests for the first message, one for the stopped one and two for this one make six.
  // The sixth shows that the loop went on after the reload.
  await expect.poll(() => provider.requests).toHaveLength(6);
  expect([made(), world.claude.runs('turn'), errorLog(world)]).toEqual([['yes'], [], []]);
});
