/*
 * Checks what the chat shows, and how often the agent is asked, when a reply brings hardly any
 * words: a summary, directives, a progress report or a mere sign. The runner tests write an order
 * or run a card, answer the turns that gather in `asked`, and move a manual clock so that
 * follow-up turns can start. Results are read from the turn count, the visible messages and the
 * card. The last test calls `isSignEnough` directly, without a runner.
 */
import { expect, test } from 'vitest';
import { directive } from '../../../../test/agent-world.ts';
import { openCards } from '../../../../test/cards.ts';
import { manualClock } from '../../../../test/clock.ts';
import { openRunner, openStored } from '../../../../test/runner.ts';
import { card, task } from '../../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { encodedDirective, fieldsOf, wordsOf } from '../../../outcome/directives/directive.ts';
import { type AgentWorld, createAgentDirectives } from '../../../outcome/directives/index.ts';
import type { ReplyTurn } from '../../../outcome/reply-outcome.ts';
import type { RanTurn } from '../../records.ts';
import { isSignEnough } from './wordless.ts';

/**
 * What a turn reports when it has acted and must not simply be run again. With it, the table below
 * ends a bare "✅" after 1 turn; without it, after 3.
 */
const WORKED = { actions: ['Running: mail'], safeToReplay: false as const };
const add = (title: string) => directive('kanban_add', { title });
const CLOSED = '@@ZUV:kanban_done:[k1]@@';
const tell = directive('send_to_agent', { target: 'Luis', message: 'Llama a Ana' });

/** A runner whose directives note what they did in `done`. A card without a title is refused. */
function openWorld() {
  const done: string[] = [];
  const carried = (name: string, field: string, told: string) =>
    encodedDirective({
      name,
      read: (text) => wordsOf(fieldsOf(text)[field]),
      carryOut(what) {
        // `add('')` lands here: it is told as a refusal and nothing goes into `done`. Alone it is
        // no answer, so its row expects 3 turns.
        if (!what) return `⚠ ${name}: not possible`;
        // Thrown before the push, so `done` stays empty, yet a failure midway leaves open whether
        // something happened. The row with "fault" therefore expects one turn and no second try.
        if (what === 'fault') throw new Error(what);
        done.push(what);
        return told;
      },
    });
  // The names must be those by which the chat's wording is looked up: `rule_add` gives "Regla
  // añadida.", while `rule_delete` has no wording of its own and falls back to "Hecho."
  const directives = [
    carried('kanban_add', 'title', 'added a Kanban card'),
    carried('send_to_agent', 'message', 'sent a message to another agent'),
    carried('rename_chat', 'title', 'renamed chat'),
    carried('vault_set', 'name', 'saved a credential'),
    carried('rule_add', 'text', 'added a non-negotiable rule'),
    carried('rule_delete', 'text', 'deleted a non-negotiable rule'),
    carried('loop_create', 'name', 'created loop'),
  ];
  return { ...openRunner({ outcome: {}, directives }), done };
}

const isShown = ({ role, _hidden, _system }: ChatMessage) => role === 'assistant' && !_hidden && !_system;

/**
 * In the table below this warning comes after 3 turns, where nothing was done. The other comes
 * after 1, since a repeat might do the work twice.
 */
const AGAIN = /^⚠ Terminé sin escribir respuesta — la tarea NO está confirmada/;
const NOT_AGAIN = /^⚠ Terminé sin escribir respuesta, pero puede que ya esté hecho: no lo pidas otra vez/;

// "Apunta dos" carries out "a" and has the card without a title refused, so a success beside a
// failure gives "Hecho solo en parte." after 1 turn. The report 300/300 has no title and reads
// "Hecho: 300 de 300."; 3/3 without any work is a mere claim, so the agent is asked again.
test.each<
  [order: string, reply: string, turns: number, shown: string | RegExp, done: string[], did?: Partial<RanTurn>]
