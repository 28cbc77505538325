// One attachment, from the Mac into a folder in which agents work, too. The data has no name until it is complete, and
// what gets the name is judged by the open folder, never by a path.
import type { FileHandle } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { type Answer, attempt, attemptAsync } from '../../../../base/answer.ts';
import { recordOf, textOf } from '../../../../base/json.ts';
import { type OpenFolder, openFolderWithoutLinks, TMPFILE } from '../../../../base/main/open-folder.ts';
import { outputOf } from '../../../../base/main/output.ts';
import { isProgram } from '../../../../base/main/programs.ts';
import { isMissing } from '../../../../base/main/read.ts';
import type { Services } from '../../../../base/main/services.ts';
import { PRIVATE } from '../../../../base/main/write.ts';
import { MiB } from '../../../../base/sizes.ts';
import { PASSABLE } from '../../../../chat/main/copies.ts';
import { NO_PYTHON } from '../../files/explorer/failures.ts';
import { ayudanteArgs, PYTHON, printedCode } from '../../files/python.ts';
import { conector } from '../connector.ts';
import {
  type AttachmentAnswer,
  type AttachmentRefusal,
  BAD_PATH,
  failed,
  MAC_TARDE,
  NOT_CREATED,
  refused,
} from './answers.ts';

const PRINTED_MAX = 200;

/**
 * Has the helper program do one step, without blocking the main loop. The descriptors become those of the program, from
 * 3 on. Answers the error's code, if any; after "EIO" the step may have been done all the same. Settles only when the
 * program is gone and can do nothing any more.
 */
async function ayudanteAsync(
  { clock, spawn }: Pick<Services, 'clock' | 'spawn'>,
  descriptors: number[],
  step: string[],
  timeoutMs: number,
): Promise<string | undefined> {
  const child = spawn(PYTHON, ayudanteArgs(step), { env: {}, stdio: ['ignore', 'pipe', 'ignore', ...descriptors] });
  const gone = new Promise((resolve) => child.once('close', resolve));
  const output = await attemptAsync(() => outputOf(clock, child, { timeoutMs, max: PRINTED_MAX }));
  if (child.pid) await gone;
  return output?.code === 0 ? printedCode(output.stdout.text) : 'EIO';
}

export interface Copy {
  path: string;
  /** When the copy must be over, on the monotonic clock. */
  deadline: number;
  /** True once it was answered as too late, so nothing may come of it any more. */
  isCut: boolean;
  /** True while it may be getting its name. */
  isPublishing: boolean;
}

type Received = Answer<{ bytes: number }, Pick<AttachmentRefusal, 'caido'>>;

const MAC_ADJ_MAX = 32 * MiB;
const MAC_PARTE = 2 * MiB;
/** How long the first part may take: a Mac that sleeps must not hold up a paste. */
const MAC_PRIMERA = 15_000;
const LATER_PART = 60_000;
const NAMING = 10_000;
const SHORTEST_NAMING = 200;
/** The permissions of the copy: the web server reads it like any other attachment. */
const READABLE = 0o644;

const CHANGED = refused('el archivo del Mac cambió mientras se copiaba');

const isVersion = (version: unknown) => typeof version === 'number' || textOf(version) !== '';

/** Asks the Mac for one part after the other, and writes them. */
async function receive({ clock, machine }: Services, copy: Copy, file: FileHandle): Promise<Received> {
  let begun: { size: number; version: unknown } | undefined;
  let offset = 0;
  for (;;) {
    const left = copy.deadline - clock.monotonic();
    if (copy.isCut || left <= 0) return MAC_TARDE;
    const question = { op: 'read', path: copy.path, offset, length: MAC_PARTE };
    const patience = Math.min(left, begun ? LATER_PART : MAC_PRIMERA);
    const part = recordOf(await conector(clock, machine.ownersMac.fileSocket, question, patience));
    const { data, size, version, eof } = part;
    if (part.ok !== true || typeof data !== 'string')
      return { ok: false, error: textOf(part.error) || 'el Mac no lo entregó', caido: Boolean(part.caido) };
    if (typeof size !== 'number' || !Number.isSafeInteger(size) || size < 0 || size > MAC_ADJ_MAX)
      return refused('el archivo es demasiado grande (máximo 32 MB)');
    if (!begun) {
      if (!isVersion(version)) return refused('el Conector no dio la versión del archivo');
      if (size === 0) return refused('el archivo del Mac está vacío');
      begun = { size, version };
    }
    const bytes = Buffer.from(data, 'base64');
    const end = offset + bytes.length;
    const isSame = size === begun.size && version === begun.version;
    if (!isSame || bytes.length > MAC_PARTE || end > size || (eof ? end < size : bytes.length === 0)) return CHANGED;
    await file.writeFile(bytes);
    offset = end;
    if (eof) return { ok: true, bytes: size };
  }
}

async function copyInto(services: Services, copy: Copy, folder: OpenFolder): Promise<AttachmentAnswer> {
  const { clock, fs } = services;
  const { path } = copy;
  const name = basename(path);

  /** What has the name now, or null. */
  const look = () =>
    fs.promises.lstat(join(folder.path, name), { bigint: true }).catch((failure) => {
      if (isMissing(failure)) return null;
      throw failure;
    });

  async function publish(file: FileHandle, bytes: number): Promise<AttachmentAnswer> {
    await file.chmod(READABLE);
    await file.sync();
    const left = Math.min(NAMING, copy.deadline - clock.monotonic());
    if (copy.isCut || left < SHORTEST_NAMING) return MAC_TARDE;
    copy.isPublishing = true;
    const failure = await ayudanteAsync(services, [file.fd, folder.fd], ['l', name], left);
    if (!failure) return { ok: true, path, bytes };
    const [there, own] = [await look(), await file.stat({ bigint: true })];
    if (there?.ino === own.ino && there.dev === own.dev) return { ok: true, path, bytes };
    if (failure !== 'EEXIST') return failed(NOT_CREATED, failure);
    return there?.isFile() ? { ok: true, path, ya: true } : BAD_PATH;
  }

  const present = await attemptAsync(look);
  if (present !== null) return present?.isFile() ? { ok: true, path, ya: true } : BAD_PATH;
  if (!isProgram(fs, PYTHON)) return failed(NOT_CREATED, NO_PYTHON);
  const { O_RDWR, O_DIRECTORY } = fs.constants;
  const file = await fs.promises.open(folder.path, O_RDWR | O_DIRECTORY | TMPFILE, PRIVATE);
  try {
    const received = await receive(services, copy, file);
    return received.ok ? await publish(file, received.bytes) : received;
  } finally {
    await file.close();
  }
}

/**
 * Opens the folder of attachments, and makes it if need be: the first thing that is ever attached may come from the
 * Mac.
 */
function openTarget(services: Services, folder: string): OpenFolder {
  const parent = openFolderWithoutLinks(services, dirname(folder));
  attempt(() => services.fs.mkdirSync(join(parent.path, basename(folder)), PASSABLE));
  parent.close();
  return openFolderWithoutLinks(services, folder);
}

export async function traeUno(services: Services, copy: Copy): Promise<AttachmentAnswer> {
  const folder = attempt(() => openTarget(services, dirname(copy.path)));
  return folder ? copyInto(services, copy, folder).finally(folder.close) : BAD_PATH;
}
