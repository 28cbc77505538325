import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const openPage = chatPages();

async function open() {
  const { page, api, inside } = await openPage({ panels: 0 });
  const scene = await inside.evaluateHandle((features) => {
    const panel = features.conversations.createPanel();
    return {
      ...features.chat,
      board: features.app.neighbours.board,
      panel,
      partsOf: (bubble: Element) => [...bubble.children].map(({ className }) => className),
      rows: () => [...panel.messages.children].map((row) => `${row.className}: ${row.textContent?.trim()}`),
    };
  });
  return { page, api, scene };
}

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';
const FILES = [
  { name: 'foto.HEIC', path: '/a/1' },
  { name: 'plan.pdf', path: '/a/2' },
];

test('a reply is cleaned, folded and rendered; the words of the user stay as typed', async () => {
  const { scene } = await open();
  const seen = await scene.evaluate(({ addMsg, appendWorkedTokenMeta, panel, partsOf }, files) => {
    const text = '**a** @@ZUV:x@@\n\n---\n\n**codex-review (NN-enforced)**\n\nlargo\nApproved';
    const reply = addMsg(panel, 'assistant', text, files, 'k1', undefined, Date.now());
    const worked = [appendWorkedTokenMeta(reply, panel)];
    worked.push(appendWorkedTokenMeta(reply, Object.assign(panel, { _trabajadoMs: 240_000 }), 1500));
    const typed = addMsg(panel, 'user', text, files, undefined, undefined, Date.now());
    return {
      parts: [reply, typed, addMsg(panel, 'user', '', files)].map(partsOf),
      reply: ['strong', 'blockquote', '.meta'].map((part) => reply.querySelector(part)?.textContent?.trim()),
      hidden: /ZUV|largo/.test(reply.textContent ?? ''),
      typed: typed.firstElementChild?.innerHTML === text,
      worked,
    };
  }, FILES);
  expect(seen).toEqual({
    parts: [['md', 'msg-ts', 'meta'], ['msg-text', 'att-row', 'msg-ts'], ['att-row']],
    reply: ['a', 'codex-review: Approved', '4m | 1.5k tokens'],
    hidden: false,
    typed: true,
    worked: ['', '4m'],
  });
});

test('hostile texts and fields of the wrong type add nothing and throw nothing', async () => {
  const { page, scene } = await open();
  const classes = await scene.evaluate(({ addMsg, panel }) => {
    const evil = '"><u onclick="x">';
    addMsg(panel, 'user', evil, [{ name: `${evil}.png`, path: evil }, null, { name: 7 }] as never);
    addMsg(panel, 'assistant', `⟦USAGE_NOTE⟧${evil}␟${evil}`);
    const odd = JSON.parse('{"toString":1,"valueOf":1}');
    return ['user', 'user queued'].map((role) => addMsg(panel, role as never, odd, odd, odd, odd, odd).className);
  });
  expect(classes).toEqual(['msg user', 'msg assistant']);
  expect(await page.locator('.messages :is(u, [onclick], .msg-ts)').count()).toBe(0);
});

test('replies land above the queue, notices and the user at the end, and a chat has one compaction box', async () => {
  const { scene } = await open();
  const rows = await scene.evaluate(({ addMsg, antesDeLaCola, panel, rows }) => {
    const box = addMsg(panel, 'user', '⟦COMPACT_NOTE⟧ [for the agent]');
    const first = addMsg(panel, 'user', 'q1');
    for (const row of [first, addMsg(panel, 'user', 'q2')]) row.classList.add('queued');
    addMsg(panel, 'assistant', 'r');
    antesDeLaCola(panel.messages, first);
    addMsg(panel, 'assistant', '⟦USAGE_NOTE⟧uno\ndos␟05 ene␟');
    addMsg(panel, 'assistant', '⟦USAGE_NOTE⟧sin hora');
    addMsg(panel, 'user', 'u');
    return [...rows(), addMsg(panel, 'assistant', '⟦COMPACT_NOTE⟧') === box];
  });
  expect(rows).toEqual([
    expect.stringMatching(/^compact-note: 🗜Chat compactado automáticamente — Los mensajes.*continuar\.$/),
    'msg assistant: r',
    'msg user queued: q1',
    'msg user queued: q2',
    'usage-note: ⏳05 ene␟ — uno\ndos',
    'usage-note: ⏳sin hora',
    'msg user: u',
    true,
  ]);
});

