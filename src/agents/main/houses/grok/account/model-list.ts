/*
 * Turns the plain listing of the CLI into model entries: the rows with a star or a dash make the
 * list, and the line of the default marks one of them.
 */
import type { ModelEntry } from '../../../../../accounts/records.ts';

const DEFAULT = /^default model:\s*(\S+)\s*$/i;
const LISTED = /^\s*[*-]\s+(\S+)(\s+\(default\))?\s*$/;

/** The models in what `grok models` prints. */
export function parseModelsText(output: string): ModelEntry[] {
  const lines = output.split('\n');
  const first = (pattern: RegExp) => lines.flatMap((line) => pattern.exec(line)?.[1] ?? []);
  const [defaultModel] = first(DEFAULT);
  const listed = first(LISTED);
  // Without rows, the default alone makes a list of one.
  const models = listed.length > 0 || !defaultModel ? listed : [defaultModel];
  return [...new Set(models)].map((name) => ({ id: `grok:${name}`, name, default: name === defaultModel }));
}
