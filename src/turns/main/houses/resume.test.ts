// Which turns go on in an earlier session: with the real memory, the real drivers and the stand-in CLIs.
import * as fs from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { type House, openAgentWork } from '../../../../test/agent-work.ts';
import { type AccountsService, startAccountsService } from '../../../../test/standins/accounts.ts';
import { promptOf, turnOf } from '../../../../test/turns.ts';
import { createWorld, type World } from '../../../../test/world.ts';
import { codexHome } from '../../../accounts/main/cli-homes.ts';
import { MARCA_REINICIO, NOTA_CRUCE, NOTA_REANUDA, NOTA_REINICIO } from '../../../agents/main/continuation/notes.ts';
import { killRegisteredRuns } from '../../../agents/main/running-turns.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { Turn, TurnPrompt } from '../turn.ts';
import { createHouses, type HousesPorts } from './index.ts';

const MODELS = { claude: 'claude-opus-5', codex: 'gpt-5.5' };
/**
 * What Claude gets on its input for a whole prompt. System text and instructions are not in it,
 * whereas a new Codex thread gets them in front, as FRESH shows.
 */
const WHOLE = '<convo><directive>';
const FRESH = `<system><instructions>\n\n${WHOLE}`;
/**
 * The order is the one in which unseenNotes joins them, with the tail last.
 */
const ALL_NOTES = '<langNote><noteA><noteB><noteC><tailT>';

/**
 * The trim drops the final line break; without it the last piece would be empty and JSON.parse
 * would throw.
 */
const linesOf = (file: string) =>
  fs
    .readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));

/** One chat on one house, in a main process that has just started. */
async function openChat(house: House, world: World = createWorld(), service?: AccountsService) {
  const { context, accounts, agents } = await openAgentWork(world, service);
  agents.continuation.codexThreads.carga();
  // An object, so that a test can raise the count later and the port below still reads the current
  // value.
  const signIns = { count: 0 };
  // Only the ports that these two houses reach are filled in, hence the cast. With casaCompat
  // giving null, the model's id alone decides the road: "claude-opus-5" goes to Claude and
  // "gpt-5.5" to Codex.
  const houses = createHouses(context, {
    ...accounts,
    ...agents,
    signIn: { codexAuthGen: () => signIns.count },
    compat: { casaCompat: () => null },
    setting: { systemString: (_mode: unknown, _lang: unknown, instructions: string) => `<system>${instructions}` },
  } as unknown as HousesPorts);
  // Tests change this array directly to edit the history or to add to it. The next answer reads it
  // as it then stands.
  const messages: ChatMessage[] = [];
  const cli = world[house];
  const lastRun = () => cli.runs('turn').at(-1);

  /** Answers the history as it stands. */
  function answer(fields: Partial<Turn> = {}, pieces: Partial<TurnPrompt> = {}, account = 0) {
    // The history is copied, because say adds the reply to the same array afterwards. The given
    // fields come last, so a test can replace the model or the request id.
    const turn = turnOf({ model: MODELS[house], convId: 'chat', messages: [...messages], ...fields });
    // The lease and the run share one turn scope, which is where accountOf finds the leased
    // account. Without a service nothing is leased and the account counts as 0.
    return accounts.leases.inTurn(house, turn.reqId, async () => {
      if (service) await accounts.policy.leaseForTurn(MODELS[house], account);
      return houses.run(turn, promptOf({ folder: world.root, ...pieces }));
    });
  }

  /** A whole exchange; gives what the last CLI got on its input. */
  async function say(content: string, ...given: Parameters<typeof answer>) {
    // The question goes in before the answer is awaited. When the turn fails, the question
    // therefore stays in the history with no reply after it, and the next say adds a second user
    // message in a row.
    messages.push({ role: 'user', content });
    messages.push({ role: 'assistant', content: (await answer(...given)).text });
    return lastRun()?.stdin;
  }

  // The log belongs to the profile, so two chats opened on one world write to the same file.
  const diagnosis = () => linesOf(join(world.profile, 'sesion-diag.log'));
  return { world, cli, continuation: agents.continuation, signIns, messages, answer, say, lastRun, diagnosis };
}

