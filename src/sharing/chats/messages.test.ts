/*
 * Checks which messages of a history travel, under which names and with what text. Most cases go
 * through `travels`, which names the messages in place and then prepares them with one shared
 * `shareableMsgs`, so its memory of prepared messages lasts from one call to the next. The cases
 * cover notices and notes that stay at home, notes on attached files, both limits on length, and
 * content that changes after it was prepared. Regaining lost names is tested directly, without
 * that helper.
 */
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { stoppedBecause } from '../../chat/endings.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { contentWith } from '../../turns/attachment-note.ts';
import { createShareable, nameMessages, regainNames, SHARE_MAX_BYTES } from './messages.ts';

const clock = manualClock();
const shareableMsgs = createShareable((text) => text.replaceAll('/casa/ana', '…'), clock);

const said = (content: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'user',
  content,
  ...fields,
});

/**
 * Naming has to come first, since a message without `_mid` is skipped. The names stay in the
 * objects passed in, so a second call with the same ones keeps them.
 */
async function travels(history: ChatMessage[]) {
  nameMessages(history, clock);
  return shareableMsgs(history);
}

test('only what somebody said travels, under names that stay', async () => {
  const history: ChatMessage[] = [
    said('Hola', { ts: 5, _qid: 'q1', _taskPending: true }),
    said('nota', { _system: true }),
    said('nota', { _hidden: true }),
    said('aviso', { role: 'assistant', _aviso: true }),
    said('⟦COMPACT_NOTE⟧ resumen', { role: 'assistant' }),
    said(stoppedBecause('lo detuviste tú'), { role: 'assistant' }),
    said('Sin conexión', { role: 'assistant', aborted: false, _unsafe: true }),
    said('⚠ Cuidado con esto', { role: 'assistant', worked: '4m', text: 'Cuidado en /casa/ana' }),
    said('⚠ De su agente', { role: 'assistant', _shared: true, _mid: 'm1', ts: 7 }),
  ];
  const sent = await travels(history);
  expect(sent).toEqual([
    { _mid: history[0]?._mid, role: 'user', content: 'Hola', ts: 5 },
    { _mid: history[7]?._mid, role: 'assistant', content: '⚠ Cuidado con esto', text: 'Cuidado en …', ts: 0 },
    { _mid: 'm1', role: 'assistant', content: '⚠ De su agente', ts: 7 },
  ]);
  // Two names are new and `m1` was there before. What stays at home gets none, so naming again
  // finds nothing to do.
  expect(history.filter(({ _mid }) => _mid)).toHaveLength(3);
  expect(nameMessages(history, clock)).toBe(false);
  // The last one was said while the names of the others were being stored.
  expect(await shareableMsgs([...history, said('Más')])).toEqual(sent);
});

test.each([
  ['Mira', 'Mira\n[archivos adjuntos en el equipo del otro usuario]'],
  ['', '\n[archivos adjuntos en el equipo del otro usuario]'],
])('no path of an attached file travels, whatever its name: "%s"', async (text, content) => {
  const attachments = [
    { name: 'foto [1].png', path: '/casa/ana/foto [1].png' },
    { name: 'b', path: '/otra/parte' },
  ];
  // The note alone, to prove below that it does hold a path; otherwise the case could pass with
  // nothing to hide.
  const note = contentWith('', attachments);
  // Renamed folders, and the notes of older versions.
  const old = `[El usuario ha adjuntado estos archivos:\n- /otra/foto [1].png\n- /otra/b]`;
  // The first message still has its attachments, so its note is rebuilt and cut off the end. The
  // second has none, and its note is found by its opening words.
  const messages = [said(contentWith(text, attachments), { attachments }), said(text && `${text}\n\n${old}`, {})];
  expect((await travels(messages)).map((message) => message.content)).toEqual([content, text && content]);
  expect(note).toContain('/otra/parte');
});

test('of a long chat the newest messages travel, and the oldest are left out a quarter at a time', async () => {
  // The limit on number keeps the last 1200 of 1500, from "300" to "1499".
  const long = Array.from({ length: 1500 }, (_, at) => said(`${at}`));
  expect((await travels(long)).map(({ content }) => content)).toEqual(long.slice(-1200).map(({ content }) => content));

  const heavy = Array.from({ length: 1200 }, (_, at) => said(`${at}`.padEnd((2 * SHARE_MAX_BYTES) / 1200, 'ñ')));
  const sent = await travels(heavy);
  // Each round drops a quarter, rounded up: 1200 leaves 900, then 675, then 506, the first count
  // that fits. Size is counted in characters, so "ñ" counts once.
  expect(sent).toHaveLength(1200 - 300 - 225 - 169);
  expect(JSON.stringify(sent).length).toBeLessThanOrEqual(SHARE_MAX_BYTES);
  // A single message travels even above the limit, because the cutting stops at one.
  expect(await travels([said('x'.repeat(2 * SHARE_MAX_BYTES))])).toHaveLength(1);
});

test('of equal messages without a time, the newest are those that have travelled', () => {
  const history = [said('Sigue'), said('Vale'), said('Sigue')];
  const theirs = ['Vale', 'Sigue'].map((content) => ({ _mid: content, role: 'user' as const, content, ts: 0 }));
  // Matching runs from the end and uses up each name: the last "Sigue" takes the only one for that
  // text, so the first stays nameless.
  expect(regainNames(history, theirs, String)).toBe(true);
  expect(history.map(({ _mid }) => _mid)).toEqual([undefined, 'Vale', 'Sigue']);
});

test('a message that changed in place travels as it is now', async () => {
  const message = said('Antes');
  await travels([message]);
  // Same object and same name, but the content differs from what was remembered, so it is prepared
  // anew.
  message.content = 'Después';
  expect((await travels([message]))[0]?.content).toBe('Después');
});
