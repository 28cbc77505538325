/*
 * Checks the copier of Mac attachments end to end: real files in a temporary root, a connector
 * that answers on a socket, and a clock moved by hand. setUp ties these together, and a test then
 * compares the copier's answers, the questions that reached the connector and what is left on
 * disk. Files, sockets and processes run in real time while timeouts wait for the clock, so a test
 * polls until the work has got far enough before it advances the time.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testContext } from '../../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../../test/faults.ts';
import { type ConnectorReply, fileOf, startConnector } from '../../../../../test/mac-connector.ts';
import { isRunning } from '../../../../../test/processes.ts';
import { useRoot } from '../../../../../test/profile.ts';
import type { Services } from '../../../../base/main/services.ts';
import { MiB } from '../../../../base/sizes.ts';
import { dataRoot } from '../../../../workspaces/main/index.ts';
import { createAttachmentCopies } from './index.ts';

/**
 * Both count as a Mac that is down, but they end at different places: LATE when the whole copy or
 * its wait in the queue runs out of time, SILENT when a single question to the connector does.
 */
const LATE = { ok: false, error: 'el Mac tardó demasiado en entregarlo', caido: true };
const SILENT = { ok: false, error: 'el Mac no contestó a tiempo', caido: true };
const CHANGED = 'el archivo del Mac cambió mientras se copiaba';
const BAD_PATH = { ok: false, error: 'ruta de adjunto no válida' };
const PHOTO = randomBytes(100);

async function setUp(reply: ConnectorReply = fileOf(PHOTO), changes: Partial<Services> = {}) {
  const { clock, services, world } = testContext({ services: changes });
  // Has to equal dataRoot.attachmentsDir as text. isAttachment compares a path's directory with
  // it, so with another folder each fetch would answer BAD_PATH before any question.
  const folder = join(world.root, '.zuv', 'attachments');
  useRoot({ world });
  mkdirSync(folder);
  const connector = await startConnector(services.machine.ownersMac.fileSocket, reply);
  const traeDelMac = createAttachmentCopies(services);
  const at = (name: string) => join(folder, name);
  return { ...connector, world, clock, folder, at, traeDelMac, fetch: (name: string) => traeDelMac(at(name)) };
}

test('a file that only the Mac has arrives whole and once, and the web server can read it', async () => {
  const film = randomBytes(5 * MiB);
  const { fetch, at, questions } = await setUp(fileOf(film));
  // The second call finds the first one's promise in macVuelo and shares it, which is why the
  // questions below cover the file only once.
  const answers = await Promise.all([fetch('a.png'), fetch('a.png')]);
  expect(answers).toEqual(Array(2).fill({ ok: true, path: at('a.png'), bytes: film.length }));
  expect(readFileSync(at('a.png')).equals(film)).toBe(true);
  expect(statSync(at('a.png')).mode & 0o777).toBe(0o644);
  const question = { op: 'read', path: at('a.png'), length: 2 * MiB };
  // 5 MiB in parts of 2 MiB gives offsets 0, 2 and 4 MiB. The last part also asks for 2 MiB and
  // gets the 1 MiB that is left.
  expect(questions).toEqual([0, 2 * MiB, 4 * MiB].map((offset) => ({ ...question, offset })));
  // The finished copy is no longer in macVuelo, so this answer comes from the disk: lstat finds a
  // regular file and the Mac is not asked again.
  expect(await fetch('a.png')).toEqual({ ok: true, path: at('a.png'), ya: true });
  expect(questions).toHaveLength(3);
});

/**
 * Left as it is, a complete file in one part: one byte of data, a size of 1, and eof. Each case
 * overrides only the field that it breaks.
 */
const part = (fields: object) => ({ ok: true, data: 'YQ==', size: 1, version: 1, eof: true, ...fields });

