// An agent gives a directive again: in its next try, when it is asked to go on, or when its reply is applied once more.
import { expect, test } from 'vitest';
import { directive } from '../../../../test/agent-world.ts';
import { emptyWorld, openMortalPage } from '../../../../test/mortal-page.ts';
import { openRunner, restart } from '../../../../test/runner.ts';
import { MINUTE } from '../../../base/durations.ts';
import { encodedDirective, fieldsOf } from '../../../outcome/directives/directive.ts';
import { brokenOff } from '../../../outcome/directives/outcomes.ts';
import { toldAsFailed } from '../../../outcome/line-text.ts';
import type { RanTurn } from '../../records.ts';

const TASK = 'Guarda mi clave de la web';
const KEEP = directive('vault_set', { name: 'web', data: 'x' });
const KEPT = 'stored credential “web”';
const LOCKED = '⚠ could not store credential “web” (locked)';
const PERHAPS = expect.stringMatching(/^⚠ vault_set: perhaps done already, so not repeated\. Look/);

function gone(): never {
  throw new Error('gone');
}

function open(first: () => string) {
  const tries: string[] = [];
  const keep = encodedDirective({
    name: 'vault_set',
    read: (text) => String(fieldsOf(text).name),
    carryOut: (name) => (tries.push(name) === 1 ? first() : KEPT),
  });
  const ports = { outcome: {}, directives: [keep] };
  const opened = openRunner(ports);
  return { ...opened, ports, tries, talk: opened.chat() };
}

type Opened = ReturnType<typeof open>;
type Road = (opened: Opened) => Promise<Pick<Opened, 'asked' | 'clock' | 'talk'>>;

const ROADS: Record<string, Road> = {
  async 'after "continúa"'(opened) {
    await opened.asked[0]?.answer(`La guardo.${KEEP}`);
    await opened.write(opened.talk, 'continúa');
    return opened;
  },
  async 'when its reply was cut'(opened) {
    await opened.asked[0]?.answer(`La guardo.${KEEP}\nConnection closed mid-response.`);
    return opened;
  },
  async 'when it promised to go on later'(opened) {
    await opened.asked[0]?.answer(`La guardo y te avisaré.${KEEP}`);
    return opened;
  },
  async 'when its unfinished task is sent again'(opened) {
    await opened.asked[0]?.answer(`I ran the tests.${KEEP}`);
    await opened.write(opened.talk, TASK);
    return opened;
  },
  async 'after a restart and "continúa"'(opened) {
    await opened.asked[0]?.answer(`La guardo.${KEEP}`);
    const next = restart(opened, opened.talk, opened.ports);
    await next.write(next.chat, 'continúa');
    return { ...next, talk: next.chat };
  },
  async 'when its reply was cut, after a restart'(opened) {
    await opened.asked[0]?.answer(`La guardo.${KEEP}\nConnection closed mid-response.`);
    const next = restart(opened, opened.talk, opened.ports);
    await next.clock.advance(MINUTE);
    return { ...next, talk: next.chat };
  },
};

const OUTCOMES: [what: string, first: () => string, tries: number, told: unknown[]][] = [
  ['failed runs again', () => LOCKED, 2, [KEPT]],
  ['succeeded does not, and is told', () => KEPT, 1, [`${KEPT} (already done, not repeated)`]],
  ['may have succeeded does not, and is told', gone, 1, [PERHAPS]],
];

test.each(Object.keys(ROADS).flatMap((road) => OUTCOMES.map(([what, ...rest]) => [what, road, ...rest] as const)))(
  'a directive that %s %s',
  async (_what, road, first, expected, told) => {
    const opened = open(first);
    await opened.write(opened.talk, TASK);
    const { asked, clock, talk } = (await ROADS[road]?.(opened)) ?? opened;
    await asked.at(-1)?.answer(`Tu clave está guardada.${KEEP}\n@@ZUV:summary:Clave guardada@@`);
    await clock.advance(MINUTE);
    expect(opened.tries).toHaveLength(expected);
    const reply = talk.host.history().findLast(({ appSummary }) => appSummary);
    expect([reply?.appSummary, reply?.appActions]).toEqual(['Clave guardada', told]);
  },
);

test('of two equal ones in a reply both run, and one that succeeded is enough', async () => {
  const { asked, talk, tries, write } = open(() => LOCKED);
  await write(talk, TASK);
  await asked[0]?.answer(`La guardo.${KEEP}${KEEP}`);
  await write(talk, 'continúa');
  await asked[1]?.answer(`La guardo.${KEEP}`);
  expect(tries).toHaveLength(2);
});

test.each<[what: string, first: () => string, answer: Partial<RanTurn>, told: string[]]>([
  ['failed', () => LOCKED, {}, [LOCKED]],
  ['broke off', gone, {}, [brokenOff('vault_set')]],
  ['was refused', () => KEPT, { notDone: ['Running: cp', 'Running: ls'] }, toldAsFailed(['Running: cp'])],
])('what %s in a reply that the user never saw is told below the next one', async (_what, first, answer, told) => {
  const { asked, clock, talk, write } = open(first);
  await write(talk, TASK);
  await asked[0]?.answer(`La guardo y te avisaré.${KEEP}`, answer);
  await asked[1]?.answer('Tu clave está guardada.\n@@ZUV:summary:Clave guardada@@', { actions: ['Running: ls'] });
  await clock.advance(MINUTE);
  const { history } = talk.host;
  expect(history().findLast(({ appSummary }) => appSummary)?.appActions).toEqual(told);
  await write(talk, 'continúa');
  await asked[2]?.answer('Sigue guardada.');
  expect(history().findLast(({ role, _hidden }) => role === 'assistant' && !_hidden)?.appActions).toBeUndefined();
});

/** Answers whether the page lived to its end. */
async function dieAfter(effects: number, state: 'ended' | 'cut'): Promise<boolean> {
  const world = emptyWorld();
  /** The first try finds the vault locked. */
  const tries: string[] = [];
  function openPage() {
    const keep = encodedDirective({
      name: 'vault_set',
      read: (text) => text,
      carryOut() {
        page.act(() => tries.push('web'));
        return tries.length < 2 ? LOCKED : KEPT;
      },
    });
    const page = openMortalPage(world, { outcome: {}, directives: [keep] });
    return page;
  }
  const reply = `Tu clave está guardada.${KEEP}`;
  const page = openPage();
  await page.write(page.chat, TASK);
  page.life.effects = effects;
  await page.reply(reply, state);

  const next = openPage();
  await next.resume();
  let answered = 0;
  const answerAll = async () => {
    while (answered++ < next.asked.length) await next.reply(reply);
    answered--;
  };
  await answerAll();
  await next.write(next.chat, 'continúa');
  await answerAll();
  const told = next.host.history().findLast(({ role, _hidden }) => role === 'assistant' && !_hidden)?.appActions;
  const isKept = tries.length === 2;
  expect([effects, told]).toEqual([effects, [expect.stringContaining(isKept ? KEPT : '⚠ vault_set: perhaps')]]);
  // The way on of which the user is told.
  const before = tries.length;
  await next.write(next.chat, 'No está, guárdala otra vez');
  await answerAll();
  expect([effects, tries.length]).toEqual([effects, before + 1]);
  return page.life.effects > 0;
}

test.each(['ended', 'cut'] as const)(
  'wherever the page dies, a credential is kept at most once, and the last word on it is true (%s)',
  async (state) => {
    let effects = 0;
    while (!(await dieAfter(effects, state))) effects++;
    expect(effects).toBeGreaterThan(4);
  },
);
