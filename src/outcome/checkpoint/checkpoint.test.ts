/*
 * Plays turns through a test runner and checks that a reply's directives are noted on disk before
 * they run and that their outcomes are written into the same note afterwards. A test opens a chat,
 * writes as the user, answers the recorded request in `asked`, then compares what ran (`kept`)
 * with what was stored and shown. Restarts are played by opening a second chat on the first one's
 * stored messages. The order matters throughout: write first, then answer, because a request
 * exists in `asked` only once a turn has begun.
 */
import { expect, test } from 'vitest';
import { openRunner } from '../../../test/runner.ts';
import { unjudged } from '../../../test/unjudged.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { checkpointKey } from '../../conversations/record/sent.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { RanTurn } from '../../turns/records.ts';
import type { RunnerPorts } from '../../turns/runner/ports.ts';
import type { ReplyOutcome } from '../reply-outcome.ts';

const written = (name: string, payload: object) => `@@ZUV:${name}:${btoa(JSON.stringify(payload))}@@`;
/**
 * The hashes expected below are taken over the name, a bar and this JSON, so changing the payload
 * here means changing those strings as well.
 */
const KEEP = written('vault_set', { name: 'api', value: 's3cret' });
/**
 * Two directives with different fates: the handler below carries out `vault_set`, while
 * `kanban_add` is expected to come back as a failure.
 */
const REPLY = `Guardada.\n${KEEP}\n${written('kanban_add', { title: 'Pinta' })}`;
/**
 * Matches the words that both stop messages begin with, whether nothing ran or everything did.
 */
const NOT_STORED = expect.stringContaining('No se pudo guardar el registro de ejecución');

/**
 * Any runner port can be given as well; it is spread last into `openRunner` and so replaces the
 * default of the same name.
 */
interface Setting extends Partial<RunnerPorts> {
  history?: ChatMessage[];
  /** Looks on while a credential is kept. */
  keeps?: () => void;
  /** What comes of it. */
  done?: string;
}

/** A chat whose replies may order a credential to be kept. */
function openChat({ history, keeps = () => {}, done = 'Guardó «api»', ...ports }: Setting = {}) {
  // Decoded payloads in the order they ran, repeats included, so its length tells how often the
  // credential was kept.
  const kept: string[] = [];
  const evidence: (readonly string[])[] = [];
  const directive = {
    names: ['vault_set'],
    // Cuts its directives out of the text and reports through `actions`, which is where the
    // settled note gets its outcomes from.
    run(text: string, { actions }: { actions: string[] }) {
      const rest = text.replace(/@@ZUV:vault_set:([^@]*)@@/g, (_written, payload) => {
        kept.push(atob(payload));
        actions.push(done);
        return '';
      });
      // Called after the payload is kept but before the handler returns, hence between the storing
      // of the intent and the storing of the outcomes.
      if (rest !== text) keeps();
      return rest;
    },
  };
  const outcome: ReplyOutcome = {
    ...unjudged,
    // Accepts any reply, and records the actions it was given as evidence so that a test can see
    // what a claim would be judged against.
    verifyTurn(_text, { appActions }) {
      evidence.push(appActions);
      return { ok: true, issues: [], styleOnly: false };
    },
  };
  const opened = openRunner({ outcome, directives: [directive], ...ports });
  const chat = opened.chat(history);
  // Read anew at each call, so it shows the disk as it is at that moment.
  const stored = () => chat.disk.chats.get('c1')?.messages ?? [];
  const shown = () => chat.seen.flatMap(([call, what]) => (call === 'draw' ? [(what as ChatMessage).content] : []));
  return { ...opened, ...chat, chat, kept, evidence, stored, shown };
}

