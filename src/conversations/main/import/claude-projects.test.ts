/*
 * Drives the import of transcripts through the channels `import:scan` and `import:run`, on real
 * files. A test calls `setUp`, writes transcripts below `.claude/projects` in the home folder of
 * its context, and then compares what the channels answer. The files have to be written before the
 * call, as a scan or run reads the folder anew. The sizes of many fixtures are chosen against the
 * limits in `transcript.ts`, so changing those limits can empty a test of its meaning.
 */
import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { MiB } from '../../../base/sizes.ts';
import type { ImportedProject } from '../../imported.ts';
import { registerImport } from './index.ts';

/**
 * `more` is spread last, so it adds fields beside the message, such as `cwd` or `entrypoint`.
 */
const said = (type: string, content: unknown, more = {}) => ({ type, message: { content }, ...more });

/**
 * Only the code under test gets `disk`; `write` uses the real file system, so an injected fault
 * hits reading alone.
 */
function setUp(disk = fs) {
  const context = testContext({ services: { fs: disk } });
  registerImport(context, { importaSkillsAGlobal() {} });
  const projects = join(context.world.home, '.claude', 'projects');
  return {
    projects,
    scan: () => context.invoke('import:scan'),
    run: async (...folders: string[]) =>
      ((await context.invoke('import:run', { folders })) as { projects: ImportedProject[] }).projects,
    write(path: string, lines: unknown[]) {
      const file = join(projects, path);
      fs.mkdirSync(dirname(file), { recursive: true });
      // Strings go in as they are, which lets a test write broken JSON. No line break follows the
      // last line.
      fs.writeFileSync(file, lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line))).join('\n'));
      return file;
    },
  };
}

test('a scan offers the real folders that hold transcripts, by the name of their working folder', async () => {
  const { projects, scan, write } = setUp();
  expect(await scan()).toEqual({ available: false, projects: [] });

  write('-a/1.jsonl', [...Array(200).fill({ cwd: '' }), { cwd: '/too/late' }]);
  write('-a/2.jsonl', ['{broken', { cwd: '/code/Zebra' }, { cwd: '/code/other' }]);
  // A directory stays out despite its ending, which keeps `-a` at two sessions.
  write('-a/folder.jsonl/inner.jsonl', [{}]);
  write('-b/1.jsonl', [{ cwd: '/code/árbol/' }]);
  // The line is longer than the larger look of 512 KiB, so its JSON is cut and yields no `cwd`.
  // The folder's own name steps in.
  write('nameless/1.jsonl', [{ cwd: '/cut/off', text: 'x'.repeat(MiB) }]);
  write('empty/notes.txt', ['x']);
  // Followed, the link would offer the two sessions of `-a` a second time.
  fs.symlinkSync(join(projects, '-a'), join(projects, 'link'));
  expect(await scan()).toEqual({
    available: true,
    projects: [
      { folder: '-b', name: 'árbol', cwd: '/code/árbol/', sessions: 1 },
      { folder: 'nameless', name: 'nameless', cwd: '', sessions: 1 },
      { folder: '-a', name: 'Zebra', cwd: '/code/Zebra', sessions: 2 },
    ],
  });
});