/** Three bytes, one by one. The second comes with these fields. */
const changing =
  (fields: object): ConnectorReply =>
  ({ offset }) =>
    part({ size: 3, eof: false, ...(offset === 1 && fields) });

// The rows with "changing" pass the first part and fail at offset 1: an early eof ends at byte 2
// of 3, and empty data without eof would otherwise repeat the same question. The fourth column is
// caido; where it is missing, toEqual takes undefined and an absent field as equal.
test.each<[string, ConnectorReply, string, boolean?]>([
  ['a new version', changing({ version: 2 }), CHANGED],
  ['another size', changing({ size: 4 }), CHANGED],
  ['an early end', changing({ eof: true }), CHANGED],
  ['no progress', changing({ data: '' }), CHANGED],
  ['more than its size', () => part({ data: 'YWE=' }), CHANGED],
  ['nothing in it', () => part({ data: '', size: 0 }), 'el archivo del Mac está vacío'],
  ['over 32 MiB', () => part({ size: 32 * MiB + 1 }), 'el archivo es demasiado grande (máximo 32 MB)'],
  ['no version', () => part({ version: '' }), 'el Conector no dio la versión del archivo'],
  ['a refusal', () => ({ ok: false, error: 'no existe' }), 'no existe', false],
  ['a Mac that is away', () => ({ ok: false, caido: true }), 'el Mac no lo entregó', true],
  ['no JSON', () => 'hola\n', 'respuesta no válida del conector', true],
  ['half an answer', () => '{"ok":', 'el Conector cerró la conexión', true],
  ['an endless answer', () => 'a'.repeat(8 * MiB + 1), 'respuesta demasiado grande', true],
])('%s fails the copy and leaves nothing', async (_, reply, error, caido) => {
  const { fetch, folder } = await setUp(reply);
  expect(await fetch('a.png')).toEqual({ ok: false, error, caido });
  // The data is written to a file without a name, so closing it after a failure leaves nothing to
  // delete.
  expect(readdirSync(folder)).toEqual([]);
});

test.each([
  ['writeFile', 'ENOSPC', 'no se pudo copiar el adjunto del Mac: el disco está lleno'],
  ['open', 'EOPNOTSUPP', 'no se pudo copiar el adjunto del Mac: en este disco no se pueden cambiar archivos'],
  ['open', 'EIO', 'no se pudo copiar el adjunto del Mac'],
  ['access', 'ENOENT', 'no se pudo crear el adjunto: falta python3 en el servidor'],
])('a server whose %s fails with %s says what it lacks', async (operation, code, error) => {
  // Only the open of the nameless file may fail here. An error on the way to the folder is
  // swallowed by attempt and becomes BAD_PATH, while this one reaches outcome, which turns its
  // code into the message.
  const fs = watchedFs(({ name, path }) => {
    // The steps of the way to the folder have a name behind the descriptor.
    const isOfCopy = name !== 'open' || /\/fd\/\d+$/.test(path);
    if (name === operation && isOfCopy) throw systemError(code);
  });
  const { fetch, folder } = await setUp(fileOf(PHOTO), { fs });
  expect(await fetch('a.png')).toEqual({ ok: false, error: expect.stringContaining(error) });
  expect(readdirSync(folder)).toEqual([]);
});

test('the first thing that is ever attached may come from the Mac', async () => {
  const { folder, fetch } = await setUp();
  // openTarget tries mkdir before each copy and ignores its failure, which is the usual case as
  // the folder exists. Here mkdir has to succeed.
  rmdirSync(folder);
  expect(await fetch('a.png')).toMatchObject({ ok: true });
  // The web server goes through it to the files that it knows.
  expect(statSync(folder).mode & 0o777).toBe(0o711);
});

