export const USAGE_MARKER = '⟦USAGE_NOTE⟧';
export const STAMP_SEPARATOR = '␟';

export interface UsageNote {
  body: string;
  /** When it was posted, as a text; may be empty. */
  stamp: string;
}

/** Nothing for a text that is no usage notice. */
export function readUsageNote(text: string): UsageNote | undefined {
  if (!text.startsWith(USAGE_MARKER)) return undefined;
  const [body = '', ...rest] = text.slice(USAGE_MARKER.length).split(STAMP_SEPARATOR);
  return { body, stamp: rest.join(STAMP_SEPARATOR) };
}