>([
  ['Manda la oferta', '@@ZUV:summary:Oferta enviada@@', 1, 'Oferta enviada', [], WORKED],
  ['Fix the parser', '@@ZUV:summary:I fixed the parser@@', 3, 'I fixed the parser', []],
  ['Manda la oferta', '@@ZUV:summary:<≤10 palabras>@@', 3, AGAIN, []],
  ['Apunta tres', add('a') + add('b') + add('c'), 1, 'Apuntado en el tablero.', ['a', 'b', 'c']],
  ['Apunta una', `👍${add('a')}`, 1, 'Apuntado en el tablero.\n👍', ['a']],
  ['Arregla el acceso', directive('rename_chat', { title: 'Acceso' }), 1, 'Chat renombrado.', ['Acceso']],
  ['Conéctate, mi clave es 123', directive('vault_set', { name: 'web' }), 1, 'Credencial guardada.', ['web']],
  ['Nunca uses emojis', directive('rule_add', { text: 'Sin emojis' }), 1, 'Regla añadida.', ['Sin emojis']],
  ['Mira el correo cada hora', directive('loop_create', { name: 'Correo' }), 1, 'Bucle creado.', ['Correo']],
  ['Borra la regla', directive('rule_delete', { text: 'Sin emojis' }), 1, 'Hecho.', ['Sin emojis']],
  ['Díselo a Luis', tell, 1, 'Encargo enviado.', ['Llama a Ana']],
  ['Apunta dos', add('a') + add(''), 1, 'Hecho solo en parte.', ['a']],
  ['Apunta una', add(''), 3, AGAIN, []],
  ['Apunta una', add('fault'), 1, NOT_AGAIN, []],
  ['Migra el correo', '@@ZUV:progreso:3/5|Buzones|Falta Ana@@', 1, 'Buzones: 3 de 5. Falta Ana', [], WORKED],
  ['Revisa 300 fichas', '@@ZUV:progreso:300/300@@', 1, 'Hecho: 300 de 300.', [], WORKED],
  ['Escribe tres lemas', '@@ZUV:progreso:3/3@@', 3, AGAIN, []],
  ['Borra el fichero', '✅', 1, NOT_AGAIN, [], WORKED],
  ['¿Qué facturas faltan?', '✅', 3, AGAIN, []],
  ['Perfecto, gracias', '👍', 1, '👍', []],
  ['Perfecto, gracias', '…', 3, AGAIN, []],
  ['¿Cuántas son?', '42', 1, '42', []],
  ['Dibuja un gato', '![](/data/1.png)', 1, '![](/data/1.png)', []],
])('%j is answered by %j after turns: %i', async (order, reply, turns, shown, expected, did) => {
  const { asked, clock, chat, write, done } = openWorld();
  const { disk, ...talk } = chat();
  await write({ disk, ...talk }, order);
  // Six rounds are more than the 3 turns that a row expects at most, so a turn too many would be
  // answered and counted too. Rounds without a turn only move the clock.
  for (let at = 0; at < 6; at++) {
    await asked[at]?.answer(reply, did);
    await clock.advance(10 * MINUTE);
  }
  const answers = disk.chats
    .get('c1')
    ?.messages?.filter(isShown)
    .map(({ content }) => content);
  // The inner list has one entry, so a second visible answer fails the row as well.
  expect([asked.length, answers, done]).toEqual([
    turns,
    [typeof shown === 'string' ? shown : expect.stringMatching(shown)],
    expected,
  ]);
});

// The `$` in the second row shows that the long summary keeps its end. The last row has no words
// at all, and the work done earns it "Hecho."
test.each([
  ['@@ZUV:kanban_done:[k1]@@\n@@ZUV:summary:Oferta enviada@@', 'Oferta enviada'],
  ['@@ZUV:kanban_done:[k1]@@ZUV:summary:Oferta enviada a los tres clientes de la lista, también a Ana@@', /a Ana$/],
  ['@@ZUV:kanban_done:[k1]@@', 'Hecho.'],
])('a card is done after one turn that ends with %j', async (reply, answer) => {
  const offer = card('k1', { title: 'Envía la oferta', agentConvId: 'a', column: 'waiting', runState: 'idle' });
  const { parts, asked, clock, agent } = openCards([offer], { agents: { a: [] }, runner: { outcome: {} } });
  parts.watchdog.start();
  parts.play.kbRunCards([offer], { unpark: true });
  // Twenty hours make 1200 steps, which gives the started watchdog time to ask again; the test
  // expects that it does not.
  for (let minute = 0, at = 0; minute < (20 * HOUR) / MINUTE; minute++) {
    if (asked[at]) await asked[at++]?.answer(reply, WORKED);
    await clock.advance(MINUTE);
  }
  expect([asked.length, offer.column]).toEqual([1, 'done']);
  expect(offer.doneAnswer?.text).toMatch(answer);
  // Both arrays must have the same length, so this also proves that the chat shows one answer
  // only, with the same text as the card.
  expect(agent('a').host.history().filter(isShown)).toMatchObject([{ content: offer.doneAnswer?.text }]);
});

