// Some programs quote a provider's whole answer in what they say of a failure.
import { isRecord, parseJson } from '../../base/json.ts';
import { errorCode, errorText } from './codex-events.ts';

export interface QuotedJson {
  /** What stands before it, such as "API Error: 400 ". */
  lead: string;
  /** The provider's own sentence; empty when there is none. */
  words: string;
  /** Its codes, joined. */
  codes: string;
}

/** Undefined when nothing in the text can be read as such an answer. */
export function quotedJson(text: string): QuotedJson | undefined {
  const start = text.indexOf('{');
  const quoted = start < 0 ? undefined : parseJson(text.slice(start, text.lastIndexOf('}') + 1));
  if (!isRecord(quoted)) return undefined;
  return { lead: text.slice(0, start), words: errorText(quoted), codes: errorCode(quoted) };
}