test('names and hashes are on disk before anything runs, then the outcomes, and never a secret', async () => {
  let before: ChatMessage | undefined;
  // The clone is needed because settling later rewrites the note object in place, which could
  // otherwise change this picture too.
  const opened = openChat({ keeps: () => (before = structuredClone(opened.stored().at(-1))) });
  const { asked, chat, write, stored, panel } = opened;
  await write(chat, 'Guarda la clave');
  await asked[0]?.answer(REPLY, { actions: ['Leyó a.ts'] });

  const names = ['vault_set', 'kanban_add'];
  // The agent's own action comes first in `toolActions`, followed by one pending line for each
  // directive name.
  expect(before).toMatchObject({
    role: 'assistant',
    _hidden: true,
    content: expect.stringContaining('may launch these app directives: vault_set, kanban_add.'),
    toolActions: ['Leyó a.ts', ...names.map((name) => expect.stringContaining(`${name}: outcome requires`))],
    _directiveIntent: {
      requestId: panel.reqId,
      scopes: [{ owner: panel.history[0]?._taskExecution, cardId: null, executionId: null }],
      names,
      signatures: [
        { kind: 'vault_set', hash: sha256Hex('vault_set|{"name":"api","value":"s3cret"}') },
        { kind: 'kanban_add' },
      ],
    },
  });

  await write(chat, 'Gracias');
  await asked[1]?.answer('De nada');
  // The note stands before the reply, since it joined the history before anything ran. The failure
  // is told apart by its leading warning sign.
  expect(stored().map(({ content }) => content)).toEqual([
    'Guarda la clave',
    expect.stringMatching(/confirmed changes: Guardó «api»\. Attempted but failed: ⚠ kanban_add.*unconfirmed: none/),
    ...['Guardada.', 'Gracias', 'De nada'],
  ]);
  // The directive's prefix takes 16 characters, so the slice from 20 to 40 lies inside the encoded
  // payload: neither the plain nor the encoded credential may appear.
  expect(JSON.stringify([before, stored()])).not.toMatch(new RegExp(`s3cret|${KEEP.slice(20, 40)}`));
});

test('when the store refuses, nothing runs, and the user can have it done later', async () => {
  const { runner, asked, chat, write, kept, disk, panel, storage, shown, clock } = openChat();
  runner.watches.start();
  await write(chat, 'Guarda la clave');
  // Storing is tried twice, so the refusal has to last through both attempts.
  disk.refuses = true;
  await asked[0]?.answer(REPLY, { actions: ['Leyó a.ts'] });
  expect([kept, panel._userStopped, panel.busy]).toEqual([[], 1, false]);
  expect(shown().at(-1)).toMatch(/^Guardada\.\n\nNo se pudo guardar/);
  // With the disk refusing, the closing message is kept in the key-value storage instead.
  expect(storage.getItem(checkpointKey('c1'))).toBe(JSON.stringify(panel.history.at(-1)));
  // An hour with the watches running must not start the stopped turn again by itself.
  await clock.advance(3_600_000);
  expect(asked).toHaveLength(1);

  disk.refuses = false;
  await write(chat, 'sigue');
  expect(asked[1]?.request.messages?.map(({ content }) => content)).toContainEqual(
    expect.stringContaining('Leyó a.ts'),
  );
  // The unstored note was taken out of the history again, so the same directive counts as new and
  // runs now. The spare copy is gone once the disk accepts writes.
  await asked[1]?.answer(REPLY);
  expect([kept.length, shown().at(-1), storage.getItem(checkpointKey('c1'))]).toEqual([1, 'Guardada.', null]);
});

test('when the outcomes cannot be stored, the reply is still there after a restart, and what was done is not repeated', async () => {
  // The disk starts refusing while the directive runs: the intent is already stored, the outcome
  // cannot be.
  const opened = openChat({ keeps: () => (opened.disk.refuses = true) });
  const { asked, chat, write, kept, stored, storage, shown } = opened;
  await write(chat, 'Guarda la clave');
  await asked[0]?.answer(REPLY);
  expect([kept.length, shown().at(-1)]).toEqual([1, expect.stringMatching(/^Guardada\.\n\nNo se pudo guardar/)]);

  // Sharing `storage` matters, because the record of what was done got no further than there.
  const next = openChat({ history: stored(), storage });
  await next.write(next.chat, 'sigue');
  expect(next.stored()).toContainEqual(
    expect.objectContaining({ content: NOT_STORED, appActions: expect.arrayContaining(['Guardó «api»']) }),
  );
  // The signature in the stored intent note is enough to hold the repeated directive back.
  await next.asked[0]?.answer(REPLY);
  expect(next.kept).toEqual([]);
});

test('a continuation that repeats a directive, its keys in another order, does not run it again', async () => {
  const { asked, chat, write, kept } = openChat();
  await write(chat, 'Guarda la clave');
  await asked[0]?.answer(`${REPLY}\nConnection closed mid-response`);
  // The same payload with `value` before `name`. Both kept payloads below have `name` first, so
  // this one did not run; the second comes from the user's new request.
  await asked[1]?.answer(`Sigo.\n${written('vault_set', { value: 's3cret', name: 'api' })}`);
  await write(chat, 'Guárdala otra vez');
  await asked[2]?.answer(REPLY);
  expect(kept).toEqual(['{"name":"api","value":"s3cret"}', '{"name":"api","value":"s3cret"}']);
});

