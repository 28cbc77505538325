import { expect, test } from 'vitest';
import { directive } from '../../../test/agent-world.ts';
import { manualClock } from '../../../test/clock.ts';
import { storedLoop } from '../../../test/loops.ts';
import { openOwnChat } from '../../../test/own-chat.ts';
import { memoryStorage, type Scripted } from '../../../test/runner.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import { parseJson } from '../../base/json.ts';
import { type KeyValueStorage, readStored } from '../../base/storage.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { replaceOutsideCode } from '../../outcome/visible.ts';
import { contentWith } from '../../turns/attachment-note.ts';
import { STEER_REASON } from '../../turns/runner/queue/waiting.ts';
import { buildLoopsAgentContext } from './context.ts';
import { doneLineOf, loopChatDone } from './done-line.ts';
import { storedLoopChat } from './host.ts';
import { forgetOld } from './messages.ts';
import { addReport } from './reports.ts';

/** Opens the loop agent's chat with the real judgement of replies. */
const openAgent = (disk: KeyValueStorage = memoryStorage(), clock = manualClock(), runner: Scripted = {}) =>
  openOwnChat({ disk, clock, stored: storedLoopChat, directives: ['loop_create'], runner: { outcome: {}, ...runner } });

const report = (content: string): ChatMessage => ({ role: 'assistant', content, ts: 1, _aviso: true });

const storedIn = (disk: KeyValueStorage) => parseJson(readStored(disk, 'loopChatHistory')) as ChatMessage[];

test('reports come between, and each request is still answered once, also after a restart', async () => {
  const disk = memoryStorage();
  const first = openAgent(disk);
  await first.say('Vigila la web');
  addReport(first.history, report('Docs'));
  first.chat.host.save();
  await first.say('Y el correo');

  const next = openAgent(disk, manualClock(first.clock.now() + MINUTE));
  addReport(next.history, report('Tienda'));
  await next.resume();
  // To its agent, a chat that ended on a report would look answered.
  expect(next.asked[0]?.request.messages?.map(({ content }) => content)).toEqual(['Docs', 'Tienda', 'Vigila la web']);
  await next.asked[0]?.answer('La vigilo cada hora.');
  addReport(next.history, report('Blog'));
  await next.clock.advance(MINUTE);
  await next.asked[1]?.answer('También el correo.');
  await next.clock.advance(MINUTE);
  expect([next.said(), next.asked.length]).toEqual([
    ['Vigila la web', 'La vigilo cada hora.', 'Y el correo', 'También el correo.'],
    2,
  ]);
});

test.each(['while it works', 'after a stop'])('what is said %s does not wait anew at the next start', async (when) => {
  const { say, asked, chat, runner, clock, storage } = openAgent();
  await say('Vigila la web');
  if (when === 'after a stop') {
    await asked[0]?.fail('Process exited with code 137');
    runner.stops.markUserStopped(chat.host);
  }
  await say('Y el correo');
  const [waiting] = chat.panel.queue;
  if (waiting) runner.queue.steerNow(chat.host, waiting.msg);
  await asked[0]?.answer('', { aborted: true, abortReason: STEER_REASON });
  await clock.advance(MINUTE);
  expect(asked.length).toBe(2);

  const next = openAgent(storage);
  expect(next.runner.queue.devuelveLoteViejo(next.history, '__loops__')).toBe(false);
  expect(next.said()).toEqual(['Vigila la web', 'Y el correo']);
});

test('after a night of cuts its agent reads of them once, below the reports of that night', async () => {
  const { say, asked, clock, history } = openAgent();
  await say('Vigila la web');
  for (const name of ['Docs', 'Tienda', 'Blog']) {
    await asked.at(-1)?.fail('Process exited with code 137');
    addReport(history, report(name));
    await clock.advance(HOUR);
  }
  const read = asked[3]?.request.messages?.map(({ content }) => content.split(' ', 2).join(' '));
  expect(read).toEqual(['Docs', 'Tienda', 'Blog', 'Vigila la', '↻ Process', '[El intento']);
});

