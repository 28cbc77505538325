// What a reply says of its counted work and of its cards.
import type { ProgressReport } from '../../plans/records.ts';
import { protocolText, replaceOutsideCode } from '../visible.ts';

const DONE = /@@ZUV:kanban_done:\[?([A-Za-z0-9]+)\]?(?:(?=@@ZUV:)|@@)/g;
const REPORT = /@@ZUV:progreso:(?:\[([A-Za-z0-9]+)\]:)?([^@]*)(?:(?=@@ZUV:)|@@)/g;
const COUNT = /^\d+(?:[., \u00a0\u202f]\d+)*$/;

/** A reply's reports, by card id or task key. One that names nothing has the empty key. */
export type Reports = ReadonlyMap<string, ProgressReport>;

export interface Claims {
  /** The cards that the reply declares done, each once. */
  doneIds: string[];
  reports: Reports;
  /** The reply without those declarations. */
  text: string;
}

export const isCount = (value: number) => Number.isSafeInteger(value);

/** Reads a count. Every separator may stand between thousands, so there are no fractions: half a unit is not done. */
function countOf(written = ''): number {
  const digits = written.trim();
  const count = COUNT.test(digits) ? Number(digits.replace(/\D/g, '')) : Number.NaN;
  return isCount(count) ? count : Number.NaN;
}

function reportOf(body: string): ProgressReport {
  const [counts = '', titulo, ...note] = body.split('|');
  const [done, total, ...more] = counts.split('/');
  return {
    hechos: countOf(done),
    total: more.length === 0 ? countOf(total) : Number.NaN,
    ...(titulo !== undefined && { titulo }),
    ...(note.length > 0 && { nota: note.join('|') }),
  };
}

/** The later of two reports on one count. A reply that takes back what it has said of it says nothing. */
function latestOf(before: ProgressReport | undefined, next: ProgressReport): ProgressReport {
  const goesOn = !before || (next.hechos >= before.hechos && next.total === before.total);
  return goesOn ? next : { ...next, hechos: Number.NaN, total: Number.NaN };
}

export function claimsOf(reply: string): Claims {
  const protocol = protocolText(reply);
  const reports = new Map<string, ProgressReport>();
  for (const [, key = '', body = ''] of protocol.matchAll(REPORT)) {
    reports.set(key, latestOf(reports.get(key), reportOf(body)));
  }
  const doneIds = new Set(Array.from(protocol.matchAll(DONE), ([, id = '']) => id));
  return { doneIds: [...doneIds], reports, text: replaceOutsideCode(reply, DONE, '') };
}