test('a session is its spoken messages, its last tab title and its latest time', async () => {
  const { run, write } = setUp();
  const text = (value: unknown) => ({ type: 'text', text: value });
  // The latest time comes from the `summary` line, though its text is not taken; month 2 in
  // `Date.UTC` is March. The unreadable time `never` counts as 0 and so cannot lower it. Of the
  // assistant's blocks only `one` and `two ` are text with content, joined by a line break and
  // trimmed.
  write('shop/1.jsonl', [
    { type: 'custom-title', customTitle: 'First' },
    said('user', '  hola  ', { cwd: '/code/shop', timestamp: '2026-01-01T00:00:00Z' }),
    { type: 'summary', message: { content: 'no' }, timestamp: '2026-03-01T00:00:00Z' },
    said('assistant', [{ type: 'thinking', text: 'no' }, text('one'), text(''), null, text(5), text('two ')]),
    said('user', [{ type: 'tool_result', content: 'no' }], { timestamp: 'never' }),
    'null',
    '{"type":"user","message":{"content":"torn',
    { type: 'custom-title', customTitle: ' Last ', timestamp: '2026-02-01T00:00:00Z' },
  ]);
  // A session of tool calls alone has no messages, so `shop` arrives with one session.
  write('shop/2.jsonl', [said('assistant', [{ type: 'tool_use', name: 'Bash' }])]);
  write('blog/1.jsonl', [said('user', 'untimed')]);
  expect(await run('shop', 'blog')).toEqual([
    {
      name: 'shop',
      cwd: '/code/shop',
      sessions: [
        {
          title: 'Last',
          updatedAt: Date.UTC(2026, 2, 1),
          messages: [
            { role: 'user', content: 'hola' },
            { role: 'assistant', content: 'one\ntwo' },
          ],
        },
      ],
    },
    {
      name: 'blog',
      cwd: '',
      sessions: [{ title: '', updatedAt: 0, messages: [{ role: 'user', content: 'untimed' }] }],
    },
  ]);
});

test('what no user wrote is neither offered nor imported', async () => {
  const { scan, run, write } = setUp();
  const asked = said('user', 'User: hola', { cwd: '/home/me', entrypoint: 'sdk-cli' });
  // The line without a `cwd` is passed over, and the next one decides. As this is the only
  // transcript in `home`, the whole project disappears.
  write('home/1.jsonl', [{ type: 'queue-operation' }, asked]);
  write('shop/1.jsonl', [asked]);
  // One summary is known by its opening words, the other by its flag. Both are dropped because
  // `hola` stands before them.
  write('shop/2.jsonl', [
    said('user', 'hola', { cwd: '/code/shop', entrypoint: 'cli' }),
    said('user', 'Search the shop', { isSidechain: true }),
    said('assistant', 'Found', { isSidechain: true }),
    said('user', 'This session is being continued from a previous conversation that ran out of context.'),
    said('user', 'Summary', { isCompactSummary: true }),
    said('assistant', 'Hecho'),
  ]);
  // Its content looks like a chat; only the start of its name keeps it out.
  write('shop/agent-1a2b.jsonl', [said('user', 'Search the shop')]);
  expect(await scan()).toMatchObject({ projects: [{ folder: 'shop', cwd: '/code/shop', sessions: 1 }] });
  const [shop, ...others] = await run('home', 'shop');
  expect(others).toEqual([]);
  expect(shop?.sessions.map(({ messages }) => messages.map(({ content }) => content))).toEqual([['hola', 'Hecho']]);
});

test('a chat that a program began, or that only its summary remembers, is whole', async () => {
  const { scan, run, write } = setUp();
  const summary = 'This session is being continued from a previous conversation that ran out of context.';
  // The answer has 35,000 characters, so the first look at the end, 16 KiB, starts inside it and
  // finds no entrypoint in the snapshot line. The second look, 512 KiB, covers the file and finds
  // `cli`.
  write('shop/1.jsonl', [
    said('user', 'Revisa', { cwd: '/code/shop', entrypoint: 'sdk-cli' }),
    said('user', 'Sigue', { cwd: '/code/shop', entrypoint: 'cli' }),
    said('assistant', 'Hecho. '.repeat(5000), { cwd: '/code/shop', entrypoint: 'cli' }),
    { type: 'file-history-snapshot' },
  ]);
  // Here the summary is the first message, so it stays.
  write('shop/2.jsonl', [said('user', summary, { isCompactSummary: true }), said('assistant', 'Hecho')]);
  expect(await scan()).toMatchObject({ projects: [{ sessions: 2 }] });
  const [shop] = await run('shop');
  expect(shop?.sessions.map(({ messages }) => messages.map(({ content }) => content))).toEqual([
    ['Revisa', 'Sigue', expect.stringMatching('Hecho')],
    [summary, 'Hecho'],
  ]);
});

