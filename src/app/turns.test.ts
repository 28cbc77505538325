// What the turn engine and its neighbours do for each other, through the channels and with real processes.
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MODELS, openTurns } from '../../test/agent-work.ts';
import { openChat } from '../../test/chat.ts';
import { put } from '../../test/files.ts';
import { startConnector } from '../../test/mac-connector.ts';
import { type AccountsService, startAccountsService } from '../../test/standins/accounts.ts';
import { historyOf } from '../../test/turns.ts';
import { createWorld } from '../../test/world.ts';
import { STOPPED_BY_USER } from '../chat/endings.ts';
import { REVIEW_SENTINEL } from '../turns/language.ts';

async function start(service?: AccountsService) {
  const world = createWorld();
  const turns = await openTurns(world, service);
  onTestFinished(turns.agents.processes.killAllRuns);
  return { ...turns, world };
}

test('a long chat is summarized without its secrets, goes on from the summary, and takes it along when deleted', async () => {
  const { world, channels, invoke, window } = await start();
  const chat = openChat(channels, { model: MODELS.codex });
  world.claude.always([{ do: 'say', text: 'EL RESUMEN' }]);
  // Each long entry is 3500 times 8 characters, 28,000 in all, so five of them bring the history
  // to about 140,000 characters, enough to set off a summary. The password comes first, in the
  // part to be summarized.
  chat.messages.push(...historyOf('password=hunter2', ...Array(5).fill('palabra '.repeat(3500))));
  const stored = () => readFileSync(join(world.root, '.zuv', 'compactions.json'), 'utf8');
  const lastPrompt = () => world.codex.runs('turn').at(-1)?.stdin;

  // A summary is made on the credential of its turn, and so only while that lasts.
  world.codex.script([{ do: 'gate', name: 'summary' }]);
  const answer = chat.say('Sigue');
  await expect.poll(() => window.send).toHaveBeenCalledWith('chat:compacted', { convId: chat.convId });
  // The turn is released only after the summary has been announced. Awaiting `answer` before this
  // would block, as the agent is waiting at the gate.
  world.codex.open('summary');
  await answer;
  // The chat runs on codex but the summary is written by claude, so its prompt is where the secret
  // must already be replaced.
  expect(world.claude.runs('turn')[0]?.stdin).toContain('password: [REDACTED]');
  expect(world.claude.runs('turn')[0]?.stdin).not.toContain('hunter2');

  // Another model has no thread to go on in.
  await chat.say('Otra vez', { model: 'gpt-other' });
  // The summary stands ahead of the recent messages, in the place of the older ones.
  expect(lastPrompt()).toMatch(/save context\]\nEL RESUMEN\n\n\[Recent conversation\]/);
  expect(stored()).toContain('EL RESUMEN');

  await invoke('conv:load');
  await invoke('conv:delete-sync', chat.convId);
  await expect.poll(stored).toBe('{}');
});

test('once a session has ended, the menu has the way back in that its user is told of', async () => {
  const { world, context, accounts, channels } = await start();
  // The whole menu is turned into text, so a label is found at any depth, and it is built anew at
  // each call.
  const menu = () => JSON.stringify(context.shell.menus.applicationMenu());
  world.claude.signIn();
  await accounts.signIn.refreshAuthInfo();
  expect(menu()).toContain('Cerrar sesión de Claude');
  world.claude.signOut();
  const answer = await openChat(channels, { model: MODELS.claude }).say('standin:lostSession');
  // The error sends the user to a menu entry by name. The check after it makes sure that this
  // entry really appears, so the two wordings must change together.
  expect(answer).toMatchObject({ error: expect.stringContaining('menú Cuentas → Iniciar sesión con Claude') });
  await expect.poll(menu).toContain('Iniciar sesión con Claude');
});

test('a refused sign-in can be made anew from the menu, though the program still calls it a good one', async () => {
  const { world, context, accounts, channels, invoke, window } = await start();
  const menu = () => JSON.stringify(context.shell.menus.applicationMenu());
  const say = (text: string) => openChat(channels, { model: MODELS.claude }).say(text);
  accounts.signIn.register();
  world.claude.signIn();
  expect(await say('standin:lostSession')).toMatchObject({ authRequired: true });
  await expect.poll(() => window.send).toHaveBeenCalledWith('zuv:auth-changed');
  expect(menu()).toContain('Iniciar sesión con Claude');

  // Only the first login crashes. The second invocation must start another process, which the
  // count of two confirms, and not settle for the sign-in the program still reports.
  world.claude.scriptCommand('login', 'crash');
  expect(await invoke('auth:oauth')).toMatchObject({ ok: false });
  expect(await invoke('auth:oauth')).toEqual({ ok: true });
  expect(world.claude.runs('login')).toHaveLength(2);
  await expect.poll(menu).not.toContain('Iniciar sesión con Claude');

  // A refusal that was none: the next answer takes it back.
  await say('standin:lostSession');
  await expect.poll(menu).toContain('Iniciar sesión con Claude');
  // A successful answer is proof enough that the session works, so the entry goes without a new
  // login.
  await say('Hola');
  await expect.poll(menu).not.toContain('Iniciar sesión con Claude');
});

