/*
 * Lets a page die after a given number of effects while it applies a reply, then opens a second
 * page on the same world and has it finish. The number grows from zero until a page survives, so
 * the death falls at one point after another. After each run the list of directives carried out
 * must show that none ran twice.
 */
import { expect, test } from 'vitest';
import { emptyWorld, openMortalPage } from '../../../test/mortal-page.ts';
import { task, user } from '../../../test/tasks.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { LeftTurn } from '../../turns/records.ts';
import type { ReplyTurn } from '../reply-outcome.ts';

const ORDERS = ['vault_set', 'kanban_add', 'route'];
/**
 * One payload serves the three directives, so their names alone tell them apart.
 */
const PAYLOAD = btoa('{"name":"api","value":"s3cret"}');
const REPLY = ['Hecho.', ...ORDERS.map((name) => `@@ZUV:${name}:${PAYLOAD}@@`)].join('\n');

const HISTORIES: Record<string, ChatMessage[]> = {
  'a task': [user('Guarda la clave')],
  // The order before it was only an answer.
  'a "continue" with nothing left to do': [
    task('Pinta', { _taskPending: false }),
    user('Rojo', { _waitReplyApplied: true, _waitReplyOnly: true, _taskPending: false }),
    { role: 'assistant', content: 'Pintada', ts: 3 },
    user('sigue'),
  ],
};

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number, history: ChatMessage[], state: LeftTurn['state']): Promise<boolean> {
  // Outlives both pages: chats, clock and the turn left behind are in here.
  const world = emptyWorld();
  const done: string[] = [];
  function openPage() {
    const directives = ORDERS.map((name) => ({
      names: [name],
      run: (text: string, { actions }: ReplyTurn) =>
        text.replace(`@@ZUV:${name}:${PAYLOAD}@@`, () => {
          // `page` is assigned further down, which works because handlers run only once a reply
          // arrives.
          page.act(() => done.push(name));
          actions.push(name);
          return '';
        }),
    }));
    const page = openMortalPage(world, { directives });
    return page;
  }

  const page = openPage();
  page.panel.history.push(...structuredClone(history));
  page.runner.runs.start(page.host, { automatic: false });
  await world.clock.advance(0);
  // Set after the request has gone out, so that starting the turn uses up nothing.
  page.life.effects = effects;
  await page.reply(REPLY, state);
  const isNoted = world.chats.get('c1')?.messages?.some(({ _directiveIntent }) => _directiveIntent);
  // With a note on disk, what had run by then is final, even if that is nothing. Without one
  // nothing can have run, so the three must run after the restart.
  const expected = isNoted ? [...done] : ORDERS;

  const next = openPage();
  await next.resume();
  // An agent that learns nothing from what it is told.
  for (let at = 0; at < next.asked.length; at++) await next.reply(REPLY);
  expect(done, `after ${effects} effects`).toEqual(expected);
  const { messages = [] } = world.chats.get('c1') ?? {};
  expect([messages.at(-1)?.content, world.left]).toEqual(['Hecho.', undefined]);
  expect(JSON.stringify(messages)).not.toContain(PAYLOAD);
  // Effects left over mean that the page was never cut short.
  return page.life.effects > 0;
}

test.each(Object.keys(HISTORIES).flatMap((name) => (['ended', 'cut'] as const).map((state) => [name, state] as const)))(
  'wherever a page dies that applies the reply to %s, nothing is done twice (its turn is found %s)',
  async (name, state) => {
    let effects = 0;
    while (!(await dieAfter(effects, HISTORIES[name] ?? [], state))) effects++;
    // Guards against a loop that ends too early: with three directives the count must reach at
    // least six.
    expect(effects).toBeGreaterThan(ORDERS.length + 2);
  },
);