test('nobody touches a data root that does not answer', async () => {
  const { fetch, questions } = await setUp();
  dataRoot.isSilent = true;
  expect(await fetch('a.png')).toEqual({ ok: false, error: 'la carpeta de datos no está disponible' });
  expect(questions).toEqual([]);
  // The refusal is not remembered: run takes the path out of macVuelo after any outcome, so the
  // same name can be tried again.
  dataRoot.isSilent = false;
  expect(await fetch('a.png')).toMatchObject({ ok: true });
});

test('a silent Mac fails a paste within its time, and the next one works', async () => {
  let isAwake = false;
  const { clock, fetch, questions, stop } = await setUp((question) => (isAwake ? fileOf(PHOTO)(question) : undefined));
  const copy = fetch('a.png');
  // conector sets its timeout before it connects, so once the question has arrived the timer is
  // there for the clock to reach.
  await expect.poll(() => questions).toHaveLength(1);
  await clock.advance(15_000);
  expect(await copy).toEqual(SILENT);
  isAwake = true;
  expect(await fetch('a.png')).toMatchObject({ ok: true });
  await stop();
  expect(await fetch('b.png')).toMatchObject({ error: 'el Conector no está en marcha en el servidor', caido: true });
});

test('four are copied at a time, 64 wait, and none longer than two minutes', async () => {
  const { clock, fetch, questions } = await setUp(({ offset }) =>
    offset === 0 ? part({ size: 2, eof: false }) : undefined,
  );
  // 4 running and 64 waiting make 68, the limit, so the next one is refused at once.
  const copies = Array.from({ length: 68 }, (_, index) => fetch(`${index}.png`));
  expect(await fetch('more.png')).toMatchObject({ error: expect.stringContaining('hay demasiadas copias') });
  // Four copies with two questions each: the first part is answered with one byte of two, the
  // second never.
  await expect.poll(() => questions).toHaveLength(8);
  await clock.advance(60_000);
  expect(await Promise.all(copies.slice(0, 4))).toEqual(Array(4).fill(SILENT));
  // The later part's 60 seconds are over, so the first four give up their places and the next four
  // ask their two questions.
  await expect.poll(() => questions).toHaveLength(16);
  await clock.advance(60_000);
  const late = await Promise.all(copies.slice(4));
  // The other 60 never started. Their own two minutes ended in the queue, so they add no
  // questions.
  expect(late.slice(4)).toEqual(Array(60).fill(LATE));
  expect(questions).toHaveLength(16);
});

test('no path leads out of the one folder of attachments', async () => {
  const { traeDelMac, fetch, at, folder, questions, world } = await setUp();
  const other = join(world.root, 'other/.zuv/attachments');
  mkdirSync(other, { recursive: true });
  const long = 'a'.repeat(201);
  // Each breaks one textual rule: an empty name leaves a final slash, 201 characters exceed the
  // 200 allowed, and '../a', 'b/../a' and 'b//a' differ from their normalized form.
  const names = ['', '.a', long, '../a', 'b/../a', 'b//a', 'a/', 'a\0'];
  const paths = [...names.map((name) => `${folder}/${name}`), join(dirname(folder), 'a'), '.zuv/attachments/a', null];
  for (const path of [...paths, join(other, 'a')]) expect(await traeDelMac(path), String(path)).toEqual(BAD_PATH);

  // These names pass the check of the text. They fail at lstat, which doesn't follow the link and
  // finds no regular file.
  symlinkSync(folder, at('link'));
  mkdirSync(at('folder'));
  for (const name of ['link', 'folder']) expect(await fetch(name), name).toEqual(BAD_PATH);
  // Now the folder itself is a link, so it can't be opened without following one, and the answer
  // is BAD_PATH again.
  renameSync(folder, `${folder}-moved`);
  symlinkSync(other, folder);
  expect(await fetch('a')).toEqual(BAD_PATH);
  expect(questions).toEqual([]);
});

