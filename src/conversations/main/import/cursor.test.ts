/*
 * Runs the Cursor import through `cursor:scan` and `cursor:import` against databases that the real
 * `sqlite3` program builds. `inserts` and `chats` turn values into SQL, and `database` feeds that
 * to the program to create a `state.vscdb` below the home folder. The last test puts shell scripts
 * in the program's place to play its failures, so it has to build its database first.
 */
import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { CursorChat } from '../../imported.ts';
import { registerImport } from './index.ts';
import { waits } from './waits.ts';

const ON_MACOS = 'Library/Application Support/Cursor/User';
const ON_LINUX = '.config/Cursor/User';

/**
 * Types alternate from 1, the user, to 2, the assistant: three texts get 1, 2, 1.
 */
const bubbles = (...texts: string[]) => texts.map((text, index) => ({ type: 1 + (index % 2), text }));

/**
 * Makes a table and its rows in one transaction. The line break at the end lets two results be
 * joined into one script. Keys are not escaped, so they must not hold a single quote.
 */
function inserts(table: string, rows: [key: string, value: unknown][]): string {
  const sqlOf = (value: unknown) => {
    if (value === null) return 'NULL';
    // Has to come before the JSON case, which would store a description of the buffer instead of
    // its bytes.
    if (Buffer.isBuffer(value)) return `x'${value.toString('hex')}'`;
    return `'${(typeof value === 'string' ? value : JSON.stringify(value)).replaceAll("'", "''")}'`;
  };
  const values = rows.map(([key, value]) => `INSERT INTO ${table} VALUES ('${key}', ${sqlOf(value)});`);
  return [`BEGIN; CREATE TABLE ${table} (key TEXT, value BLOB);`, ...values, 'COMMIT;\n'].join('\n');
}

/**
 * The row key is only the position; a chat's id comes from `composerId` in the value.
 */
const chats = (...values: unknown[]) =>
  inserts(
    'cursorDiskKV',
    values.map((value, index) => [`composerData:${index}`, value]),
  );

