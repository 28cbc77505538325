/*
 * Exercises the hidden turns that kbHiddenTurn starts for cards, and two helpers: one words the
 * check of a card, the other reads whether an agent claims to be done. The turn tests fill a
 * chat's history, nudge it, and advance the clock so that a request can go out. They then look at
 * which cards the turn carried, what was asked, and whether a refused nudge left the history as it
 * was.
 */
import { expect, test } from 'vitest';
import { openCards } from '../../test/cards.ts';
import { restart } from '../../test/runner.ts';
import { card, task, user, waitingFor } from '../../test/tasks.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { _dijoHecho } from './watchdog/standing.ts';
import { kbVerifyText } from './watchdog/texts.ts';

const given = (id: string, more?: Partial<ChatMessage>) => task(`Haz ${id}`, { kbCardIds: [id], ...more });
const said = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content, ...more });

const done = (id: string) => `Está hecho y comprobado.\n@@ZUV:kanban_done:[${id}]@@\n@@ZUV:summary:Hecho@@`;

// The last column is what the chat holds about k1 beforehand. Where it is empty, the note itself
// must bring the task text and kbCardIds; otherwise it just names the card.
test.each([
  ["an agent's card", 'a1', [given('k1')]],
  ['a card that the manager was given', '', [given('k1')]],
  ['one whose agent is gone, so that the manager never had it', 'gone', []],
  ['one that the user has given to another agent meanwhile', 'a1', []],
])('a nudge carries %s, and no other', async (_what, agentConvId, before) => {
  const cards = [card('k1', { agentConvId }), card('k2', { agentConvId })];
  const opened = openCards(cards, { agents: { a1: [] }, runner: { outcome: {} } });
  const { parts, runner, asked, clock } = opened;
  // Both '' and 'gone' lead to the manager's chat, since a1 is the one agent opened here.
  const { host, panel } = agentConvId === 'a1' ? opened.agent('a1') : opened.manager;
  host.history().push(given('k2'), ...before, task('Otra cosa'), said('Voy.'));

  // The second one goes on with the task of the first.
  for (const isCut of [true, false]) {
    expect(parts.nudges.kbHiddenTurn(host, 'Sigue con k1', ['k1'])).toBe(true);
    expect(runner.tasks.taskCardIds(panel._turnTaskUsers ?? [])).toEqual(['k1']);
    expect(cards.map(({ runReqId }) => runReqId === panel.reqId)).toEqual([true, false]);
    await clock.advance(0);
    // The second reply also claims k2, which this turn was not given. That mark must have no
    // effect, so k2 ends in 'progress' while k1 reaches 'done'.
    const reply = isCut ? '' : `${done('k1')}\n@@ZUV:kanban_done:[k2]@@`;
    await asked.at(-1)?.answer(reply, { aborted: isCut });
  }
  expect(cards.map(({ column }) => column)).toEqual(['done', 'progress']);
  const tasks = host.history().filter(({ _taskExecution }) => _taskExecution);
  // Two nudges ran, yet k1 has one execution: the second continues the first one's task instead of
  // adding another.
  expect(tasks.filter((one) => runner.tasks.taskCardIds([one]).includes('k1'))).toHaveLength(1);
});

test('an agent that never had the card is told all of it', async () => {
  // 'Ordena. ' has 8 characters, so the prohibition starts after 4000. A text cut at that length
  // would lose it.
  const content = `${'Ordena. '.repeat(500)}NUNCA toques la carpeta legal`;
  const cards = [card('k1', { agentConvId: 'a1', content })];
  const opened = openCards(cards, { agents: { a1: [said('Hola')] }, runner: { outcome: {} } });
  for (const word of ['Sigue con k1', 'Ciérrala']) {
    opened.parts.nudges.kbHiddenTurn(opened.agent('a1').host, word, ['k1']);
    await opened.clock.advance(0);
    await opened.asked.at(-1)?.answer('Voy');
  }
  for (const { request } of opened.asked) {
    // The messages with the full text must match the request's tasks one for one, so a shortened
    // or repeated order fails in either turn.
    const orders = request.messages?.filter((one) => one.content.includes(content));
    expect(orders?.map(({ _taskExecution }) => _taskExecution)).toEqual(request.tasks);
  }
});