// The first reply does not settle the card, and the second one closes it. In the first row the
// earlier words win over the later summary. In the last row a bare close without any work ends
// nothing, so the words come from the second reply.
test.each<[first: string, close: string, answer: string, did?: Partial<RanTurn>]>([
  ['Enviada a Ana por 300 €.', `${CLOSED}\n@@ZUV:summary:Oferta enviada@@`, 'Enviada a Ana por 300 €.', WORKED],
  ['La oferta es de 300 €.', CLOSED, 'La oferta es de 300 €.'],
  ['@@ZUV:summary:Oferta enviada@@', CLOSED, 'Oferta enviada', WORKED],
  // Nothing was done, and nothing said.
  [CLOSED, `Ya estaba enviada.${CLOSED}`, 'Ya estaba enviada.'],
])('a card answered by %j, and then by %j, shows %j', async (first, close, answer, did) => {
  const offer = card('k1', { title: 'Envía la oferta', agentConvId: 'a', column: 'waiting', runState: 'idle' });
  const { parts, asked, clock, agent } = openCards([offer], { agents: { a: [] }, runner: { outcome: {} } });
  parts.watchdog.start();
  parts.play.kbRunCards([offer], { unpark: true });
  await clock.advance(MINUTE);
  await asked[0]?.answer(first, did);
  await clock.advance(30 * MINUTE);
  await asked[1]?.answer(close);
  await clock.advance(30 * MINUTE);
  expect([asked.length, offer.column, offer.doneAnswer?.text]).toEqual([2, 'done', answer]);
  expect(agent('a').host.history().filter(isShown).at(-1)?.content).toBe(answer);
});

/** What an agent needs to read the chat "Ana". */
function readingDirectives(clock: ReturnType<typeof manualClock>) {
  const chats = [{ id: 'b', title: 'Ana' }];
  const newestMessages = async () => [{ role: 'assistant', content: 'Llevo tres.' }];
  // The cast hides that this world is incomplete: a directive that needs another member would find
  // it undefined.
  const world = { clock, hasPlace: () => false, chats: () => chats, newestMessages } as unknown as AgentWorld;
  return createAgentDirectives(world).agents;
}

test.each(['', 'Miro su chat.'])(
  'an agent at a card that reads another chat, with the words %j, ends it with that',
  async (said) => {
    const sum = card('k1', { title: 'Cuenta', agentConvId: 'a', column: 'waiting', runState: 'idle' });
    const clock = manualClock();
    const directives = readingDirectives(clock);
    const { parts, asked } = openCards([sum], { agents: { a: [] }, clock, runner: { outcome: {}, directives } });
    parts.play.kbRunCards([sum], { unpark: true });
    await clock.advance(MINUTE);
    await asked[0]?.answer(said + directive('read_agent', { chat: 'Ana' }));
    await clock.advance(MINUTE);
    expect(asked[1]?.request.messages?.at(-1)?.content).toContain('Llevo tres.');
    await asked[1]?.answer('Ana lleva tres.\n@@ZUV:kanban_done:[k1]@@');
    await clock.advance(MINUTE);
    // Words beside the read must not end the card: its answer is that of the second turn, for both
    // values of `said`.
    expect([asked.length, sum.column, sum.doneAnswer?.text]).toEqual([2, 'done', 'Ana lleva tres.']);
  },
);