/** The ends of the CLIs whose session the next turn may continue. */
function exitsOf(continuation: Awaited<ReturnType<typeof openChat>>['continuation']): unknown[] {
  // Returned while still empty and filled as turns run, so a test must wait on it again after each
  // turn.
  const exits: unknown[] = [];
  const { apuntaCruce } = continuation;
  // The ports hold this same continuation object, so a replacement made after createHouses still
  // reaches the drivers.
  continuation.apuntaCruce = (convId, run, ...rest) => {
    apuntaCruce(convId, run, ...rest);
    exits.push(run.cerrado);
  };
  return exits;
}

// Waiting for the exits between the turns matters: until the first CLI has closed, its session
// cannot be continued and the second turn would send everything.
test.each(['claude', 'codex'] as const)('a session of %s that goes on is told the open task again', async (house) => {
  const { say, messages, continuation } = await openChat(house);
  const exits = exitsOf(continuation);
  await say('Ordena la casa. NUNCA toques la carpeta legal');
  await Promise.all(exits);
  // Taken after the first exchange, so it holds just the first user message. The expected input
  // has that message under its own heading, and then the new one.
  const openTask = messages.slice(0, 1);
  expect(await say('Sigue', {}, { openTask })).toMatch(
    /^\[The open task: .*\]\nUser: Ordena la casa\. NUNCA toques la carpeta legal\n\n\[Recent conversation\]\nUser: Sigue/,
  );
});

test.each(['claude', 'codex'] as const)(
  'a session of %s that may hold the whole vault ends when others read the chat',
  async (house) => {
    const { say, cli, continuation } = await openChat(house);
    const exits = exitsOf(continuation);
    // The text is the same in all three turns, so only the change of isShared can end a session:
    // the second turn opens a new one and the third goes on in it.
    for (const isShared of [false, true, true]) {
      await say('Sigue', { isShared });
      await Promise.all(exits);
    }
    const [alone, shared, next] = cli.runs('turn').map(({ session }) => session);
    expect([shared === alone, next === shared]).toEqual([false, true]);
  },
);

