/*
 * Plays single passes of a loop, from the gate to the stored result, with agent requests held open
 * until the test answers them. `begin` opens a page with one stored loop, starts its pass and
 * hands back the means to answer. Requests come in a fixed order: the choice of a team if none is
 * stored, the work, its reviewers, and a fix if they reject it. The tests read the outcome from
 * the live loop object, which the pass changes in place. `passing` settles only when the pass has
 * ended, so a test must answer what is open before it awaits it.
 */
import { expect, test } from 'vitest';
import { type LoopScene, openLoops, storedLoop } from '../../../test/loops.ts';
import { MINUTE } from '../../base/durations.ts';
import { FOLDER_GONE } from '../../turns/folder-gone.ts';
import { REVIEW_SENTINEL } from '../../turns/language.ts';
import { AGENTS_PAUSED } from '../../turns/paused.ts';
import { hasFailed, resultOf } from '../page/view/facts.ts';
import type { Loop, LoopRun } from '../records.ts';

/**
 * With a stored team nobody is asked to choose one, so request 0 is the work, 1 its only reviewer
 * and 2 the fix, if there is one.
 */
const TEAM = { workers: 1, reviewers: 1, why: '' };

/** A manual pass of one loop, planned unless said otherwise, that waits for its first agent. */
async function begin(more: Partial<Loop> = {}, scene: LoopScene = {}, manual = true) {
  // `more` comes last, so a test can pass `agentPlan: null` to bring the choice of a team back.
  const stored = [storedLoop({ agentPlan: TEAM, ...more })];
  const world = await openLoops({ ...scene, stored });
  const [loop] = world.LOOPS;
  if (!loop) throw new Error('No loop');
  // Not awaited, since the pass waits in turn for answers that the test has yet to give. Advancing
  // by zero lets it get as far as its first request.
  const passing = world.passes.runLoop(loop, manual);
  await world.clock.advance(0);
  /** The request at this place, counted from the end when negative. */
  function at(index: number) {
    const asked = world.asked.at(index);
    if (!asked) throw new Error(`No request ${index}`);
    return asked;
  }
  // The work has no tag of its own and shows as an empty string, beside `_plan`, `_rev0` and the
  // like.
  const tags = () => world.asked.map(({ request }) => request.convId?.replace('loop:lp1', ''));
  const outcome = () => [loop.runs?.[0]?.state, loop.lastResult, loop.lastError, loop._fails];
  return { ...world, loop, passing, at, tags, outcome };
}

type Begun = Awaited<ReturnType<typeof begin>>;

/**
 * Traces of earlier passes, which tell what was kept from what was cleared. From 2, `_fails` goes
 * to 3 on a failure and to 0 on a success, and stays at 2 when a gate does not fire.
 */
const BEFORE = { lastResult: 'antes', lastError: 'viejo', _fails: 2 };

