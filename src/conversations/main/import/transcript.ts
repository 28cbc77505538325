// A Claude Code transcript: one JSON object a line.
import { attemptAsync } from '../../../base/answer.ts';
import { type Fields, isRecord, recordsOf, textOf } from '../../../base/json.ts';
import { readHeadUtf8, readTailUtf8 } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { KiB, MiB } from '../../../base/sizes.ts';
import type { ImportedSession } from '../../imported.ts';
import { parseFields } from './fields.ts';
import { linesOf } from './lines.ts';

/** How much of a transcript is looked at: at first, and if that tells nothing. A user may have thousands. */
const LOOKS = [16 * KiB, 512 * KiB];
const HEAD_LINES = 200;
const TAIL_BYTES = 48 * MiB;
const CHUNK_BYTES = 128 * KiB;

/** The entrypoint that `claude -p` notes, by which this application's agents and the user's scripts work. */
const NOBODYS_CHAT = 'sdk-cli';

export interface Beginning {
  /** Empty when the beginning of the transcript names no working folder. */
  cwd: string;
  /** False when a program asked, and nobody chatted. */
  isChat: boolean;
}

/** Whether the user has gone on with such a session in the terminal, which makes a chat of it. */
function isContinuedByHand(fs: FileSystem, file: string): boolean {
  // The last answer may be longer than the first look.
  for (const bytes of LOOKS) {
    const lines = readTailUtf8(fs, file, bytes).split('\n');
    const entrypoints = lines.flatMap((line) => parseFields(line).entrypoint ?? []);
    if (entrypoints.length > 0) return entrypoints.some((entrypoint) => entrypoint !== NOBODYS_CHAT);
  }
  // The last line is too long to tell, as one with a picture: better a chat too many than one too few.
  return true;
}

export function readBeginning(fs: FileSystem, file: string): Beginning {
  for (const bytes of LOOKS) {
    for (const line of readHeadUtf8(fs, file, bytes).split('\n', HEAD_LINES)) {
      const { cwd, entrypoint } = parseFields(line);
      if (!textOf(cwd)) continue;
      return { cwd: textOf(cwd), isChat: entrypoint !== NOBODYS_CHAT || isContinuedByHand(fs, file) };
    }
  }
  return { cwd: '', isChat: true };
}

function messageText(message: unknown): string {
  const content = isRecord(message) ? message.content : undefined;
  if (typeof content === 'string') return content.trim();
  const texts = recordsOf(content).map((block) => (block.type === 'text' ? textOf(block.text) : ''));
  return texts.filter(Boolean).join('\n').trim();
}

/** Matches what the CLI notes in the user's name after it has shortened a chat. */
const SUMMARY = /^This session is being continued from a previous conversation/;

function takeLine(session: ImportedSession, line: Fields): void {
  const { type, timestamp, customTitle, message, isSidechain, isCompactSummary } = line;
  // What an agent and its helpers say to each other.
  if (isSidechain === true) return;
  session.updatedAt = Math.max(session.updatedAt, Date.parse(textOf(timestamp)) || 0);
  if (type === 'custom-title' && textOf(customTitle)) session.title = textOf(customTitle).trim();
  if (type !== 'user' && type !== 'assistant') return;
  const content = messageText(message);
  const isSummary = isCompactSummary === true || (type === 'user' && SUMMARY.test(content));
  // Where a transcript begins with one, nothing else tells what came before.
  if (content && !(isSummary && session.messages.length > 0)) session.messages.push({ role: type, content });
}

/** The last `TAIL_BYTES` of a file, from their first line break on when the file is longer. */
async function* tailOf(fs: FileSystem, file: string): AsyncGenerator<Buffer> {
  // Without O_NONBLOCK, opening a FIFO waits for a writer for ever.
  const handle = await fs.promises.open(file, fs.constants.O_RDONLY | fs.constants.O_NONBLOCK);
  try {
    const { size } = await handle.stat();
    let position = Math.max(0, size - TAIL_BYTES);
    let inCutLine = position > 0;
    while (position < size) {
      const room = Buffer.allocUnsafe(Math.min(CHUNK_BYTES, size - position));
      const { bytesRead } = await handle.read(room, 0, room.length, position);
      if (bytesRead === 0) return;
      position += bytesRead;
      const chunk = room.subarray(0, bytesRead);
      const start: number = inCutLine ? chunk.indexOf('\n') : 0;
      inCutLine = start < 0;
      if (!inCutLine) yield chunk.subarray(start);
    }
  } finally {
    await handle.close();
  }
}

/** Reads the chat of a transcript; undefined when the file fails, for a part would pass for the whole. */
export function readSession(fs: FileSystem, file: string): Promise<ImportedSession | undefined> {
  return attemptAsync(async () => {
    const session: ImportedSession = { messages: [], title: '', updatedAt: 0 };
    for await (const line of linesOf(tailOf(fs, file))) takeLine(session, parseFields(line));
    return session;
  });
}