// The first three rows are refused for the panel's state. The last two set nothing on the panel,
// so the refusal has to come from the history.
test.each([
  ['whose turn runs', [given('k1'), said('Voy.')], { busy: true }],
  ['whose reply is being applied', [given('k1'), said('Voy.')], { _finalizing: true }],
  ['that is still loading its chat', [], { _hydrating: true }],
  ['that only waits for its user', [given('k1', waitingFor(['k1'])), said('¿Cuál?', { waitingForUser: true })], {}],
  ['that first goes on with what was cut', [given('k1'), said('Voy.'), given('k2')], {}],
])('an agent %s is not nudged, and nothing is left of it', async (_what, history, state) => {
  const opened = openCards([card('k1', { agentConvId: 'a1' }), card('k2', { agentConvId: 'a1' })], {
    agents: { a1: history },
  });
  const { host, panel } = opened.agent('a1');
  Object.assign(panel, state);
  // A nudge may push its note before it finds that no turn begins, and then takes it back. The
  // copy shows that nothing remained.
  const before = structuredClone(host.history());
  expect(opened.parts.nudges.kbHiddenTurn(host, 'Sigue con k1', ['k1'])).toBe(false);
  await opened.clock.advance(0);
  expect([host.history(), opened.asked]).toEqual([before, []]);
});

test('a nudge that was cut by the end of the application goes on after it, for the same card', async () => {
  const cards = [card('k1', { agentConvId: 'a1' }), card('k2', { agentConvId: 'a1' })];
  const opened = openCards(cards, { agents: { a1: [given('k1'), given('k2'), said('Voy.')] } });
  const agent = opened.agent('a1');
  opened.parts.nudges.kbHiddenTurn(agent.host, 'Sigue con k1', ['k1']);
  await opened.clock.advance(0);

  // The first request was left unanswered, so the restart finds a turn to resume. The task of k2
  // lies in the same history, yet the resumed turn must carry k1 alone.
  const { asked, clock, panel, runner } = restart(opened, agent, { board: opened.board });
  await clock.advance(60_000);
  expect(asked.at(-1)?.request.messages?.map(({ content }) => content)).toContain('Sigue con k1');
  expect(runner.tasks.taskCardIds(panel._turnTaskUsers ?? [])).toEqual(['k1']);
});

test('the check of a card brings its task along, but no more of it than it needs', () => {
  const { board } = openCards();
  const content = `<b>${'x'.repeat(10_000)}</b>`;
  // The tag goes before the cut: if the three characters of <b> counted, 3997 x's would be left
  // instead of 4000.
  const text = kbVerifyText(card('k1', { title: '  Dos\n líneas ', content }), board);
  expect(text).toContain('[k1] "Dos líneas".');
  expect(text).toContain(`\n"""${'x'.repeat(4000)}"""\n`);
});

// The latest reply decides, so 'Ahora sigo' cancels the 'Hecho.' before it. Notices, user messages
// and shared ones are passed over. Capitals do not matter, but 'incompleto' must not pass for a
// form of 'completado'.
test.each<[says: boolean, history: ChatMessage[]]>([
  [true, [said('Listo: lo tienes en la web.')]],
  [true, [said('La he COMPLETADO.')]],
  [true, [said('Ya está terminada.'), said('⚠ Sin conexión.', { _aviso: true }), user('hm')]],
  [false, [said('Queda incompleto.')]],
  [false, [said(' ⚠ No se ha terminado.')]],
  [false, [said('Hecho.'), said('Ahora sigo con el resto.')]],
  [false, [user('¿Hecho?')]],
  [false, [said('Sigo.'), said('Hecho.', { _shared: true })]],
])('whether an agent says that it has finished: %s', (says, history) => {
  expect(_dijoHecho(history)).toBe(says);
});