test('a pass sends its phases, each with its own ids, and keeps what the review says', async () => {
  // Shaped for the limits of the quoted chat: of 1300 characters 1200 are passed on, and the
  // `_system` message is left out.
  const messages = [
    { role: 'user', content: 'x'.repeat(1300) },
    { role: 'assistant', content: 'Hecho' },
    { role: 'user', content: 'nota', _system: true },
  ] as const;
  const chats = { titleOf: () => 'Tienda', messages: async () => messages, isAgentWorking: () => false };
  // The loop has a gate, but a pass started by hand does not ask it, so the first request is the
  // choice of the team.
  const { at, asked, tags, loop, saves, reports, clock, passing } = await begin(
    { agentPlan: null, ctxConv: 'c', skills: ['seo'], folder: '/data/uno', stopWhen: 'Todo listo', gate: 'true' },
    { ports: { chats, context: async () => '[ZUV]', rulesTail: () => `[RULES]\n${REVIEW_SENTINEL}` } },
  );
  await at(0).answer('{"workers":2,"reviewers":2,"why":"web"}');
  // The chosen team is saved at once, before any work is done.
  expect(saves.at(-1)?.loops[0]?.agentPlan).toEqual({ workers: 2, reviewers: 2, why: 'web' });
  // The only time that passes while the work is open; it comes back as `ms: 1000` in the run.
  await clock.advance(1000);
  // Taking out the directive leaves two spaces in `lastResult`; the note of the run closes them up
  // to one.
  await at(1).answer('Revisado @@ZUV:notify:eA==@@ todo');
  await at(2).answer('VEREDICTO: BIEN');
  await at(3).answer('VEREDICTO: BIEN');
  await passing;

  expect(tags()).toEqual(['_plan', '', '_rev0', '_rev1']);
  const [work, review] = [at(1).request, at(2).request];
  // The id of the work is the stem, and the other phases add their tag to it. Stopping a loop
  // relies on this to reach all its agents.
  expect(asked.map(({ request }) => request.reqId)).toEqual(
    ['_plan', '', '_rev0', '_rev1'].map((tag) => expect.stringMatching(new RegExp(`^${work.reqId}${tag}$`))),
  );
  // Whoever only answers a question about the work is not made to have that answer reviewed.
  expect(asked.map(({ request }) => request.ctxTail?.includes(REVIEW_SENTINEL))).toEqual([false, true, false, false]);
  expect(work).toMatchObject({
    ...{ cwd: '/data/uno', model: 'claude-opus-5', modelPinned: false, readOnly: false },
    messages: [{ role: 'user', content: expect.stringMatching(/^Revisa los documentos\n\n\[EQUIPO .*: 2 agente/) }],
  });
  expect(work.ctx).toMatch(
    /^\[Telvano\]\n\n\[BUCLE "Docs" · tipo: Sin estado[\s\S]*seo\.\nCRITERIO [\s\S]*\.\]\n\n\[CONTEXTO del/,
  );
  expect(work.ctx).toMatch(/agente "Tienda" — .*:\nUSUARIO: x{1200}\nAGENTE: Hecho\n\]$/);
  // Reviewers get the same context as the work but may only read.
  expect(review).toMatchObject({ readOnly: true, ctx: work.ctx });
  expect(loop).toMatchObject({
    lastReview: 'BIEN (2/2)',
    lastResult: 'Revisado  todo\n\n(revisión: BIEN (2/2))',
    runs: [{ at: clock.now(), ms: 1000, state: 'ok', note: 'Revisado todo (revisión: BIEN (2/2))' }],
    reqId: null,
    _running: false,
  });
  expect([saves.at(-1)?.loops[0]?.runs?.length, reports.length]).toEqual([1, 1]);
});

test.each<[string, string, string, Partial<Loop>]>([
  ['MAL', 'Corregido', '(revisión: MAL (1/1) — corregido)\n\nCorregido', { enabled: true }],
  ['MAL', 'Objetivo cumplido', '(revisión: MAL (1/1) — corregido)\n\nObjetivo cumplido', { enabled: false }],
  ['BIEN', '', 'objetivo cumplido\n\n(revisión: BIEN (1/1))', { enabled: false }],
])('the review says %s, the fix %j', async (verdict, fix, lastResult, kept) => {
  const { at, loop, asked, toasts } = await begin({ stopWhen: 'Todo listo' });
  // The work claims the goal in all three rows, yet the first loop stays on. After a rejection
  // only the words of the fix can end it; after an approval those of the work do.
  await at(0).answer('objetivo cumplido');
  await at(1).answer(`VEREDICTO: ${verdict} — falta el pie`);
  if (verdict === 'MAL') {
    expect(at(2).request.messages?.[0]?.content).toContain('"""VEREDICTO: MAL — falta el pie"""\nOBJETIVO:');
    await at(2).answer(fix);
  }
  expect(loop).toMatchObject({ lastResult, lastError: '', _fails: 0, ...kept });
  expect(toasts).toEqual(kept.enabled ? [] : ['Bucle "Docs": objetivo cumplido, se ha detenido.']);
  // A fix is not reviewed again: work, review and fix make three requests.
  expect(asked).toHaveLength(verdict === 'MAL' ? 3 : 2);
});

test.each<[string, (pass: Begun) => unknown, string, LoopRun['state'], number]>([
  ['fails', ({ at }) => at(2).fail('sin cuota'), 'El arreglo no salió: sin cuota', 'error', 3],
  ['breaks off', ({ at }) => at(2).break('caído'), 'El arreglo no salió: sin respuesta', 'error', 3],
  ['says nothing', ({ at }) => at(2).answer(''), 'El arreglo no salió: sin respuesta', 'error', 3],
  [
    'was allowed nothing',
    ({ at }) => at(2).answer('Corregido', { notDone: ['editar pie.html'] }),
    'El arreglo no salió: quedó sin hacer editar pie.html',
    'error',
    3,
  ],
  ['is cut', ({ at }) => at(2).answer('', { aborted: true }), 'El arreglo se cortó', 'interrumpida', 0],
])(
  'what the reviewers reject is no success and ends no loop when its fix %s, and the reason comes first',
  async (_, play, unmended, state, fails) => {
    const pass = await begin({ ...BEFORE, stopWhen: 'Todo listo' });
    const { at, loop, reports, toasts } = pass;
    // The claim would end the loop if it were approved, and the long text would hide a reason that
    // was put behind it.
    await at(0).answer(`Objetivo cumplido. ${'x'.repeat(1000)}`);
    await at(1).answer('VEREDICTO: MAL — falta el pie @@ZUV:x:eA==@@');
    await play(pass);
    await pass.passing;
    // First what the reviewer missed, without the verdict word and the directive, then why the fix
    // did not mend it.
    const reason = `Rechazado en la revisión: falta el pie. ${unmended}`;
    // A failed fix raises the count from 2 to 3. A cut one sets it to 0, although the run is
    // marked `interrumpida`.
    expect(loop).toMatchObject({ enabled: true, lastError: reason, lastReview: 'MAL (1/1)', _fails: fails });
    expect(loop.runs?.[0]).toMatchObject({ state, note: reason });
    expect([reports, toasts]).toEqual([[`**Docs** — ⚠ ${reason}`], []]);
    expect([resultOf(loop).startsWith(`⚠ ${reason}`), hasFailed(loop), loop._lastFind]).toEqual([
      true,
      true,
      undefined,
    ]);
  },
);

const REACHED = 'OBJETIVO CUMPLIDO: nada que hacer';

test.each<[string, Partial<Loop>]>([
  ['no criterion', {}],
  ['an edit that waits', { stopWhen: 'Otro', _pendingEdit: { _prevType: 'stateless', stopWhen: 'Nuevo' } }],
])('a loop with %s goes on when its agent says that the goal is reached', async (_, more) => {
  const { at, loop } = await begin(more);
  await at(0).answer(REACHED);
  await at(1).answer('VEREDICTO: BIEN');
  // The claim is ignored without a criterion, and also when a new one waits: the agent spoke of
  // the old goal. The waiting edit is taken over when the pass ends, hence `Nuevo`.
  expect(loop).toMatchObject({ enabled: true, runs: [{ state: 'ok' }], stopWhen: more.stopWhen ? 'Nuevo' : '' });
});

test.each<[string, (pass: Begun) => unknown, unknown[]]>([
  ['fails', ({ at }) => at(0).fail('sin sesión'), ['error', 'antes', 'sin sesión', 3]],
  ['breaks off', ({ at }) => at(0).break('sin puente'), ['error', 'antes', 'sin puente', 3]],
  ['only directives', ({ at }) => at(0).answer('@@ZUV:x:eA==@@'), ['vacía', '', 'El modelo no devolvió respuesta', 3]],
  ['no words', ({ at }) => at(0).answer('(no response)'), ['vacía', '', 'El modelo no devolvió respuesta', 3]],
  [
    'only a summary',
    async ({ at }) => {
      // A summary, or a question to the user, is readable text and becomes the result. Other
      // directives alone leave nothing, and the pass counts as `vacía`, which also clears the old
      // result.
      await at(0).answer('@@ZUV:summary:Correo enviado a Marta@@');
      await at(1).answer('VEREDICTO: BIEN');
    },
    ['ok', 'Correo enviado a Marta\n\n(revisión: BIEN (1/1))', '', 0],
  ],
  [
    'only a question',
    async ({ at }) => {
      await at(0).answer('@@ZUV:await_user:¿Mando también el de Luis?@@');
      await at(1).answer('VEREDICTO: BIEN');
    },
    ['ok', '¿Mando también el de Luis?\n\n(revisión: BIEN (1/1))', '', 0],
  ],
  ['is cut', ({ at }) => at(0).answer('', { aborted: true }), ['interrumpida', 'antes', 'viejo', 3]],
  [
    'is judged by nobody',
    async ({ at }) => {
      await at(0).answer('Hecho');
      // The only reviewer is lost, so there is no verdict. The work is then not taken as done, and
      // the earlier result stays.
      await at(1).break('caído');
    },
    ['error', 'antes', 'la revisión no devolvió veredicto', 3],
  ],
  [
    'is cut in its review',
    async ({ at }) => {
      await at(0).answer('Hecho');
      // The work had already answered, so the old error is cleared and the count goes to 0. When
      // the work itself is cut, the old error stays and the count rises to 3.
      await at(1).answer('', { aborted: true });
    },
    ['interrumpida', 'antes', '', 0],
  ],
])('a pass whose work %s', async (_, play, expected) => {
  const pass = await begin(BEFORE);
  await play(pass);
  await pass.passing;
  expect(pass.outcome()).toEqual(expected);
  // The time of the last run moves on even when the pass failed or was cut.
  expect(pass.loop).toMatchObject({ lastRunAt: pass.clock.now(), _running: false });
});

test('a pass follows its folder to the name that it was given outside the application', async () => {
  // The page is given this same array, so the change made in `checkFolder` below reaches it.
  const folders = ['/data/uno'];
  const told: string[] = [];
  async function checkFolder(folder: string) {
    told.push(folder);
    // Another loop has asked first, and a rename is told only once.
    if (folder === '/data/uno') return void folders.splice(0, 1, '/data/tienda');
    return folder;
  }
  const { at, loop } = await begin({ folder: '/data/uno' }, { folders, ports: { checkFolder } });
  // The old name gets no answer, so the pass must look at the list again and check the new name
  // before it sends anything. The loop keeps the new name too.
  expect([at(0).request.cwd, loop.folder, told]).toEqual([
    '/data/tienda',
    '/data/tienda',
    ['/data/uno', '/data/tienda'],
  ]);
});

test.each<[string, Partial<Loop>]>([
  ['a gate', { gate: 'x' }],
  ['no gate', {}],
])('with %s, a pass whose folder is gone fails and asks nobody, and one begins once it is back', async (_, more) => {
  let place: string | undefined;
  const folder = '/data/uno';
  // Started as the clock would do it, because a start by hand would pass over the gate in the
  // first row.
  const { gates, asked, outcome, clock, loopTick } = await begin(
    { ...BEFORE, ...more, folder, mode: 'inf' },
    { ports: { checkFolder: async () => place } },
    false,
  );
  // The folder is checked before the gate, so neither gate nor agent is asked, and the failure
  // counts: 2 becomes 3.
  expect([gates, asked, outcome()]).toEqual([[], [], ['error', 'antes', FOLDER_GONE, 3]]);
  place = folder;
  await clock.advance(4 * MINUTE);
  loopTick();
  await clock.advance(0);
  // One question in either row: to the gate if there is one, otherwise to the agent.
  expect([...gates, ...asked]).toHaveLength(1);
});

test('what a directive carries is kept nowhere, not even behind a fence that never closes', async () => {
  const { at, loop, reports, passing } = await begin();
  // The fence opens and does not close, so whatever spares code blocks must not spare this
  // directive.
  await at(0).answer('Guardada\n```\n@@ZUV:vault_set:eyJuYW1lIjoiYSJ9@@');
  await at(1).answer('VEREDICTO: BIEN');
  await passing;
  expect(loop.lastResult).toMatch(/^Guardada[^@]*BIEN \(1\/1\)\)$/);
  // Searches the whole loop with its runs, and the reports, so a copy in any field would show.
  expect(JSON.stringify([loop, reports])).not.toContain('eyJ');
});