test('below a request that the user has stopped, reports go on in their order', async () => {
  const { say, asked, chat, runner, history } = openAgent();
  await say('Vigila la web');
  await asked[0]?.fail('Process exited with code 137');
  runner.stops.markUserStopped(chat.host);
  for (const name of ['Docs', 'Tienda']) addReport(history, report(name));
  const shown = history.filter(({ _hidden }) => !_hidden);
  expect(shown.map(({ content }) => content)).toEqual(['Vigila la web', 'Docs', 'Tienda']);
});

test('it creates loops, and whatever else it orders is taken out and told as not done', async () => {
  const given: string[] = [];
  const taking = (name: string) => ({
    names: [name],
    run: (text: string) => {
      given.push(name);
      return replaceOutsideCode(text, new RegExp(`@@ZUV:${name}:[^@]*@@`, 'g'), () => '');
    },
  });
  const directives = ['kanban_add', 'loop_create', 'rule_add'].map(taking);
  const { say, asked, clock, history } = openAgent(undefined, undefined, { directives });
  await say('Vigila la web');
  await asked[0]?.answer(
    `Creado.\n${directive('kanban_add', 'eA')}\n${directive('loop_create', 'eA')}\n${directive('rule_add', 'eA')}`,
  );
  await clock.advance(MINUTE);
  expect(given).toEqual(['loop_create']);
  const reply = history.findLast(({ role, _hidden }) => role === 'assistant' && !_hidden);
  expect([reply?.content, reply?.appActions]).toEqual([
    'Creado.',
    ['⚠ kanban_add: this could not be carried out', '⚠ rule_add: this could not be carried out'],
  ]);
});

test('after weeks of reports the chat holds the last ones, and all that was said', () => {
  const disk = memoryStorage();
  const { history, chat } = openAgent(disk);
  const say = (role: ChatMessage['role'], content: string) => history.push({ role, content });
  say('user', 'Vigila');
  for (let at = 0; at < 250; at++) say('assistant', `Más ${at}`);
  for (let pass = 0; pass < 2000; pass++) {
    addReport(history, report(`Pasada ${pass}`));
    forgetOld(history);
  }
  chat.host.save();
  const texts = history.map(({ content }) => content);
  expect([texts.length, texts[0], texts[251], texts.at(-1)]).toEqual([451, 'Vigila', 'Pasada 1800', 'Pasada 1999']);
  expect(storedIn(disk)).toEqual(history);
});

test('what it has done shows until its next task begins', async () => {
  const disk = memoryStorage();
  const { say, asked, clock } = openAgent(disk);
  await say('Vigila la web de la tienda cada hora, por favor');
  await asked[0]?.answer('La web de la tienda responde bien.');
  await clock.advance(MINUTE);
  expect(loopChatDone(disk)).toEqual({
    text: 'Bucles: Vigila la web de la tienda cada hora,…',
    rk: expect.stringMatching(/^loops\|/),
  });
  await say('¿Y ahora?');
  expect(loopChatDone(disk)).toBeNull();

  const attachments = [{ name: 'captura.png', path: '/data/captura.png' }];
  const picture: ChatMessage = { role: 'user', content: contentWith('', attachments), text: '', attachments };
  expect(doneLineOf([picture], clock).text).toBe('Bucles: captura.png');
});

test('its context lists every loop', () => {
  const loops = [
    storedLoop(),
    storedLoop({
      name: 'Web',
      mode: 'inf',
      enabled: false,
      type: 'learning',
      skills: ['a', 'b'],
      folder: '/data/uno',
      lastRunAt: 1,
      lastError: `Caída\n${'x'.repeat(5000)}`,
      lastResult: 'uno '.repeat(21),
    }),
  ];
  const lines = buildLoopsAgentContext(loops, 3 * MINUTE).split('\n');
  expect(lines.slice(5, 8)).toEqual([
    '· "Docs" [ON, cada 30 min, tipo stateless] última pasada: nunca',
    `· "Web" [OFF, infinito, tipo learning, skills: a/b, carpeta: /data/uno] última pasada: 3m ago · error: Caída ${'x'.repeat(294)} · ${'uno '.repeat(20).trim()}…`,
    '',
  ]);
  expect(buildLoopsAgentContext([], 0)).toContain('\n(no hay bucles)\n');
});