test.each([
  ['Lo miro.', /^Lo miro\.$/],
  ['', /^⚠ Terminé sin escribir respuesta/],
])('an agent that reads again and again, with the words %j, ends until its user speaks', async (said, last) => {
  const clock = manualClock();
  const { asked, chat, write } = openRunner({ outcome: {}, directives: readingDirectives(clock) }, clock);
  const talk = chat();
  // Counts only the turns that this order starts; `asked` grows while the loop runs. The cap of
  // 100 ends the loop if nothing else stops the agent, and the bounds below then fail.
  async function turnsFor(order: string): Promise<number> {
    const before = asked.length;
    await write(talk, order);
    for (let at = before; at < Math.min(asked.length, before + 100); at++) {
      await asked[at]?.answer(said + directive('read_agent', { chat: 'Ana' }));
      await clock.advance(MINUTE);
    }
    return asked.length - before;
  }
  const turns = await turnsFor('Avisa cuando Ana acabe');
  expect(turns).toBeGreaterThan(50);
  expect(turns).toBeLessThan(55);
  const { content, appSummary, appActions } = talk.disk.chats.get('c1')?.messages?.findLast(isShown) ?? {};
  expect(content).toMatch(last);
  expect([appSummary, appActions].join()).toContain('⚠ read_agent: this needs a word of the user');
  await clock.advance(HOUR);
  // The user's word gives the full allowance again: as many turns as the first time, not just one
  // more.
  expect(await turnsFor('continúa')).toBe(turns);
});

test('an agent that has worked without a word is told what it did when its user has it go on the next day', async () => {
  const { asked, chat, write, ...first } = openWorld();
  const talk = chat();
  await write(talk, 'Manda el correo');
  await asked[0]?.answer('', WORKED);
  // A second runner on the same storage and clock takes over. Its `asked` starts empty, so index 0
  // is the turn for "continúa".
  const next = openRunner({ outcome: {}, storage: first.storage }, first.clock);
  const again = openStored(next, 'c1', talk.disk.chats.get('c1'));
  await next.write(again, 'continúa');
  // The agent's session goes on only where its reply comes first.
  expect(next.asked[0]?.request.messages?.map(({ content }) => content)).toEqual([
    'Manda el correo',
    expect.stringMatching(NOT_AGAIN),
    expect.stringContaining('NO las repitas'),
    'continúa',
  ]);
  expect(again.panel._turnTaskUsers?.map(({ content }) => content)).toContain('Manda el correo');
});

// The second list holds near misses: "vale?" fails because the gaps allow no question mark, and
// "work" because it counts only beside a courtesy.
test.each([
  [
    true,
    `gracias|Muchas gracias!|muchas gracias por la ayuda :)|¡Genial! 🙏|👍🏽|ok, perfecto|vale, entendido|no, gracias|qué guay|está perfecto
    |quedó muy bien|eso es todo, gracias|buen finde|Buenas noches|jajaja|Thanks a lot, great job|looks good, thanks|no thanks|love it
    |eres genial|gracias por tu ayuda|no, eso es todo|perfecto así|así está bien|todo bien, gracias`,
  ],
  [
    false,
    `ok, bórralo|gracias, ahora publica|vale?|Perfecto: sube la web|hola, ¿está hecho?|sí|no|no está bien|adelante|continúa|listo|hecho
    |más corto|en azul|2|todos|la primera, gracias|di gracias|thanks, now deploy|lgtm, merge it|good, next one|again
    |buen trabajo con la web, manda el correo|gracias por mandar el correo a Ana
    |trabajo|noches|night|work|todo|vale, todo|así`,
  ],
])('whether a sign is enough, %j, for %j', (isEnough, list) => {
  // The pattern also eats the line break and indent before a bar, so a list may run over several
  // lines without spoiling an entry.
  const texts = list.split(/\s*\|/);
  // The sign is the same each time, so the result depends on the words alone.
  const enough = texts.filter((text) =>
    isSignEnough('👍', { host: { panel: { _turnTaskUsers: [task(text)] } } } as unknown as ReplyTurn),
  );
  expect(enough).toEqual(isEnough ? texts : []);
});
