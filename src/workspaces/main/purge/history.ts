import type { Stats } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { isRecord, parseJson } from '../../../base/json.ts';
import { flushAsync, flushFolder } from '../../../base/main/flush.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { existingRealPath } from '../../../base/main/status.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { createQueue } from '../../../base/queue.ts';
import { MiB } from '../../../base/sizes.ts';
import { claudeFolder } from '../links/names.ts';
import { withCode } from './failure.ts';
import { wsDentroR } from './paths.ts';

export type CleanHistory = (folder: string, cwds: string[]) => Promise<void>;

const HISTORY_CAP = 256 * MiB;
const LINES_AT_ONCE = 1000;
const TRIES = 5;
const PERMISSIONS = 0o7777;

/** The encoding with one character for each byte, so that the lines that stay are the same bytes whatever they hold. */
const BYTES = 'latin1';

/** The history without the lines of purged projects; undefined when no line goes. */
async function without(history: Buffer, isPurged: (project: string) => boolean): Promise<Buffer | undefined> {
  const lines = history.toString(BYTES).split('\n');
  const verdicts = new Map<string, boolean>();
  const kept: string[] = [];
  for (const [index, line] of lines.entries()) {
    const entry = parseJson(Buffer.from(line, BYTES).toString('utf8'));
    const project = isRecord(entry) && typeof entry.project === 'string' ? entry.project : '';
    if (!verdicts.has(project)) verdicts.set(project, isPurged(project));
    if (!verdicts.get(project)) kept.push(line);
    if ((index + 1) % LINES_AT_ONCE === 0) await yieldToLoop();
  }
  return kept.length < lines.length ? Buffer.from(kept.join('\n'), BYTES) : undefined;
}

const isUnchanged = (a: Stats, b: Stats) => a.ino === b.ino && a.size === b.size && a.mtimeMs === b.mtimeMs;

/** Takes those lines out of the file. False, with the file as it was, when the CLI wrote to it meanwhile. */
async function rewrite(services: Services, file: string, isPurged: (project: string) => boolean): Promise<boolean> {
  const { fs } = services;
  const before = fs.statSync(file);
  const history = readFileBufStrict(fs, file, HISTORY_CAP);
  const kept = history && (await without(history, isPurged));
  if (!kept) return true;
  const draft = `${file}.tmp`;
  const mode = before.mode & PERMISSIONS;
  try {
    fs.rmSync(draft, { force: true });
    await fs.promises.writeFile(draft, kept, { flag: 'wx', mode });
    await fs.promises.chmod(draft, mode);
    await flushAsync(fs, draft);
    if (!isUnchanged(before, fs.statSync(file))) return false;
    fs.renameSync(draft, file);
  } finally {
    attempt(() => fs.rmSync(draft, { force: true }));
  }
  flushFolder(services, dirname(file));
  return true;
}

async function cleanHistory(services: Services, folder: string, cwds: string[]): Promise<void> {
  const { fs, folders } = services;
  const isPurged = (project: string) => wsDentroR(fs, project, folder) || cwds.some((cwd) => isAtOrBelow(project, cwd));
  // Renaming over a link would leave the lines in the file that it leads to.
  const file = existingRealPath(fs, join(claudeFolder(folders.home), 'history.jsonl'));
  if (!file) return;
  for (let tried = 0; tried < TRIES; tried++) if (await rewrite(services, file, isPurged)) return;
  throw new Error('EBUSY');
}

/** Takes a folder's lines out of the CLI's command history. Purges of different folders take turns at the one file. */
export function createHistoryCleaner(services: Services): CleanHistory {
  const inTurn = createQueue();
  return (folder, cwds) =>
    inTurn(() => cleanHistory(services, folder, cwds)).catch((failure) => {
      throw withCode('no se pudo limpiar el historial del CLI', failure);
    });
}
