// Finds the snapshots of purged cards anywhere in stored chats, also inside JSON texts. The main process and the page
// both walk this way.
import { attempt } from '../../base/answer.ts';
import { type Fields, parseJson } from '../../base/json.ts';
import { type Purge, trata } from './carrier.ts';
import { reescribeMinimo } from './rewrite.ts';

/** What stands in these fields was written by the user or an agent: a snapshot pasted there is theirs to keep. */
export const TEXTO_USUARIO: ReadonlySet<string> = new Set(
  `text content title md html body prompt draft note notes description summary name raw markdown message msg input
  output answer question reply transcript`.split(/\s+/),
);

type Key = string | number;

const isUserText = (key: Key) => typeof key === 'string' && TEXTO_USUARIO.has(key);

export const SNAPSHOT_KEY = 'kbCardSnap';
const SHORTEST_BEARER = 25;

/** Undoes unicode escapes, however often the text was quoted. A run without one matches too, so none is read twice. */
function desc(text: string): string {
  if (!text.includes('\\u')) return text;
  return text.replace(/\\+(?:u([0-9a-fA-F]{4}))?/g, (run, code?: string) =>
    code ? String.fromCharCode(Number.parseInt(code, 16)) : run,
  );
}

function bearsSnapshot(text: string): boolean {
  if (text.length < SHORTEST_BEARER) return false;
  return text.includes(SNAPSHOT_KEY) || (/^\s*[[{]/.test(text) && desc(text).includes(SNAPSHOT_KEY));
}

function sangria(text: string): string | undefined {
  return /^[[{]\r?\n([ \t]+)/.exec(text)?.[1];
}

function createWalk(purge: Purge): (root: object) => number {
  const seen = new Set<object>();
  /** A list may be reached both ways, and only as a structure are its texts parsed. */
  const seenAsText = new Set<object>();

  function namesPurged(text: string): boolean {
    return desc(text)
      .split(/[\\"]+/)
      .some((piece) => purge.ids.has(piece));
  }

  /** Cleans the JSON text in a field. */
  function dentro(holder: Fields, key: Key, text: string): number {
    const value = parseJson(text);
    if (value === undefined) return 0;
    const changes = typeof value === 'object' && value ? recorre(value) : 0;
    if (!changes && !namesPurged(text)) return 0;
    // A walk of its own for each try, because the same carrier is offered again with other neighbours.
    const limpia = (carrier: Fields) => createWalk(purge)(carrier);
    const cleaned = reescribeMinimo(text, value, { namesPurged, limpia }) ?? JSON.stringify(value, null, sangria(text));
    if (cleaned === text) return 0;
    return Reflect.set(holder, key, cleaned) ? changes || 1 : 0;
  }

  /** Cleans all that `root` leads to. It keeps its own stack: a chat may be nested deeper than calls can go. */
  function recorre(root: object): number {
    const pending = [root];
    const pendingAsText: unknown[][] = [];
    let changes = 0;

    function reach(value: unknown, asText: boolean): void {
      if (typeof value !== 'object' || value === null) return;
      if (!asText || !Array.isArray(value)) pending.push(value);
      else if (!seenAsText.has(value)) {
        seenAsText.add(value);
        pendingAsText.push(value);
      }
    }

    function visit(holder: Fields): void {
      changes += attempt(() => trata(holder, purge)) ?? 0;
      for (const key of Array.isArray(holder) ? holder.keys() : Object.keys(holder)) {
        const value = holder[key];
        if (typeof value === 'object' && value) {
          // Most messages hold no record and so lead nowhere: noting them all would cost more than the walk.
          seen.add(holder);
          reach(value, isUserText(key));
        } else if (typeof value === 'string' && !isUserText(key) && bearsSnapshot(value)) {
          changes += attempt(() => dentro(holder, key, value)) ?? 0;
        }
      }
    }

    while (pending.length || pendingAsText.length) {
      for (const item of pendingAsText.pop() ?? []) reach(item, true);
      const holder = pending.pop();
      if (holder && !seen.has(holder)) visit(holder as Fields);
    }
    return changes;
  }

  return recorre;
}

/** Turns the snapshots of the cards `ids` into husks, in place, and answers the number of changes. */
export function purgaInstantaneas(
  convs: readonly unknown[],
  ids: ReadonlySet<string> | readonly string[],
  vivas?: Purge['vivas'],
  options?: Pick<Purge, 'inPlace'>,
): number {
  const purged: ReadonlySet<string> = ids instanceof Set ? ids : new Set(ids);
  return purged.size ? createWalk({ ids: purged, vivas, ...options })(convs) : 0;
}