describe('Codex', () => {
  test('a thread gets the new message, what changed and the rules, and every tenth time every note', async () => {
    const { say, cli } = await openChat('codex');
    // Turn 2 sends only the new noteB, and its digest is saved. When turn 3 brings all three
    // changes, B2 is already known and just A2 and C2 go out. The language note goes with them
    // because it shares the digest of noteA.
    const changed = { noteA: '<A2>', noteB: '<B2>', noteC: '<C2>' };
    expect(await say('0')).toBe(FRESH);
    expect(await say('1')).toBe('User: 1<tailT>');
    expect(await say('2', {}, { noteB: '<B2>' })).toBe('User: 2<B2><tailT>');
    expect(await say('3', {}, changed)).toBe('User: 3<langNote><A2><C2><tailT>');
    // A turn with a language set gets the language note even though no digest changed.
    expect(await say('4', {}, { ...changed, lang: 'ENGLISH' })).toBe('User: 4<langNote><tailT>');
    // These five turns raise the saved count from 4 to 9. Turn 10 makes it 10, which is no longer
    // below ALL_NOTES_EVERY, so all notes go out and the count returns to 0; turn 11 is back to
    // the tail alone.
    for (const turn of '56789') expect(await say(turn, {}, changed)).toBe(`User: ${turn}<tailT>`);
    expect(await say('10', {}, changed)).toBe('User: 10<langNote><A2><B2><C2><tailT>');
    expect(await say('11', {}, changed)).toBe('User: 11<tailT>');
    expect(new Set(cli.runs('turn').map(({ session }) => session)).size).toBe(1);
  });

  test('hidden notes do not end a thread; an edit, another setting and a new sign-in do', async () => {
    const { say, messages, signIns, diagnosis, world } = await openChat('codex');
    await say('One');
    // The thread was saved with prevLen 1, so an ordinary next turn has 3 messages. The hidden one
    // makes it 4 and the strict length check fails, but the tolerant comparison still yields the
    // two unseen messages.
    messages.push({ role: 'user', content: 'Note', _hidden: true });
    expect(await say('Two')).toBe('User: Note\n\nUser: Two<tailT>');
    // After the second turn prevLen is 4 and the history has 6 messages, so length, roles and
    // reply all hold. Only the digest of the earlier history differs, and the diagnosis names just
    // that.
    messages[0] = { role: 'user', content: 'Edited' };
    expect(await say('Three')).toBe(FRESH);
    expect(diagnosis()).toMatchObject([
      { casa: 'codex', reanudaTolerante: 2 },
      { guardaNo: { huella: true, largo: true, cuenta: true, rol: true, respuesta: true, historia: false } },
    ]);

    // No account is leased here, so the sign-in count is part of what binds the thread.
    signIns.count++;
    expect(await say('Four')).toBe(FRESH);
    // Each step keeps the changes of the one before, so a single thing differs from the thread
    // just saved: first the model, then the folder, then the instructions.
    const model = { model: 'gpt-6' };
    expect(await say('Five', model)).toBe(FRESH);
    expect(await say('Six', model, { folder: world.home })).toBe(FRESH);
    expect(await say('Seven', model, { folder: world.home, instructions: '<new>' })).toBe(`<system><new>\n\n${WHOLE}`);
  });

  test('a thread that is gone is replaced by one fresh run, and the trace tells so', async () => {
    const { say, cli, world } = await openChat('codex');
    await say('One');
    // The saved entry stays and still matches, so the next turn does try to resume and learns only
    // from the CLI that the thread is gone.
    fs.rmSync(join(codexHome(world.profile), 'sessions'), { recursive: true });
    // Switched on after the first turn, so the trace holds the second turn alone and can be
    // compared in full.
    world.env.ZUV_DEBUG_RESUME = '1';
    expect(await say('Two')).toBe(FRESH);
    expect(linesOf(join(world.folder, 'tmp', 'zuv-resume-debug.log'))).toMatchObject([
      { ev: 'guard', convId: 'chat', hasEntry: true, replyMatches: true },
      { ev: 'hilo-muerto' },
      { ev: 'seed-arm', clean: true },
    ]);
    expect(await say('Three')).toBe('User: Three<tailT>');
    // The second turn accounts for two runs, the failed resume and the fresh one that replaced it.
    // The third resumes the thread of the replacement.
    expect(cli.runs('turn').map(({ args }) => args.includes('resume'))).toEqual([false, true, false, true]);
  });

  test('a resume that fails after a command is not repeated, and neither it nor an unclean run saves a thread', async () => {
    const { say, cli, continuation } = await openChat('codex');
    const timeout = { do: 'apiError', message: 'stream disconnected' } as const;
    // One scripted behaviour per run: a normal reply, a command followed by a broken stream, and a
    // run that ends without an answer.
    cli.script('reply', [{ do: 'run', command: 'npm publish' }, timeout], 'empty');
    await say('One');
    await expect(say('Two')).rejects.toMatchObject({ hadAction: true, safeToReplay: false, retryable: false });
    // Two runs for two turns show that the failed resume was not followed by a fresh one, which
    // could have repeated the command.
    expect(cli.runs('turn')).toHaveLength(2);
    expect(await say('Three')).toBe(FRESH);
    expect(continuation.codexThreads.get('chat')).toBeUndefined();
  });

  test('a leased thread outlives a restart and a sign-in, but not a change of account', async () => {
    const service = await startAccountsService({ accounts: [7, 8].map((id) => ({ id, provider: 'codex' })) });
    const before = await openChat('codex', createWorld(), service);
    await before.say('One', {}, {}, 7);
    // A second start on the same world: whatever it knows of the thread comes from disk. The
    // history has to be copied over, since each chat begins with an empty one.
    const { say, messages, signIns } = await openChat('codex', before.world, service);
    messages.push(...before.messages);
    signIns.count++;
    expect(await say('Two', {}, {}, 7)).toBe('User: Two<tailT>');
    expect(await say('Three', {}, {}, 8)).toBe(FRESH);
  });

  test('a turn that a restart cut goes on with the note alone, and the next one sends every note', async () => {
    const service = await startAccountsService();
    const before = await openChat('codex', createWorld(), service);
    before.cli.script([{ do: 'run', command: 'npm test' }, { do: 'hang' }]);
    // Not awaited, because the scripted CLI hangs until it is killed below.
    const cut = before.say('One', { reqId: 'cut' });
    const records = join(before.world.profile, 'sesiones-turno.json');
    // Both conditions are needed before the kill: the CLI has run its command and is hanging, and
    // the record that the next start looks up has been written.
    await expect.poll(() => before.lastRun()?.waitingAt && fs.existsSync(records)).toBe(true);
    killRegisteredRuns();
    await cut;

    const { answer, say, messages, lastRun, cli, diagnosis } = await openChat('codex', before.world, service);
    messages.push({ role: 'user', content: 'One' });
    // The request id must be that of the cut turn, since the record is found by it; the mark in
    // ctxTail tells that a restart came between.
    const outcome = await answer({ reqId: 'cut', ctxTail: MARCA_REINICIO });
    expect(outcome).toMatchObject({ text: 'Done.', actions: [], hadAction: true, safeToReplay: false });
    expect(lastRun()).toMatchObject({ stdin: NOTA_REINICIO, session: cli.runs('turn')[0]?.session });
    messages.push({ role: 'assistant', content: outcome.text });
    // The mark is still there, but this request id has no record, so the ordinary saved thread is
    // used. The restart note carried no other notes, so all of them go out now.
    expect(await say('Two', { ctxTail: MARCA_REINICIO })).toBe(`User: Two${ALL_NOTES}`);
    expect(diagnosis()).toMatchObject([{ reanudaReinicio: true }, { reinicioSinReanudar: 'sin-registro' }]);
  });
});

