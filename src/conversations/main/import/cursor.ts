// Cursor's Composer chats. A chat's name often stands in another database than its messages.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { type Fields, recordsOf, textOf } from '../../../base/json.ts';
import type { Services } from '../../../base/main/services.ts';
import { shortened } from '../../../base/prose.ts';
import type { CursorChat, ImportedMessage } from '../../imported.ts';
import { queryValues } from './sqlite.ts';

/**
 * The order counts: names read later replace earlier ones, so the headers win.
 */
const NAME_KEYS = ['composer.composerData', 'composer.composerHeaders'];
const CHATS_QUERY = "SELECT value FROM cursorDiskKV WHERE key LIKE 'composerData:%'";
/** Gets the messages of newer chats, which only list them. Each has a row of its own, much larger than its text. */
const BUBBLES_QUERY = `
  SELECT json_object('key', key, 'type', json_extract(json, '$.type'), 'text', json_extract(json, '$.text')) AS value
  FROM (SELECT key, CAST(value AS TEXT) AS json FROM cursorDiskKV WHERE key >= 'bubbleId:' AND key < 'bubbleId;')
  WHERE json_valid(json)`;
/**
 * Messages of other types, or of none, count as the user's.
 */
const ASSISTANT_BUBBLE = 2;
const NAME_LENGTH = 80;

/**
 * The creation time serves the sorting and is dropped from the answer.
 */
interface Composer extends CursorChat {
  createdAt: number;
}

/** The paths of Cursor's databases, the global ones first. */
async function cursorStateDbs({ fs, folders }: Services): Promise<string[]> {
  // A set, so that databases are not read twice where both places are the same path.
  const places = new Set([join(folders.home, 'Library', 'Application Support'), folders.appData]);
  const users = [...places].map((place) => join(place, 'Cursor', 'User'));
  const storages = users.map((user) => join(user, 'globalStorage'));
  for (const parent of users.map((user) => join(user, 'workspaceStorage'))) {
    const names = (await attemptAsync(() => fs.promises.readdir(parent))) ?? [];
    // Sorted because `readdir` promises no order, and the order of databases decides which name or
    // equally long variant wins.
    storages.push(...names.sort().map((name) => join(parent, name)));
  }
  const databases: string[] = [];
  for (const file of storages.map((storage) => join(storage, 'state.vscdb'))) {
    if ((await attemptAsync(() => fs.promises.stat(file)))?.isFile()) databases.push(file);
  }
  return databases;
}

/**
 * Gives an empty name for what is no text, so that callers can fall back with `||`.
 */
const asName = (value: unknown) => shortened(textOf(value), NAME_LENGTH);

const timeOf = (value: unknown) => (typeof value === 'number' ? value : 0);

function namesIn({ allComposers }: Fields): [id: string, name: string][] {
  // Entries without a name are dropped, or they would hide the name that the chat itself carries.
  return recordsOf(allComposers)
    .map(({ composerId, name }): [string, string] => [textOf(composerId), asName(name)])
    .filter(([id, name]) => id && name);
}

/**
 * Texts that are blank after trimming make no message, so they do not count when variants are
 * compared.
 */
function messagesIn(conversation: unknown): ImportedMessage[] {
  return recordsOf(conversation).flatMap(({ type, text }) => {
    const content = textOf(text).trim();
    return content ? [{ role: type === ASSISTANT_BUBBLE ? 'assistant' : 'user', content }] : [];
  });
}

type Bubbles = ReadonlyMap<string, Fields>;

async function bubblesIn(services: Services, database: string): Promise<Bubbles> {
  const rows = await queryValues(services, database, BUBBLES_QUERY, (row) => [row]);
  return new Map(rows.map((row) => [textOf(row.key), row]));
}

function listedMessages({ composerId, fullConversationHeadersOnly }: Fields, bubbles: Bubbles): ImportedMessage[] {
  const headers = recordsOf(fullConversationHeadersOnly);
  // Follows the order of the headers, not of the rows. A listed message without a usable row gives
  // undefined and drops out.
  return messagesIn(headers.map(({ bubbleId }) => bubbles.get(`bubbleId:${composerId}:${bubbleId}`)));
}

function composersIn(database: string, stored: Fields, bubbles: Bubbles): Composer[] {
  const own = messagesIn(stored.conversation);
  // The chat's own messages come first; the list is used only when they yield no text, as with
  // `conversation: []`.
  const messages = own.length > 0 ? own : listedMessages(stored, bubbles);
  if (!messages[0]) return [];
  // Part of the id when the chat has none. Scan and import read the databases separately, so the
  // id must come out the same both times.
  const createdAt = timeOf(stored.createdAt);
  return [
    {
      id: textOf(stored.composerId) || `${database}:${createdAt}`,
      name: asName(stored.name) || asName(stored.latestConversationSummary) || asName(messages[0].content),
      createdAt,
      updatedAt: timeOf(stored.lastUpdatedAt) || createdAt,
      messages,
    },
  ];
}

/**
 * Reads all chats, the newest first. When one stands in several databases, the variant with the most messages counts.
 */
export async function readCursorComposers(services: Services): Promise<CursorChat[]> {
  // Maps, because ids are foreign data and one like `__proto__` would not work as a key of a plain
  // object.
  const names = new Map<string, string>();
  const chats = new Map<string, Composer>();
  for (const database of await cursorStateDbs(services)) {
    for (const key of NAME_KEYS) {
      const query = `SELECT value FROM ItemTable WHERE key='${key}'`;
      // A name from a later database replaces an earlier one, so a workspace's name beats a global
      // one.
      for (const [id, name] of await queryValues(services, database, query, namesIn)) names.set(id, name);
    }
    // Read once for each database, before its chats, which look up their listed messages in it.
    const bubbles = await bubblesIn(services, database);
    const chatsOf = (row: Fields) => composersIn(database, row, bubbles);
    for (const chat of await queryValues(services, database, CHATS_QUERY, chatsOf)) {
      // Two messages replace one, but one does not replace one: on a tie the database read first
      // keeps the chat.
      if (chat.messages.length > (chats.get(chat.id)?.messages.length ?? 0)) chats.set(chat.id, chat);
    }
  }
  // Names are put in only now, because a chat's name may stand in a database read after its
  // messages.
  return [...chats.values()]
    .sort((a, b) => b.createdAt - a.createdAt)
    .map(({ id, name, updatedAt, messages }) => ({ id, name: names.get(id) ?? name, updatedAt, messages }));
}