test('what the chain ran before a restart is not run again, unless for other work', async () => {
  const { runner, clock, asked, kept, host, panel } = openChat({
    history: [{ role: 'user', content: 'Guarda la clave' }],
  });
  const ran = [sha256Hex('vault_set|{"name":"api","value":"s3cret"}')];
  for (const runs of [0, 1]) {
    // A 64-digit hash passes through `chainKey` unchanged. In the first pass the chain still
    // counts and nothing is kept; the message pushed at the end makes it other work, so the second
    // pass drops the chain and keeps one.
    panel._contDirs = ran;
    runner.runs.start(host, { automatic: true });
    await clock.advance(0);
    await asked.at(-1)?.answer(`Hecho.\n${KEEP}`);
    expect(kept).toHaveLength(runs);
    host.history().push({ role: 'user', content: 'Guárdala en el otro sitio' });
  }
});

test('a task whose delivery nobody confirmed is not complete', async () => {
  const done = '⚠ ZUV delivery unconfirmed: «Pinta»';
  const { asked, chat, write, stored } = openChat({ done });
  await write(chat, 'Guarda la clave');
  await asked[0]?.answer(`Enviado.\n${KEEP}`);
  const note = stored().find(({ _directiveIntent }) => _directiveIntent);
  expect(note?._directiveIntent).toMatchObject({ settled: true, deliveryUnconfirmed: true });
  expect(note?.content).toContain(`changes: none. Attempted but failed: none. Delivery outcome unconfirmed: ${done}.`);
  // The second request shows that the turn was not accepted as finished after the first reply.
  expect(asked).toHaveLength(2);
});

test.each([
  ['while its directives ran', 'directive', 1],
  ['once their outcomes were stored', 'reply', 0],
])('a reply whose page ended %s is applied again, and does nothing twice', async (_name, wait, repairs) => {
  let left: ChatMessage[] = [];
  const first = openChat({ keeps: () => (left = structuredClone(first.stored())) });
  await first.write(first.chat, 'Guarda la clave');
  await first.asked[0]?.answer(REPLY);
  // Leaves the user's message and the settled note, but drops the reply itself, as if the page had
  // ended just before storing it.
  if (wait === 'reply') left = first.stored().slice(0, 2);

  const answer: RanTurn = { ok: true, text: REPLY, tokens: 0, trabajadoMs: 0, actions: [], abortReason: null };
  const next = openChat({ history: left, api: { turnAnswer: async () => answer } as unknown as RunnerPorts['api'] });
  // Taking up the same request id is what lets the note be recognised as belonging to this very
  // reply.
  const reqId = first.panel.reqId ?? '';
  next.runner.runs.takeUp(next.host, { reqId, convId: 'c1', state: 'ended', startedAt: 1, actions: [] });
  await next.clock.advance(0);
  // Unknown outcomes cost one more request; settled ones need none. Neither case runs a directive
  // again.
  expect([next.kept, next.asked.length]).toEqual([[], repairs]);
  // Without this the reply would claim what the turn never did.
  if (wait === 'reply') expect(next.evidence).toEqual([['Guardó «api»', expect.stringContaining('kanban_add')]]);
});

/**
 * Three ways in which a running turn loses its hold on the panel.
 */
const CHANGES: Record<string, (opened: ReturnType<typeof openChat>) => void> = {
  'was closed': ({ panel }) => void Object.assign(panel, { _disposed: true }),
  'was stopped by the user': ({ runner, host }) => runner.stops.markUserStopped(host),
  'has another chat': ({ panel }) => void Object.assign(panel, { convId: 'c2', history: [] }),
};

test.each(Object.keys(CHANGES).flatMap((change) => ['before', 'after'].map((when) => [change, when] as const)))(
  'a turn whose panel %s %s its directives ran writes nothing more',
  async (change, when) => {
    const opened = openChat();
    const { asked, chat, clock, write, kept, host, shown } = opened;
    await write(chat, 'Guarda la clave');
    const { saveProven } = host;
    // Counts down the saves that carry messages: the first stores the intent, the second the
    // outcomes.
    let notes = when === 'before' ? 1 : 2;
    let goOn = () => {};
    // Holds the chosen save open until `goOn` is called and then reports a refusal; other saves go
    // through to the real function.
    host.saveProven = async (proof) => {
      if (!proof.messages || --notes !== 0) return saveProven(proof);
      await new Promise<void>((go) => (goOn = go));
      return false;
    };
    await asked[0]?.answer(REPLY);
    // Taken before the change, because one of the changes gives the panel a new history array.
    const history = host.history();
    CHANGES[change]?.(opened);
    const before = structuredClone(history);
    goOn();
    await clock.advance(0);
    // A turn without its panel neither tries the save again nor adds a stop message, even though
    // the save was refused.
    expect([kept.length, history, shown()]).toEqual([when === 'before' ? 0 : 1, before, ['Guarda la clave']]);
  },
);