function setUp() {
  const context = testContext();
  const { world } = context;
  registerImport(context, { importaSkillsAGlobal() {} });
  return {
    ...context,
    database(folder: string, sql: string) {
      const file = join(world.home, folder, 'state.vscdb');
      fs.mkdirSync(dirname(file), { recursive: true });
      execFileSync('sqlite3', [file], { input: sql, env: world.env });
      return file;
    },
    replaceSqlite(script: string) {
      fs.writeFileSync(join(world.folder, 'bin', 'sqlite3'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    },
  };
}

test.each([ON_MACOS, ON_LINUX])('chats under %s come once each, named and newest first', async (user) => {
  const { invoke, database } = setUp();
  expect(await invoke('cursor:scan')).toEqual([]);
  // The fourth chat has no id, so it gets the path of the database and its creation time, 3. Its
  // summary is no text, so its first message names it. `silent` has no message with text and stays
  // out, as do the broken and the null row.
  const global = database(
    `${user}/globalStorage`,
    chats(
      { composerId: 'twice', name: 'own', createdAt: 1, conversation: bubbles('short') },
      { composerId: '__proto__', name: ' First \n one ', createdAt: 5, conversation: bubbles('a') },
      { composerId: 'summed', latestConversationSummary: 'Summary', createdAt: 4, conversation: bubbles('a') },
      { latestConversationSummary: { summary: {} }, createdAt: 3, conversation: bubbles('😀  '.repeat(99)) },
      Buffer.from(JSON.stringify({ composerId: 'blob', conversation: bubbles('año') })),
      { composerId: 'silent', conversation: [{ type: 1, text: ' ' }, null, { text: 7 }] },
      '{broken',
      null,
    ),
  );
  // `twice` has two messages here against one in the global database, so this variant wins.
  // `__proto__` has one in both, and the global one, read first, stays. `Renamed` beats `Older`
  // because the headers are read second. The quotes in the folder name test that the path reaches
  // the program intact.
  database(
    `${user}/workspaceStorage/it's "a"`,
    inserts('ItemTable', [
      [
        'composer.composerHeaders',
        { allComposers: [{ composerId: 'twice', name: 'Renamed' }, { composerId: 'blob' }] },
      ],
      ['composer.composerData', { allComposers: [{ composerId: 'twice', name: 'Older' }] }],
    ]) +
      chats(
        { composerId: 'twice', createdAt: 2, lastUpdatedAt: 9, conversation: bubbles(' "ask"\n{} ', 'answer', '') },
        { composerId: '__proto__', name: 'Tie', createdAt: 5, conversation: bubbles('b') },
      ),
  );
  // The file exists and is therefore queried, but it must not spoil the chats of the others.
  fs.writeFileSync(database(`${user}/workspaceStorage/damaged`, chats()), 'not a database, whatever its name says');

  // Sorted by creation time: 5, 4, 3, 2 and, for want of one, 0. The long name has 25 × 3 + 2 = 77
  // code units and the ellipsis; one more space and emoji would make 81, over the limit of 80.
  expect(await invoke('cursor:scan')).toEqual([
    { id: '__proto__', name: 'First one', msgs: 1 },
    { id: 'summed', name: 'Summary', msgs: 1 },
    { id: `${global}:3`, name: `${'😀 '.repeat(25)}😀…`, msgs: 1 },
    { id: 'twice', name: 'Renamed', msgs: 2 },
    { id: 'blob', name: 'año', msgs: 1 },
  ]);
  // The answer keeps the newest first, whatever order was asked for. `summed` has no time of
  // change, so its creation time, 4, stands in.
  expect(await invoke('cursor:import', ['twice', 'summed', 'unknown'])).toEqual([
    { id: 'summed', name: 'Summary', updatedAt: 4, messages: [{ role: 'user', content: 'a' }] },
    {
      id: 'twice',
      name: 'Renamed',
      updatedAt: 9,
      messages: [
        { role: 'user', content: '"ask"\n{}' },
        { role: 'assistant', content: 'answer' },
      ],
    },
  ]);
});

test('messages that have rows of their own come in the order of their chat', async () => {
  const { invoke, database } = setUp();
  // `b` comes before `a` here but after it in the table. The other three add nothing: no row,
  // broken JSON, no text.
  const listed = ['b', 'gone', 'a', 'broken', 'silent'].map((bubbleId) => ({ bubbleId }));
  database(
    `${ON_LINUX}/globalStorage`,
    inserts('cursorDiskKV', [
      ['bubbleId:k:a', { type: 2, text: 'Hecho «ya»', context: { files: ['a.ts'] } }],
      ['bubbleId:k:b', Buffer.from(JSON.stringify({ type: 1, text: "Arregla\n'esto'" }))],
      ['bubbleId:k:broken', '{broken'],
      ['bubbleId:k:silent', { type: 2 }],
      ['bubbleId:other:a', { type: 1, text: 'no' }],
      ['composerData:k', { composerId: 'k', conversation: [], fullConversationHeadersOnly: listed }],
    ]),
  );
  expect(await invoke('cursor:scan')).toEqual([{ id: 'k', name: "Arregla 'esto'", msgs: 2 }]);
  expect(await invoke('cursor:import', ['k'])).toMatchObject([
    {
      messages: [
        { role: 'user', content: "Arregla\n'esto'" },
        { role: 'assistant', content: 'Hecho «ya»' },
      ],
    },
  ]);
});

test('rows far longer than a pipe holds arrive unharmed', async () => {
  const { invoke, database } = setUp();
  const ids = Array.from({ length: 20 }, (_, index) => `chat${index}`);
  // Nine bytes repeated 50,000 times make 450,000 a chat before escaping. Quotes and line breaks
  // are escaped twice on the way, as the output is JSON that holds JSON.
  const text = '€"\n😀'.repeat(50_000);
  database(
    `${ON_LINUX}/globalStorage`,
    chats(...ids.map((composerId) => ({ composerId, conversation: bubbles(text) }))),
  );
  const imported = (await invoke('cursor:import', ids)) as CursorChat[];
  // No chat has a creation time, so all tie at 0 and the sort leaves them in the order they were
  // read.
  expect(imported.filter(({ messages }) => messages[0]?.content === text).map(({ id }) => id)).toEqual(ids);
}, 60_000);

test('a program that fails after printing, hangs or is missing contributes nothing', async () => {
  const { invoke, database, replaceSqlite, world, clock } = setUp();
  const chat = { composerId: 'a', conversation: bubbles('a') };
  database(`${ON_LINUX}/globalStorage`, chats(chat));
  // Imitates the program's JSON list with one row. The shell's single quotes hold it together, so
  // the chat must not contain any.
  const print = `printf '%s\\n' '${JSON.stringify([{ value: JSON.stringify(chat) }])}'`;
  // Without `-readonly` as the first argument this prints nothing and fails.
  replaceSqlite(`[ "$1" = -readonly ] && ${print}`);
  expect(await invoke('cursor:scan')).toHaveLength(1);
  // The output is complete and valid; the exit code alone must discard it.
  replaceSqlite(`${print}; exit 5`);
  expect(await invoke('cursor:scan')).toEqual([]);

  const pidFile = join(world.folder, 'pid');
  // An empty file reads as 0, so the poll below waits until the script has noted its process.
  fs.writeFileSync(pidFile, '');
  const pid = () => Number(fs.readFileSync(pidFile, 'utf8'));
  // `$4` is the query. The colon keeps the queries for names from matching, so only the one for
  // chats hangs. `exec` gives `sleep` the noted process id, which makes it the process to be
  // killed.
  replaceSqlite(`${print}; case "$4" in *composerData:*) echo $$ > '${pidFile}'; exec sleep 600;; esac`);
  const answer = invoke('cursor:scan');
  // Once the process has noted its id, its time limit is already set; advancing the clock sooner
  // could miss it.
  await expect.poll(pid).toBeGreaterThan(0);
  await clock.advance(waits.sqliteQuery);
  expect(await answer).toEqual([]);
  await expect.poll(() => isRunning(pid())).toBe(false);

  // The home folder holds no `sqlite3`, so the program cannot be started.
  world.env.PATH = world.home;
  expect(await invoke('cursor:import', ['a'])).toEqual([]);
}, 30_000);
