// The snapshots of its limits that Codex writes into its session logs. There may be many thousands of logs, of any size.
import { basename, join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { type Fields, parseJson, recordOf, textOf } from '../../../base/json.ts';
import { pacing } from '../../../base/main/pace.ts';
import { scanTailLines } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { createQueue } from '../../../base/queue.ts';

const SESIONES_VIGENCIA_MS = 5000;
const NEWEST_LOGS = 60;

export interface Snapshot {
  /** The limits as Codex reports them: `primary`, `secondary` or both. */
  limits: Fields;
  /** The plan's name, in lower case. */
  plan: string | null;
  /** When it was written, and when its session began; 0 when unknown. */
  ts: number;
  fstart: number;
}

/** What a log held when it had this size and time of change. */
interface Reading {
  stamp: string;
  snapshot: Snapshot | null;
}

async function newestLogs({ fs, clock }: Services, roots: string[]): Promise<string[]> {
  const pause = pacing(clock);
  const newest: { path: string; changed: number }[] = [];

  function consider(path: string): void {
    // The asynchronous call costs ten times as much.
    const changed = attempt(() => fs.statSync(path).mtimeMs) ?? 0;
    newest.splice(newest.findLastIndex((log) => log.changed >= changed) + 1, 0, { path, changed });
    newest.splice(NEWEST_LOGS);
  }

  async function walk(folder: string): Promise<void> {
    for (const entry of (await attemptAsync(() => fs.promises.readdir(folder, { withFileTypes: true }))) ?? []) {
      if (entry.isDirectory()) await walk(join(folder, entry.name));
      else if (entry.name.endsWith('.jsonl')) consider(join(folder, entry.name));
      await pause();
    }
  }

  for (const root of roots) await walk(root);
  return newest.map(({ path }) => path);
}

/** When the log's session began; 0 when unknown. Its name tells that, in local time. */
function sessionStartOf(log: string): number {
  const [, day, time] = /^rollout-(\d{4}-\d\d-\d\d)T(\d\d-\d\d-\d\d)/.exec(basename(log)) ?? [];
  return (time && Date.parse(`${day}T${time.replaceAll('-', ':')}`)) || 0;
}

function snapshotIn(line: string, log: string): Snapshot | null {
  const event = recordOf(parseJson(line));
  const limits = [event, event.payload, event.info]
    .map((holder) => recordOf(recordOf(holder).rate_limits))
    .find(({ primary, secondary }) => primary || secondary);
  if (!limits) return null;
  const plan = [limits, limits.primary, limits.secondary]
    .map((holder) => textOf(recordOf(holder).plan_type))
    .find(Boolean);
  const ts = Date.parse(textOf(event.timestamp)) || 0;
  return { limits, plan: plan?.toLowerCase() ?? null, ts, fstart: sessionStartOf(log) };
}

/** Makes the reader of the last snapshot of each of the newest logs below the roots, newest log first. */
export function createLogReader(services: Services, roots: string[]): () => Promise<Snapshot[]> {
  const { fs, clock } = services;
  const inTurn = createQueue();
  let _sesionesVistas: { logs: string[]; at: number } | undefined;
  let readings = new Map<string, Reading>();

  async function logsToRead(): Promise<string[]> {
    if (!_sesionesVistas || clock.monotonic() - _sesionesVistas.at >= SESIONES_VIGENCIA_MS) {
      _sesionesVistas = { logs: await newestLogs(services, roots), at: clock.monotonic() };
    }
    return _sesionesVistas.logs;
  }

  /** The last snapshot of a log. One that cannot be read has none, so it is tried again though it has not changed. */
  async function readingOf(log: string): Promise<Reading | undefined> {
    const { size, mtimeMs } = fs.statSync(log);
    const stamp = `${size}:${mtimeMs}`;
    const known = readings.get(log);
    if (known?.stamp === stamp) return known;
    const snapshot = await scanTailLines(fs, log, (line) => snapshotIn(line, log), { word: 'rate_limits' });
    return snapshot === undefined ? undefined : { stamp, snapshot };
  }

  async function readAll(): Promise<Snapshot[]> {
    const current = new Map<string, Reading>();
    for (const log of await logsToRead()) {
      const reading = await attemptAsync(() => readingOf(log));
      if (reading) current.set(log, reading);
    }
    readings = current;
    return [...current.values()].flatMap(({ snapshot }) => snapshot ?? []);
  }

  return () => inTurn(readAll);
}
