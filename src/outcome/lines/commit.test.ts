import { expect, test } from 'vitest';
import { openRunner } from '../../../test/runner.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { DoneLine } from '../reply-outcome.ts';

const asked = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'user', content, ...more });
const QUESTION = asked('¿Qué hora es ahora mismo en la ciudad de Lima?');
const NOTE = asked('[nota]', { _system: true });
const SHOT = { name: 'Captura de pantalla 2026-12-29 a las 15.03.22.png', path: '/tmp/1.png' };
const FAILED = '⚠ vault_set: this could not be carried out';

function commit(line: Partial<DoneLine>, history = [QUESTION, NOTE], reply: Partial<ChatMessage> = {}) {
  const { runner, chat } = openRunner({ outcome: {} });
  const { host } = chat(structuredClone(history));
  const message: ChatMessage = { role: 'assistant', content: 'Las tres', ...reply };
  const given = { key: 'c1|k', actions: [], summary: '', ...line };
  const key = runner.outcome.commitActions(host, message, given);
  const { role, content, ...fields } = message;
  return { key, fields, left: given.actions, notes: host.history().slice(history.length) };
}

test.each<[string, Partial<DoneLine>, fields: Partial<ChatMessage>]>([
  ['a summary', { summary: 'Pintado' }, { appSummary: 'Pintado', appRk: 'c1|k' }],
  ['actions, each once', { actions: ['a', 'b', 'a'] }, { appActions: ['a', 'b'], appRk: 'c1|k' }],
  ['work that goes on', { summary: 'Van 12', isRecord: true }, { appSummary: 'Van 12', appSoloRegistro: true }],
  [
    'an answer',
    { mayDerive: true },
    { appSummary: 'Respuesta: ¿Qué hora es ahora mismo en la ciudad…', appRk: 'c1|k' },
  ],
  ['an answer that did something', { mayDerive: true, actions: ['a'] }, { appActions: ['a'], appRk: 'c1|k' }],
  ['a reply that may have no line', {}, {}],
])('the line of %s', (_what, line, fields) =>
  expect(commit(line)).toEqual({ key: fields.appRk, fields, left: [], notes: expect.any(Array) }),
);

test.each([
  [1, `Respuesta: ${SHOT.name}`],
  [24, `Respuesta: ${SHOT.name} y 23 más`],
])('a question of %i files alone is known by the first', (count, line) => {
  const files = { text: '', attachments: Array.from({ length: count }, () => SHOT) };
  expect(commit({ mayDerive: true }, [asked('[Read them]', files)]).fields.appSummary).toBe(line);
});

test('a notice of the application gets no line', () =>
  expect(commit({ summary: 'Pintado' }, [QUESTION], { _aviso: true }).fields).toEqual({ _aviso: true }));

test('the agent learns which of its directives were carried out, and nobody else does', () => {
  const { notes } = commit({ actions: ['sent a message', FAILED] });
  expect(notes).toEqual([
    asked(expect.stringContaining(`Confirmed changes: sent a message. Attempted but failed: ${FAILED}. `), {
      _system: true,
    }),
  ]);
  expect(commit({ summary: 'Pintado' }).notes).toEqual([]);
});

test('a line without a key of its turn gets one of its chat', () =>
  expect(commit({ key: undefined, summary: 'Pintado' }).key).toMatch(/^c1\|[\da-z]+-1-[\da-z]{4}$/));