test('a team that was cut while it was chosen is chosen anew, one that cannot be read is kept', async () => {
  const { at, loop, passes, clock, passing, outcome } = await begin({ agentPlan: null });
  await at(0).answer('', { aborted: true });
  await passing;
  // A cut says nothing about the team, so none is stored and the next pass asks again.
  expect([loop.agentPlan, ...outcome()]).toEqual([null, 'interrumpida', '', '', 0]);
  void passes.runLoop(loop, true);
  await clock.advance(0);
  await at(1).break('caído');
  // An answer that breaks off falls back to one worker and one reviewer, and the untagged id shows
  // that the work follows directly.
  expect([loop.agentPlan, at(2).request.convId]).toEqual([TEAM, 'loop:lp1']);
});

test('the gate decides before any agent is asked, and its output goes along', async () => {
  const { gates, asked, loop, passes, clock, at, outcome } = await begin(
    { gate: 'test -f flag', _fails: 2 },
    {},
    false,
  );
  await clock.advance(10);
  await gates[0]?.answer({ error: 'exit 1' });
  // A gate that does not fire is no failure, even with an exit code: the error stays empty and the
  // count remains 2.
  expect(outcome()).toEqual(['vigilando', 'vigilando (sin disparo — 0 tokens)', '', 2]);
  expect([asked.length, loop.lastRunAt]).toEqual([0, clock.now()]);
  void passes.runLoop(loop);
  await gates[1]?.answer({ fired: true, output: '3 pedidos' });
  // The output stands between the task and the note about the team.
  expect(at(0).request.messages?.[0]?.content).toMatch(
    /^Revisa los documentos\n\n\[Trigger output\]\n3 pedidos\n\n\[EQ/,
  );
});

const stops: [string, (pass: Begun) => void][] = [
  ['deleted', ({ list, loop }) => void list.deleteLoops([loop])],
  ['switched off', ({ list, loop }) => list.switchLoop(loop, false)],
  [
    'switched off and on again',
    ({ list, loop }) => {
      // The loop ends up enabled, so a pass that only looked at `enabled` would carry on. It has
      // to notice the stop itself.
      list.switchLoop(loop, false);
      list.switchLoop(loop, true);
    },
  ],
];

/** How far the pass is when its loop is stopped. */
const moments: [string, Partial<Loop>, (pass: Begun) => unknown][] = [
  ['its gate runs', { gate: 'true' }, () => {}],
  ['its team is chosen', { agentPlan: null }, () => {}],
  ['its agent works', {}, () => {}],
  ['its reviewers read', {}, ({ at }) => at(0).answer('Hecho')],
  [
    'it is put right',
    {},
    async ({ at }) => {
      await at(0).answer('Hecho');
      await at(1).answer('VEREDICTO: MAL');
    },
  ],
];

// Five moments times three stops, fifteen cases.
test.each(moments.flatMap(([moment, more, play]) => stops.map(([stop, end]) => ({ moment, more, play, stop, end }))))(
  'a loop that is $stop while $moment ends all agents, asks no more and keeps nothing',
  async ({ more, play, end }) => {
    // Only a pass that was not started by hand asks its gate, so the row with a gate starts the
    // other way.
    const pass = await begin({ ...BEFORE, ...more }, {}, !more.gate);
    await play(pass);
    const { loop, asked, gates, aborted, clock, passing, reports } = pass;
    // Read before the stop, because the ids to abort are built on it and an ended pass leaves it
    // null.
    const { reqId } = loop;
    end(pass);
    // Taken right after the stop. Whatever is answered later may change nothing, except that
    // `_running` must end as false.
    const kept = structuredClone({ ...loop, _running: false });
    const sent = asked.length;
    // The same seven ids at any moment, whether or not such a phase is under way, so the stop need
    // not know how far the pass has come.
    expect(aborted).toEqual(['', '_plan', '_fix', '_rev0', '_rev1', '_rev2', '_rev3'].map((tag) => reqId + tag));
    await clock.advance(1000);
    await gates[0]?.answer({ fired: true });
    // What had been done is answered as well as what was cut.
    await asked.at(-1)?.answer('Hecho VEREDICTO: MAL');
    await passing;
    expect(loop).toEqual(kept);
    expect([asked.length, reports]).toEqual([sent, []]);
  },
);

test('a stop between an answer and the next request leaves that one unsent', async () => {
  const { at, loop, list, asked, passing } = await begin();
  // Not awaited, so the loop is switched off before the pass has taken up the answer and sent its
  // review.
  const answering = at(0).answer('Hecho');
  list.switchLoop(loop, false);
  await answering;
  await passing;
  expect([asked.length, loop.runs]).toEqual([1, undefined]);
});

test('nothing begins for a loop that is off, empty, under way, or whose agent works', async () => {
  const { asked, passes, loop, toasts } = await begin();
  // The second start finds the pass under way and returns without a request of its own.
  await passes.runLoop(loop, true);
  expect(asked).toHaveLength(1);
  // Even a start by hand does not override a loop that is off or has no task.
  for (const idle of [{ enabled: false }, { task: '' }]) expect((await begin(idle)).asked).toEqual([]);
  const chats = { titleOf: () => '', messages: async () => [], isAgentWorking: () => true };
  const busy = await begin({ ctxConv: 'c' }, { ports: { chats } });
  // The loop waits as `_paused` and does not count as running, so it can begin once its agent is
  // free.
  expect([busy.asked, busy.loop._paused, busy.loop._running]).toEqual([[], true, false]);
  expect([toasts, busy.toasts]).toEqual([[], ['Su agente está trabajando: el bucle esperará a que termine.']]);
});

test.each([true, false])(
  'after a crash of the server no pass begins, and who starts one is told why (manual: %s)',
  async (manual) => {
    const { asked, toasts } = await begin({}, { api: { webExecutionBlocked: () => true } }, manual);
    // Only a start by hand has somebody to tell; an automatic one stays silent.
    expect([asked, toasts]).toEqual([[], manual ? [AGENTS_PAUSED] : []]);
  },
);

test.each([
  ['saved', ['w1', 'w2'], 'ok', ''],
  ['unsaved', [], 'error', 'No se pudo guardar el resultado del bucle'],
  ['unconfirmed', ['w1'], 'error', 'El intento del bucle sigue sin confirmar'],
])('in web mode a goal counts once it is %s', async (way, steps, state, lastError) => {
  // Saving comes before confirming, so an unsaved pass confirms nothing. If `w1` is refused, `w2`
  // is not tried, since ids are confirmed in order.
  const seen: string[] = [];
  const { at, loop, passing, toasts } = await begin(
    { stopWhen: 'Listo' },
    {
      api: {
        webMode: true,
        loopsSave: async () => (way === 'unsaved' ? { ok: false, error: '' } : { ok: true }),
        async webExecutionComplete(id) {
          seen.push(id);
          if (way !== 'saved') throw new Error();
          return { ok: true };
        },
      },
    },
  );
  await at(0).answer(REACHED, { webExecutionId: 'w1' });
  await at(1).answer('VEREDICTO: BIEN', { webExecutionId: 'w2' });
  await passing;
  // The set removes repeats: a refused id stays in the queue and may be tried again.
  expect([...new Set(seen)]).toEqual(steps);
  // The message that the goal was reached appears only when both steps succeeded; otherwise the
  // pass ends as an error.
  expect([
    loop.runs?.[0]?.state,
    loop.lastError,
    loop._running,
    toasts.some((text) => text.startsWith('Bucle')),
  ]).toEqual([state, lastError, false, way === 'saved']);
});

test.each([false, true])(
  'in web mode no later start asks about a pass that was stopped (at its gate: %s)',
  async (isAtGate) => {
    const webExecutionId = 'w';
    const seen: string[] = [];
    async function webExecutionComplete(id: string) {
      seen.push(id);
      return { ok: true } as const;
    }
    const { at, gates, loop, list, passing } = await begin(
      { gate: 'true' },
      { api: { webMode: true, webExecutionComplete } },
      !isAtGate,
    );
    list.switchLoop(loop, false);
    // The answer arrives after the stop. Its id must still be confirmed, whether it came from the
    // gate or from an agent.
    await (isAtGate ? gates[0]?.answer({ fired: true, webExecutionId }) : at(0).answer('Hecho', { webExecutionId }));
    await passing;
    expect(seen).toEqual([webExecutionId]);
  },
);

test('the backstage shows what a pass sends', async () => {
  // The chat cannot be read. The pass goes on all the same and says so in its context.
  const chats = { titleOf: () => undefined, messages: () => Promise.reject(new Error()), isAgentWorking: () => false };
  const { at, loop, passes } = await begin({ ctxConv: 'gone', gate: 'true' }, { ports: { chats } });
  // Composed while the work is open, so it can be held against the request that really went out.
  const full = await passes.loopBackstageFull(loop);
  const { messages, ctxTail } = at(0).request;
  for (const text of [messages?.[0]?.content, ctxTail, '[BUCLE "Docs"', '[SKILLS]', 'AGENTE] (no se pudo leer)']) {
    expect(full).toContain(text);
  }
  // The very words that the backstage puts in place of a result, so the real review request
  // matches its preview, apart from the number of the reviewer.
  await at(0).answer('<la respuesta de la pasada, hasta 12.000 caracteres>');
  expect(full).toContain(at(1).request.messages?.[0]?.content.replace('independiente 1', 'independiente N'));
  expect(passes.loopBackstage(loop)).toMatch(
    /^MODELO: el de la app \(claude-opus-5\)\nTIPO: Sin estado .*\nTIEMPO: cada 30 min\nSKILLS: \(ning.*\nCONTEXTO: gone\nEQUIPO: 1 agente/,
  );
});