test('deleting a workspace stops its turn, and no other starts there', async () => {
  const { world, context, channels, invoke } = await start();
  const cwd = join(world.root, 'tienda');
  put(cwd, { 'notes.md': 'Hola' });
  // The purge wraps it, and must come first. No chat is deleted here.
  context.registry.removeHandler('conv:delete-folder');
  context.stores.workspacePurge.register();
  const chat = openChat(channels, { model: MODELS.claude, cwd });

  const running = chat.say('standin:hang');
  // The purge must find a turn that is really at work; sent earlier, it might only meet one that
  // had not started.
  await expect.poll(() => world.claude.runs('turn')[0]?.waitingAt).toBe('hang');
  expect(await invoke('ws:purge', cwd, {})).toMatchObject({ ok: true });
  expect(await running).toMatchObject({ aborted: true });
  // The chat still points at the deleted folder. The message is refused before any agent starts,
  // so the count of runs below stays at one and the folder is not made again.
  expect(await chat.say('Hola')).toEqual({ ok: false, error: expect.stringContaining('se eliminó'), needsUser: true });
  expect([existsSync(cwd), world.claude.runs('turn').length]).toEqual([false, 1]);
});

test("what agents have ordered on the owner's Mac ends with the user's stop, and with no other", async () => {
  const { world, context, channels, abort } = await start();
  const { orders, cancelSocket } = context.services.machine.ownersMac;
  mkdirSync(orders);
  context.ownersMac.start();
  const { questions } = await startConnector(cancelSocket, () => ({ ok: true }));
  // `index` is also the number of stops the Mac should have heard of so far: none before claude's
  // round, one before that of codex.
  for (const [index, house] of (['claude', 'codex'] as const).entries()) {
    const chat = openChat(channels, { model: MODELS[house] });
    for (const reason of ['se borró su espacio de trabajo', STOPPED_BY_USER]) {
      // The ids differ only through the length of the reason, so the two reasons must not be
      // equally long.
      const running = chat.say('standin:hang', { reqId: `${house}${reason.length}` });
      await expect.poll(() => world[house].runs('turn').at(-1)?.waitingAt).toBe('hang');
      // In the second pass this also proves that the first abort, which was not the user's, asked
      // nothing of the Mac.
      expect(questions).toHaveLength(index);
      abort(`${house}${reason.length}`, reason);
      expect(await running).toMatchObject({ aborted: true });
    }
    await expect.poll(() => questions).toHaveLength(index + 1);
    const ran = world[house].runs('turn').map(({ pid }) => expect.objectContaining({ pid }));
    // The user's stop names both runs of this CLI, including the one that had ended earlier for
    // another reason, since its orders may still be going on.
    expect(questions[index]?.duenos).toEqual(expect.arrayContaining(ran));
  }
});

test('an engine says that nobody has signed in, and takes up a sign-in in a terminal', async () => {
  const { world, context, channels } = await start();
  context.modes.ZUV_ENGINE_RELAY = true;
  rmSync(context.stores.secrets.files().sessionFile);
  const { say } = openChat(channels, { model: MODELS.claude });
  expect(await say('Hola')).toEqual({ ok: false, error: 'Not logged in.', needsUser: true });
  world.claude.signIn();
  // Each poll sends a whole new message, as the sign-in made outside the application need not be
  // noticed at once.
  await expect.poll(() => say('Hola')).toMatchObject({ ok: true, text: 'Done.' });
});

test('the worked time runs from the slot on', async () => {
  const { channels } = await start();
  const answer = await openChat(channels, { model: MODELS.claude }).say('Hola');
  // A failed answer turns the value into `false`, which is no number and fails the comparison.
  expect(answer.ok && answer.trabajadoMs).toBeGreaterThan(0);
});

test.each(['kimi:k3', 'grok:grok-4', 'meta:spark'])(
  '%s says that it cannot run, and runs on no other',
  async (model) => {
    // The service offers an account for the very provider, the part before the colon: 'kimi' for
    // 'kimi:k3'. The refusal is thus not for want of an account.
    const service = await startAccountsService({ accounts: [{ id: 1, provider: model.split(':')[0] ?? '' }] });
    const { world, channels } = await start(service);
    const answer = await openChat(channels, { model }).say('Hola');
    expect(answer).toMatchObject({ ok: false, error: expect.any(String) });
    // Neither CLI may have started, since an answer from another model would pass for one from the
    // chosen model.
    expect([...world.claude.runs('turn'), ...world.codex.runs('turn')]).toEqual([]);
  },
);

test('the context signature is taken out of a reply that gets a banner', async () => {
  const { world, channels } = await start();
  // The agent edits a file but runs no review, although the sentinel asks for one, and this is
  // what brings the banner.
  world.claude.script([
    { do: 'edit', path: 'notes.md' },
    { do: 'say', text: 'Hecho.\n\nI have the context.' },
  ]);
  const answer = await openChat(channels, { model: MODELS.claude, ctxTail: REVIEW_SENTINEL }).say('Arregla');
  // The rule and the warning must follow 'Hecho.' directly. A signature left in place would stand
  // between them and break the match.
  expect(answer).toMatchObject({ text: expect.stringMatching(/^Hecho\.\n\n---\n\n⚠/), nnViolation: true });
});