test('a name that something else takes meanwhile is left alone', async () => {
  // The name is free when the copy starts and taken while the Mac is answering. Naming then fails
  // with EEXIST, and as the inode there is not the copy's own, the file counts as already present.
  const { fetch, at } = await setUp((question) => {
    writeFileSync(String(question.path), 'theirs');
    return fileOf(PHOTO)(question);
  });
  expect(await fetch('a.png')).toEqual({ ok: true, path: at('a.png'), ya: true });
  expect(readFileSync(at('a.png'), 'utf8')).toBe('theirs');
});

test('a folder that is swapped for a link during the copy leads it nowhere else', async () => {
  const { fetch, folder } = await setUp((question) => {
    renameSync(folder, `${folder}-moved`);
    mkdirSync(`${folder}-outside`);
    symlinkSync(`${folder}-outside`, folder);
    return fileOf(PHOTO)(question);
  });
  await fetch('a.png');
  // The folder was opened before the first question, and the name is given through that
  // descriptor. The copy therefore follows the folder to its new place.
  expect([`${folder}-outside`, `${folder}-moved`].map((place) => readdirSync(place))).toEqual([[], ['a.png']]);
});

/** Runs a line of shell where the program that gives names would run; "$0" "$@" is that program. */
function insteadOfNaming(line: string) {
  const started: ChildProcess[] = [];
  const start = (command: string, args: string[], options: object) => {
    // The options carry the stdio list, so the copy and the folder become descriptors 3 and 4 of
    // the shell too, and of what it runs.
    const child = spawn('/bin/sh', ['-c', line, command, ...args], options);
    started.push(child);
    return child;
  };
  onTestFinished(() => {
    for (const { pid } of started) if (pid && isRunning(pid)) process.kill(pid, 'SIGKILL');
  });
  return { started, spawn: start as Services['spawn'] };
}

test('what the disk holds decides whether a file got its name', async () => {
  // The name is given, but the exit code 1 reads as "EIO". publish then compares inode and device
  // with its own open file and finds that it succeeded.
  const unsure = insteadOfNaming('"$0" "$@"; exit 1');
  const { fetch, at } = await setUp(fileOf(PHOTO), unsure);
  expect(await fetch('a.png')).toEqual({ ok: true, path: at('a.png'), bytes: PHOTO.length });

  const broken = await setUp(fileOf(PHOTO), insteadOfNaming('exit 1'));
  expect(await broken.fetch('a.png')).toEqual({ ok: false, error: 'no se pudo crear el adjunto' });
  expect(readdirSync(broken.folder)).toEqual([]);
});

test('a disk that hangs holds up neither the answer nor, for ever, the other copies', async () => {
  // With exec the child is sleep itself, so a KILL ends it and not merely a shell around it.
  const { started, spawn } = insteadOfNaming('exec sleep 600');
  const { clock, fetch, folder } = await setUp(fileOf(PHOTO), { spawn });
  const copies = ['a', 'b', 'c', 'd'].map(fetch);
  await expect.poll(() => started).toHaveLength(4);
  // Not even a KILL ends what waits for such a disk.
  const kills = started.map((child) => child.kill.bind(child));
  for (const child of started) child.kill = () => true;
  // The deadline is at 120 s, and the grace ends at 120.5 s. As the copies are getting their
  // names, 10 s more are granted, so the answer is due at 130.5 s, just after this step.
  await clock.advance(130_000);
  const waiting = fetch('e');
  await clock.advance(500);
  expect(await Promise.all(copies)).toEqual(Array(4).fill(LATE));
  // The four are answered but keep their places until their programs are gone, so "e" still waits.
  expect(started).toHaveLength(4);
  kills[0]?.('SIGKILL');
  await expect.poll(() => started).toHaveLength(5);
  // The fifth child kept its real kill. Its naming time of 10 s runs out, nothing has the name,
  // and the copy fails by itself long before its own deadline.
  await clock.advance(10_000);
  expect(await waiting).toEqual({ ok: false, error: 'no se pudo crear el adjunto' });
  expect(readdirSync(folder)).toEqual([]);
});
