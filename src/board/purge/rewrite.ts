// Changes a JSON text only where a value changed: spacing, escapes and the other cards' snapshots stay byte for byte.
import { attempt } from '../../base/answer.ts';
import { type Fields, isRecord } from '../../base/json.ts';
import { type Entry, type Span, scanJson } from './json-spans.ts';

/**
 * Cleans what no parser shows: the earlier values of a repeated key. A parser drops them, but their bytes are there and
 * may hold a purged card.
 */
export interface Cleaner {
  namesPurged(text: string): boolean;
  /** Empties the snapshots in a record, in place, and answers how many. */
  limpia(carrier: Fields): number;
}

/** A stretch of the text and the value that it is to hold. */
type Goal = [span: Span, value: unknown];

function valuesOf(entries: Entry[], name: string): unknown[] {
  const values = entries.filter(([key]) => key === name).map(([, span]) => span.value);
  return values.length ? values : [undefined];
}

function hiddenGoals(entries: Entry[], shown: Record<string, Span>, { limpia }: Cleaner): Goal[] {
  const cards = valuesOf(entries, 'kbCard');
  const tasks = valuesOf(entries, '_ownedCardIds');

  function cleaned(key: string, { value }: Span): unknown {
    const carrier: Fields = { [key]: value };
    // Whose snapshot this is may be said by any of the repeated neighbours.
    const changesIn = (kbCard: unknown, _ownedCardIds: unknown) =>
      limpia(Object.assign(carrier, { kbCard, _ownedCardIds })) > 0;
    if (key === 'kbCardSnap') cards.some((card) => tasks.some((task) => changesIn(card, task)));
    else limpia(carrier);
    return carrier[key];
  }

  return entries.filter(([key, span]) => shown[key] !== span).map(([key, span]) => [span, cleaned(key, span)]);
}

/** The goals one level down; nothing when the value has another shape than the text. */
function innerGoals([span, value]: Goal, cleaner?: Cleaner): Goal[] | undefined {
  const { items, entries } = span;
  if (items) {
    if (!Array.isArray(value) || value.length !== items.length) return undefined;
    return items.map((item, at) => [item, value[at]]);
  }
  if (!entries) return span.value === value ? [] : undefined;
  if (!isRecord(value)) return undefined;
  const shown = Object.fromEntries(entries);
  const fields = Object.entries(shown);
  const keys = Object.keys(value);
  if (keys.length !== fields.length || fields.some(([key], at) => key !== keys[at])) return undefined;
  const goals = fields.map(([key, field]): Goal => [field, value[key]]);
  const hides = span.marked && entries.length > fields.length;
  return cleaner && hides ? goals.concat(hiddenGoals(entries, shown, cleaner)) : goals;
}

/** The smallest stretches that differ from `value`, in the order of the text. They never overlap. */
function differences(text: string, value: unknown, cleaner?: Cleaner): Goal[] {
  const root = scanJson(text, cleaner?.namesPurged ?? (() => false));
  if (!root) throw new SyntaxError('The text holds no value');
  const found: Goal[] = [];
  const pending: Goal[] = [[root, value]];
  for (let goal = pending.pop(); goal; goal = pending.pop()) {
    const inner = innerGoals(goal, cleaner);
    if (!inner) found.push(goal);
    else for (const next of inner) pending.push(next);
  }
  return found.sort(([a], [b]) => a.start - b.start);
}

/** `text`, which parses, patched to read back as `nuevo`. Every doubt gives undefined. */
export function reescribeMinimo(text: string, nuevo: unknown, cleaner?: Cleaner): string | undefined {
  return attempt(() => {
    let patched = '';
    let copied = 0;
    for (const [{ start, end }, value] of differences(text, nuevo, cleaner)) {
      patched += text.slice(copied, start) + JSON.stringify(value);
      copied = end;
    }
    patched += text.slice(copied);
    return patched === text || differences(patched, nuevo).length === 0 ? patched : undefined;
  });
}
