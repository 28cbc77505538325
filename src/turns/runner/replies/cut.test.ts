import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { FrozenCard } from '../../../conversations/live/outcome.ts';
import { freezeCard } from '../../../outcome/tasks/frozen-card.ts';
import type { RanTurn } from '../../records.ts';

const ACTED: Partial<RanTurn> = { safeToReplay: false, actions: ['Edita a.ts'] };
const UNSAFE =
  '⚠ Interrumpido — este intento ya ejecutó acciones reales, así que no se reanuda automáticamente. Reenvía tu mensaje para continuar.';
const STOPPED = '⚠ Interrumpido — se detuvo antes de terminar (lo detuviste tú).';
const UNANSWERED = 'Tu aviso quedó sin contestar: paraste esa tarjeta. Pulsa ▶ para seguir';

interface Case {
  answer?: Partial<RanTurn>;
  /** The marks of the panel, by the time that the turn is cut. */
  marks?: (reqId: string) => Partial<LiveChat>;
  runsAgain?: true;
  /** What the agent is told before it runs again, or the user instead. */
  told?: string;
  toast?: string;
}

test.each<[what: string, Case]>([
  ['a stop is told with its reason', { answer: { abortReason: 'lo detuviste tú' }, told: STOPPED }],
  [
    'a stop without a reason says so',
    { told: '⚠ Interrumpido — se detuvo antes de terminar (el proceso no informó del motivo).' },
  ],
  ['a stop after real work does not go on by itself', { answer: { ...ACTED, abortReason: 'x' }, told: UNSAFE }],
  [
    'a stop that crosses the finished reply is one all the same',
    { answer: { ...ACTED, aborted: false }, marks: () => ({ _userStopped: 1 }), told: UNSAFE },
  ],
  ['a hung turn runs again without a word', { marks: () => ({ _silentRestart: true }), runsAgain: true }],
  ['a note of the user runs the task again', { marks: (reqId) => ({ _steerReq: reqId }), runsAgain: true }],
  [
    'a note of the user also does after real work, of which the agent is told',
    {
      answer: ACTED,
      marks: (reqId) => ({ _steerReq: reqId }),
      runsAgain: true,
      told: expect.stringContaining('Edita a.ts'),
    },
  ],
  [
    'the stop of a card wins over a note',
    {
      answer: { abortReason: 'lo detuviste tú' },
      marks: (reqId) => ({
        _steerReq: reqId,
        _corteDeTarjetaReq: reqId,
        _turnTaskCards: new Map([['k1', null]]),
      }),
      told: STOPPED,
      toast: UNANSWERED,
    },
  ],
  [
    'the deletion of a card wins over a note, and names nothing to press',
    {
      answer: { ...ACTED, abortReason: 'se borró la tarjeta del Kanban' },
      marks: (reqId) => ({
        _steerReq: reqId,
        _corteDeTarjetaReq: reqId,
        _turnTaskCards: new Map([['k1', null]]),
      }),
      told: '⚠ Interrumpido — se detuvo antes de terminar (se borró la tarjeta del Kanban).',
      toast: 'Tu aviso quedó sin contestar: se borró la tarjeta del Kanban',
    },
  ],
  [
    'the stop of a card wins over a silent restart',
    {
      answer: { abortReason: 'lo detuviste tú' },
      marks: (reqId) => ({ _silentRestart: true, _corteDeTarjetaReq: reqId }),
      told: STOPPED,
    },
  ],
  ...(['_steerReq', '_silentRestart'] as const).map((mark): [string, Case] => [
    `the stop of the chat wins over ${mark}`,
    {
      answer: { abortReason: 'lo detuviste tú' },
      marks: (reqId) => ({ [mark]: reqId, _userStopped: 1 }),
      told: STOPPED,
    },
  ]),
])('%s', async (_what, { answer, marks, runsAgain, told, toast }) => {
  const { chat, write, asked, toasts } = openRunner();
  const { panel, ...talk } = chat();
  await write({ panel, ...talk }, 'Pinta');
  Object.assign(panel, marks?.(panel.reqId ?? ''));
  await asked[0]?.answer('', { aborted: true, ...answer });
  expect(asked.length).toBe(runsAgain ? 2 : 1);
  const last = runsAgain ? asked[1]?.request.messages : talk.disk.chats.get('c1')?.messages;
  expect(last?.at(-1)?.content).toEqual(told ?? 'Pinta');
  expect(toasts).toEqual(toast ? [toast] : []);
});

test('after a stop that must not be repeated, no card of the turn starts by itself; those still to come may', async () => {
  const card = (id: string) => ({ id, runState: 'running', agentConvId: 'c1', column: 'progress' }) as KanbanCard;
  const cards = [card('carried'), card('queued'), card('played again')] as const;
  const { chat, write, asked } = openRunner({ board: memoryBoard([...cards]) });
  const talk = chat();
  await write(talk, 'Pinta');
  // Replaced as a whole the map would end the turn.
  const carried = talk.panel._turnTaskCards as Map<string, FrozenCard>;
  for (const one of [cards[0], cards[2]]) carried.set(one.id, freezeCard(one, null));
  cards[2].executionId = 'e2';
  await asked[0]?.answer('', { aborted: true, ...ACTED });
  expect(cards.map(({ noAutoRecover }) => noAutoRecover)).toEqual([true, undefined, undefined]);
});