test('a card takes the whole bubble, also one that only the text names', async () => {
  const { scene } = await open();
  const seen = await scene.evaluate(({ addMsg, board, panel, partsOf }, files) => {
    const asked: unknown[] = [];
    board.parseKbTaskText = () => ({ id: 'old', title: 'T', body: 'B' });
    board.kbEmbedEl = (id, _snapshot, text) => {
      asked.push([id, text]);
      return id === 'gone' ? null : Object.assign(document.createElement('div'), { className: 'card' });
    };
    const bubbles = [
      addMsg(panel, 'user', 'x', files, 'k1'),
      addMsg(panel, 'user', '', files, 'gone'),
      addMsg(panel, 'user', 'Kanban board task — actually do it now: T'),
      addMsg(panel, 'user', 'Otra cosa'),
    ];
    return { asked, bubbles: bubbles.map((bubble) => [bubble.matches('.kb-embed-msg'), ...partsOf(bubble)]) };
  }, FILES);
  expect(seen.asked.at(-1)).toEqual(['old', 'Kanban board task — actually do it now: T']);
  expect(seen.bubbles).toEqual([
    [true, 'card'],
    [false, 'att-row'],
    [true, 'card'],
    [false, 'msg-text'],
  ]);
});

test('the list follows its end, unless the user scrolled away; their own message brings it back', async () => {
  const { scene } = await open();
  const places = await scene.evaluate(async ({ addMsg, panel }) => {
    const { messages } = panel;
    const frame = () => new Promise(requestAnimationFrame);
    async function placeAfter(step: () => unknown) {
      step();
      for (let count = 0; count < 3; count++) await frame();
      if (messages.scrollTop === 0) return 'top';
      return messages.scrollHeight - messages.scrollTop - messages.clientHeight < 1 ? 'end' : 'between';
    }
    const say = (role: 'user' | 'assistant') => addMsg(panel, role, 'línea\n\n'.repeat(40));
    return [
      await placeAfter(() => {
        say('assistant');
        // Between a scroll and its event, which then finds the list far from its end.
        void frame().then(() => say('assistant'));
      }),
      await placeAfter(() => {
        say('assistant');
        panel.stick = false;
        messages.scrollTop = 0;
      }),
      await placeAfter(() => say('assistant')),
      await placeAfter(() => say('user')),
      await placeAfter(() => addMsg(panel, 'assistant', '⟦USAGE_NOTE⟧aviso')),
    ];
  });
  expect(places).toEqual(['end', 'top', 'top', 'end', 'end']);
});

test('an image opens in the preview, which closes in three ways and gives the focus back', async () => {
  const { page, api, scene } = await open();
  await api.always('attachDataUrl', { ok: true, url: PIXEL });
  await scene.evaluate(({ addMsg, panel }, files) => void addMsg(panel, 'user', '', files), FILES);
  await page.waitForSelector(`.att-thumb[src="${PIXEL}"]`);
  const ways = [
    () => page.keyboard.press('Escape'),
    () => page.click('#previewClose'),
    () => page.click('#preview', { position: { x: 4, y: 4 } }),
  ];
  for (const close of ways) {
    await page.press('.att-item', 'Enter');
    await page.click('#previewImg');
    expect(await page.innerText('#preview:visible #previewName')).toBe('foto.HEIC');
    await close();
    expect([await page.isVisible('#preview'), await page.getAttribute('#previewImg', 'src')]).toEqual([false, null]);
    expect(await page.locator('.att-item:focus').count()).toBe(1);
  }
  expect(await api.calls('openPath')).toEqual([]);
});

test('any other file, and an image that cannot be shown, goes to the system; a refusal is told', async () => {
  const { page, api, scene } = await open();
  await scene.evaluate(({ addMsg, panel }, files) => void addMsg(panel, 'user', '', files), FILES);
  await api.fail('attachDataUrl', 'gone');
  await page.click('.att-file');
  for (const answer of [{ ok: false }, { ok: true, url: 'data:image/heic;base64,AAAA' }]) {
    await page.click('.att-item');
    await api.answer('attachDataUrl', answer);
  }
  await expect.poll(async () => (await api.calls('openPath')).map(([path]) => path)).toEqual(['/a/2', '/a/1', '/a/1']);
  expect(await page.getAttribute('.att-thumb', 'src')).toBe(null);
  await api.answer('openPath', { ok: false, error: 'No existe', path: '/a/2' });
  expect(await page.innerText('#toast:visible')).toContain('No existe');
});
