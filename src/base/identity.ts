// A stored document carries a `docId`, which tells it from one that a sync client put in its place.
import { isRecord } from './json.ts';

export function docIdOf(document: unknown): string | undefined {
  return isRecord(document) && typeof document.docId === 'string' && document.docId ? document.docId : undefined;
}

/** Whether two documents are different ones. One without an identity is never told from another. */
export function docsDistintos(a: unknown, b: unknown): boolean {
  const [first, second] = [docIdOf(a), docIdOf(b)];
  return first !== undefined && second !== undefined && first !== second;
}