test('a chat that the user went on with is offered also when it ends in a picture', async () => {
  const { scan, write } = setUp();
  // A line of over 1 MiB hides its entrypoint from both looks at the end, and the session then
  // counts as a chat.
  const picture = [{ type: 'image', source: { data: 'x'.repeat(MiB) } }];
  write('shop/1.jsonl', [
    said('user', 'Revisa', { cwd: '/code/shop', entrypoint: 'sdk-cli' }),
    said('user', picture, { cwd: '/code/shop', entrypoint: 'cli' }),
  ]);
  expect(await scan()).toMatchObject({ projects: [{ sessions: 1 }] });
});

test('no name leads out of the projects folder', async () => {
  const { projects, run, write } = setUp();
  // Each path holds a message that would show up if one of the names below were followed there.
  for (const path of ['1.jsonl', '../1.jsonl', '../out/1.jsonl', 'a/b/1.jsonl']) write(path, [said('user', 'x')]);
  fs.symlinkSync(join(projects, '../out'), join(projects, 'link'));
  // `a` is a real folder, but its only transcript lies one level deeper, so it has no chats.
  expect(await run('', '.', '..', '../out', 'a/b', 'link', join(projects, '../out'), 'missing', 'a')).toEqual([]);
});

test('a transcript that cannot be read to its end is left out, and the others arrive', async () => {
  let reads = 0;
  const { projects, run, write } = setUp(
    watchedFs(({ name, path }) => {
      // The counter rises only for reads of `2.jsonl`. At 128 KiB a chunk the file needs at least
      // nine, so the third read fails before its end.
      if (name === 'read' && path.endsWith('2.jsonl') && ++reads > 2) throw systemError('EIO');
    }),
  );
  write('shop/1.jsonl', [said('user', 'whole', { cwd: '/shop' })]);
  write('shop/2.jsonl', [said('user', 'half', { cwd: '/shop' }), said('user', 'x'.repeat(MiB))]);
  // The pipe gets past the listing, being no directory. Nobody writes to it, so an open that waits
  // for a writer would hang here.
  execFileSync('mkfifo', [join(projects, 'shop/3.jsonl')]);
  expect((await run('shop'))[0]?.sessions).toMatchObject([{ messages: [{ content: 'whole' }] }]);
});

test('of a huge transcript the last 48 MiB arrive unharmed, while the main loop keeps turning', async () => {
  const { run, write } = setUp();
  // Each line takes about 105,000 bytes, so 500 of them exceed 48 MiB. A `€` has three bytes,
  // which makes chunks end inside characters, and the index tells the texts apart.
  const texts = Array.from({ length: 500 }, (_, index) => `${index} ${'€'.repeat(35_000)}`);
  const lines = texts.map((text) => JSON.stringify(said('user', text)));
  write('shop/1.jsonl', lines);
  let size = 0;
  // Adds up sizes from the last line backwards, with one byte for each line break. It stops at
  // index 20, the first line that no longer fits whole, so 479 messages are expected.
  const cut = lines.findLastIndex((line) => {
    size += Buffer.byteLength(line) + 1;
    return size > 48 * MiB;
  });

  let turns = 0;
  // Each callback books the next, so the count rises once a turn of the loop. `next` has to follow
  // along, or `clearImmediate` would cancel a callback that has already run and the chain would go
  // on.
  let next = setImmediate(function turn() {
    turns++;
    next = setImmediate(turn);
  });
  const messages = (await run('shop'))[0]?.sessions[0]?.messages ?? [];
  clearImmediate(next);
  // Proves that the fixture exceeds the limit; otherwise nothing would be cut.
  expect(cut).toBeGreaterThan(0);
  expect(messages.length).toBe(texts.length - cut - 1);
  expect(messages.every(({ content }, index) => content === texts[cut + 1 + index])).toBe(true);
  // 48 MiB in chunks of 128 KiB make 384 pauses, so 100 leaves room for turns that are not
  // counted.
  expect(turns).toBeGreaterThan(100);
}, 60_000);