describe('Claude', () => {
  /** A session serves only once its CLI has exited, which a busy machine can put after the answer. */
  async function openClaudeChat() {
    const chat = await openChat('claude');
    const exits: unknown[] = [];
    const { apuntaCruce } = chat.continuation;
    chat.continuation.apuntaCruce = (convId, run, ...rest) => {
      apuntaCruce(convId, run, ...rest);
      exits.push(run.cerrado);
    };
    // The list is read at each call, so a turn waits for the exits of all turns before it. Only
    // say is wrapped; answer does not wait.
    const say: typeof chat.say = (...given) => Promise.all(exits).then(() => chat.say(...given));
    return { ...chat, say };
  }

  const continued = (content: string) => `User: ${content}${NOTA_CRUCE}<directive>`;

  test('the second turn sends only what is new; an edit or other instructions, everything', async () => {
    const { say, cli, messages, diagnosis } = await openClaudeChat();
    expect(await say('One')).toBe(WHOLE);
    expect(await say('Two')).toBe(continued('Two'));
    const [first, second] = cli.runs('turn');
    // What was left out of the input is in the session that these last two arguments name.
    expect(second?.args.slice(-2)).toEqual(['--resume', first?.session]);
    expect(diagnosis()).toMatchObject([{ casa: 'claude', cruce: 1 }]);

    messages[0] = { role: 'user', content: 'Edited' };
    expect(await say('Three')).toBe(WHOLE);
    // The history still fits the session of the third turn; the instructions alone end it.
    expect(await say('Four', {}, { instructions: '<new>' })).toBe(WHOLE);
  });

  test('a continuation that crashes is followed by the whole prompt, one that is killed is not', async () => {
    const { say, cli, diagnosis } = await openClaudeChat();
    // The second turn uses up two entries, the crash of the continuation and the reply to the
    // whole prompt, so the kill falls to the third turn.
    cli.script('reply', 'crash', 'reply', [{ do: 'kill', signal: 'SIGKILL' }]);
    await say('One');
    expect(await say('Two')).toBe(WHOLE);
    expect(diagnosis().at(-1)).toMatchObject({ casa: 'claude', cruceACompleto: true });
    await expect(say('Three')).rejects.toMatchObject({ externalKill: true, safeToReplay: false });
    // The first three runs belong to the first two turns. A single one remains, so the killed
    // continuation was not repeated with the whole prompt.
    expect(cli.runs('turn').slice(3)).toMatchObject([{ stdin: continued('Three') }]);
  });

  test('an attempt after a rotation goes on in its own session, which the next turn continues', async () => {
    const { say, answer, cli, messages, continuation, lastRun } = await openClaudeChat();
    cli.script('reply', [{ do: 'run', command: 'codex exec review' }, { do: 'lostSession' }]);
    await say('One');
    // The rejection is kept as a value, since the failure itself carries the session, the actions
    // and the review mark that the next attempt needs.
    const cut = await say('Two', { reqId: 'rotated' }).catch((failure) => failure);
    continuation.setResumeEntry('rotated', {
      sid: cut.claudeSesion,
      acciones: cut.actions,
      skills: [],
      codexRan: cut.claudeCodexRan,
    });

    // The history still ends with the unanswered question, so answer is called without adding a
    // message. The actions and gptRan that come back are those of the cut attempt, whose review
    // command thus still counts.
    const outcome = await answer({ reqId: 'rotated' }, { mandatesCross: true });
    expect(outcome).toMatchObject({ text: 'Done.', actions: cut.actions, gptRan: true });
    expect(lastRun()?.stdin).toBe(NOTA_REANUDA);
    messages.push({ role: 'assistant', content: outcome.text });
    expect(await say('Three')).toBe(continued('Three'));
  });
});
