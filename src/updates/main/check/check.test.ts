/*
 * These tests run whole update checks against a local HTTP server and an installation of 1.2.3
 * made for each case. `offer` joins the server, a signed manifest, an archive and a real
 * `createCheck`, and replaces only the failure note and the scheduling with mocks. The tests then
 * read the outcome from the shared `base.state`, from the stage folder and from the list of
 * requests. Others call the download, the bundle validation and `semverGt` directly. Time moves
 * only where a test advances the clock of its context.
 */
import { EventEmitter } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type RequestListener, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { archiveOf, openInstalled, putBundle } from '../../../../test/bundle.ts';
import type { HttpsOpener } from '../../../base/main/https.ts';
import { semverGt } from '../../versions.ts';
import { waits } from '../../waits.ts';
import { stageFolder } from '../places.ts';
import { createBundles } from './bundles.ts';
import { createCheck } from './index.ts';
import { updDownloadVerify, ZUV_UPDATE_MAX_ZIP } from './transfer.ts';

const ARCHIVE = 'http://127.0.0.1:8080/telvano.zip';

/**
 * The opener keeps only the path of an address and sends every request to this server. That is how
 * ARCHIVE can name port 8080 while the server listens on whichever port was free.
 */
async function serve(answer: RequestListener): Promise<HttpsOpener> {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // Closing alone would wait for connections that are still open, such as that of an answer which
  // never ends.
  onTestFinished(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  return async (address, options) => request({ ...options, host: '127.0.0.1', port, path: address.pathname });
}

/** An installation of 1.2.3 whose publisher offers a version. `change` spoils what he sends. */
async function offer(version: string, change: { manifest?: object; archive?: (bytes: Buffer) => Buffer } = {}) {
  // Every request adds its path and its user agent here, so a test can count downloads and see
  // that none took place.
  const asked: string[] = [];
  const openUpdates = await serve(({ url = '', headers }, response) => {
    asked.push(`${url} ${headers['user-agent']}`);
    // The manifest is turned into text at each request, so a test may still alter the object after
    // `offer` has returned.
    if (url.endsWith('.json')) response.end(JSON.stringify(manifest));
    else if (url === '/elsewhere') response.writeHead(302, { location: '/telvano.zip' }).end();
    else response.end(change.archive?.(archive) ?? archive);
  });
  const installed = openInstalled({ services: { openUpdates } });
  const archive = archiveOf(putBundle(join(installed.world.folder, 'made/Telvano.app'), version));
  // The changes are laid over a manifest that is already signed, so the signature still belongs to
  // the old values.
  const manifest = { ...installed.publisher.manifest(version, ARCHIVE, archive), ...change.manifest };
  const noteApplyFailure = vi.fn();
  const scheduleAutoApply = vi.fn();
  const bundles = createBundles(installed.base);
  const check = createCheck(installed.base, bundles, { noteApplyFailure }, { scheduleAutoApply });
  const stage = stageFolder(installed.context.profile);
  return { ...installed, ...check, bundles, asked, stage, manifest, noteApplyFailure, scheduleAutoApply };
}

// The first check downloads. The second finds the staged bundle through `stagedOf`, and the third
// proves the pending one again. That makes one request for the archive but three calls of
// `scheduleAutoApply`.
test('a newer version is fetched, proved and staged once, and again when somebody has deleted it', async () => {
  const { checkVpsUpdate, base, stage, cur, asked, scheduleAutoApply, context } = await offer('1.10.0');
  await checkVpsUpdate();
  const newApp = join(stage, 'Telvano.app');
  expect(base.state).toMatchObject({ _pendingUpdate: { newApp, cur, version: '1.10.0' }, _updating: false });
  expect(readdirSync(stage)).toEqual(['Telvano.app']);
  // As after a new start.
  base.state._pendingUpdate = null;
  await checkVpsUpdate();
  await checkVpsUpdate();
  expect(base.state._pendingUpdate).toMatchObject({ newApp });
  expect(asked.filter((line) => line.includes('.zip'))).toEqual(['/telvano.zip Telvano/1.2.3 (macOS)']);
  expect(scheduleAutoApply).toHaveBeenCalledTimes(3);
  expect(existsSync(join(context.profile, '.update-staged'))).toBe(true);

  // The state still names the deleted bundle here. Its validation fails, so the check drops it and
  // fetches the archive a second time.
  rmSync(newApp, { recursive: true });
  await checkVpsUpdate();
  expect(readdirSync(stage)).toEqual(['Telvano.app']);
  expect(base.state._pendingUpdate).toMatchObject({ newApp });
});

const cut = (bytes: Buffer) => bytes.subarray(0, -512);
/**
 * Only the last byte differs and the length stays the same, so nothing but the digest can tell.
 */
const turned = (bytes: Buffer) => Buffer.concat([bytes.subarray(0, -1), Buffer.of(1)]);

describe('nothing is installed and nothing stays behind when', () => {
  // The first row stops at the comparison of versions and the next four at `verifyUpdateManifest`,
  // before a stage folder exists. The last two get as far as the download, so there the folder
  // must be removed again. The replaced digest has the proper length: 64 bytes make 88 characters
  // of base64, here 86 letters and two signs of padding.
  test.each<[string, string, Parameters<typeof offer>[1]]>([
    ['the version is no newer', '1.2.3', {}],
    ['the version was changed', '1.10.0', { manifest: { version: '1.11.0' } }],
    ['the address was changed', '1.10.0', { manifest: { url: 'http://127.0.0.1:8080/other.zip' } }],
    ['the digest was changed', '1.10.0', { manifest: { sha512: `${'A'.repeat(86)}==` } }],
    ['the signature is missing', '1.10.0', { manifest: { sig: undefined } }],
    ['the archive was changed', '1.10.0', { archive: turned }],
    ['the archive breaks off', '1.10.0', { archive: cut }],
  ])('%s', async (_, version, change) => {
    const { checkVpsUpdate, base, stage } = await offer(version, change);
    await checkVpsUpdate();
    expect([base.state._pendingUpdate, existsSync(stage)]).toEqual([null, false]);
  });

  test('its publisher signed another host, a redirect, or a bundle of another version', async () => {
    for (const url of [
      'http://evil.invalid:8080/telvano.zip',
      'http://127.0.0.1:8080/elsewhere',
      `${ARCHIVE}?.zip "`,
    ]) {
      const { checkVpsUpdate, base, manifest, publisher } = await offer('1.10.0');
      // The manifest is signed anew for each address, so the refusal cannot come from a signature
      // that does not fit.
      Object.assign(manifest, publisher.manifest('1.10.0', url, Buffer.of()));
      await checkVpsUpdate();
      expect(base.state._pendingUpdate, url).toBeNull();
    }
    const { checkVpsUpdate, base, manifest, publisher, world } = await offer('1.10.0');
    const archive = archiveOf(join(world.folder, 'made/Telvano.app'));
    // The signature is good, but it promises 1.11.0 for a bundle whose own plist says 1.10.0.
    Object.assign(manifest, publisher.manifest('1.11.0', ARCHIVE, archive));
    await checkVpsUpdate();
    expect(base.state._pendingUpdate).toBeNull();
  });
});

test('a full disk fetches nothing and counts as a failure', async () => {
  const { checkVpsUpdate, context, noteApplyFailure, stage } = await offer('1.10.0');
  const { fs } = context.services;
  // This leaves 1 × 4096 bytes free. The download wants three times the announced length, so an
  // archive of more than 1365 bytes finds no room.
  const statfs = async () => ({ bavail: 1, bsize: 4096 });
  // `createCheck` took its `fs` when it was made and keeps the old one. The download reads
  // `services.fs` at each call, so the replacement reaches it.
  context.services.fs = { ...fs, promises: { ...fs.promises, statfs } } as never;
  await checkVpsUpdate();
  expect([noteApplyFailure.mock.calls, existsSync(stage)]).toEqual([[['1.10.0', { lacksRoom: true }]], false]);
});

test('an archive without an end is cut off', async () => {
  // One piece that is a single byte over the limit is enough, since the size is tested before a
  // piece is passed on to the file.
  const endless = Readable.from([Buffer.alloc(ZUV_UPDATE_MAX_ZIP + 1)]);
  const request = Object.assign(new EventEmitter(), {
    setTimeout() {},
    // The empty headers announce no length, which counts as 0, so the test for room passes and the
    // limit on the size has to act.
    end: () => request.emit('response', Object.assign(endless, { statusCode: 200, headers: {} })),
  });
  const { context, world } = openInstalled({ services: { openUpdates: async () => request as never } });
  const file = join(world.folder, 'update.zip');
  expect(await updDownloadVerify(context.services, ARCHIVE, file, '', () => {})).toBe(false);
  // The file may be missing altogether or exist without content; both count as 0.
  expect(statSync(file, { throwIfNoEntry: false })?.size ?? 0).toBe(0);
});

test('a server that drips holds a check for a minute at most', async () => {
  // The server sends one byte and never ends its answer.
  const openUpdates = await serve((_, response) => void response.write(' '));
  const { base, context } = openInstalled({ services: { openUpdates } });
  const { checkVpsUpdate } = createCheck(
    base,
    createBundles(base),
    { noteApplyFailure() {} },
    { scheduleAutoApply() {} },
  );
  const checked = checkVpsUpdate();
  await expect.poll(() => base.state._updating).toBe(true);
  // This reaches the limit for the whole answer. The request is aborted, and `checked` can settle.
  await context.clock.advance(waits.manifest.whole);
  await checked;
  expect(base.state._updating).toBe(false);
});

test('the stage folder belongs to a swap script until that has given up', async () => {
  const { checkVpsUpdate, base, context, noteApplyFailure, asked } = await offer('1.10.0');
  const pending = { newApp: '/staged', cur: '/installed', version: '1.9.0' };
  const _swapStagedAt = context.clock.now();
  // The process of the test itself stands in for the swap script, so the helper counts as alive.
  Object.assign(base.state, { _swapStaged: true, _swapStagedAt, _swapHelperPid: process.pid, _pendingUpdate: pending });
  // One more than the limit is needed, because a swap exactly as old as `waits.deadSwap` is still
  // kept.
  await context.clock.advance(waits.deadSwap + 1);
  await checkVpsUpdate();
  expect([asked, base.state._swapStaged]).toEqual([[], true]);
  // Without a helper the old swap is given up, and the same check goes on to fetch 1.10.0.
  base.state._swapHelperPid = 0;
  await checkVpsUpdate();
  expect(noteApplyFailure).toHaveBeenCalledWith('1.9.0');
  expect(base.state._pendingUpdate).toMatchObject({ version: '1.10.0' });
});

test('a check waits while memory is short', async () => {
  const { checkWhenCalm, ports, asked, context } = await offer('1.2.3');
  const pressure = ports.pressure.presionMemoria.mockReturnValue(4 as never);
  checkWhenCalm();
  // The second call replaces the retry of the first, so a single retry is left waiting. Only the
  // periodic call writes to the log; the two retries during the advance stay silent.
  checkWhenCalm({ isPeriodic: true });
  await context.clock.advance(2 * waits.calmer);
  expect([asked.length, context.logError.mock.calls]).toEqual([
    0,
    [['[ZUV] presión crítica: se aplaza la comprobación de actualización']],
  ]);
  pressure.mockReturnValue(1);
  await context.clock.advance(waits.calmer);
  // A second retry still waiting would have asked twice.
  await expect.poll(() => asked.length).toBe(1);
});

test('which bundles are ours', async () => {
  const { world, tools, base } = openInstalled();
  const { validateBundle } = createBundles(base);
  const folder = join(world.folder, 'x');
  const make = (name: string, parts = {}) => putBundle(join(folder, name), '2.0.0', parts);
  // This script plays codesign by its first two arguments. Verification fails with a complaint
  // about trust, extraction writes $LEAF to the path after the equals sign with a 0 added, and any
  // other call prints the identifier.
  const untrusted = (more = '') => `case "$1 $2" in '--verify --deep')
    echo "CSSMERR_TP_NOT_TRUSTED ${more}" >&2; exit 1 ;; '-d --extract'*) printf %s "$LEAF" > "\${2#*=}0" ;;
    *) echo "Identifier=example.telvano" ;; esac`;

  expect(await validateBundle(make('good'), '2.0.0')).toBe(true);
  // The version must match as text, so 2.0 does not stand for 2.0.0.
  expect(await validateBundle(join(folder, 'good'), '2.0')).toBe(false);
  expect(await validateBundle(make('foreign', { id: 'example.telvanos' }), '2.0.0')).toBe(false);
  expect(await validateBundle(make('renamed', { executable: 'Other' }), '2.0.0')).toBe(false);

  chmodSync(join(make('idle'), 'Contents/MacOS/Telvano'), 0o644);
  expect(await validateBundle(join(folder, 'idle'), '2.0.0')).toBe(false);

  // Identifier, version and program still fit; only the seal notices the added file.
  writeFileSync(join(make('changed'), 'Contents/Resources/more'), 'x');
  expect(await validateBundle(join(folder, 'changed'), '2.0.0')).toBe(false);

  // Each part is moved aside and replaced by a link to it. What the link leads to is unchanged, so
  // the link alone must cause the refusal.
  for (const part of ['Contents', 'Contents/Info.plist', 'Contents/MacOS', 'Contents/MacOS/Telvano']) {
    const linked = join(make(`linked ${part.replaceAll('/', ' ')}`), part);
    renameSync(linked, `${folder}/aside`);
    mkdirSync(dirname(linked), { recursive: true });
    symlinkSync(`${folder}/aside`, linked);
    expect(await validateBundle(join(folder, `linked ${part.replaceAll('/', ' ')}`), '2.0.0'), part).toBe(false);
    // This frees the name for the next round. The lengths 8, 19, 14 and 22 differ, so no two parts
    // end up under one name.
    renameSync(`${folder}/aside`, `${folder}/aside ${part.length}`);
  }

  // The matching certificate makes up for missing trust, another one does not, and even the right
  // one does not help a broken seal.
  for (const [script, leaf, isOurs] of [
    [untrusted(), 'the certificate of Telvano', true],
    [untrusted(), 'another', false],
    [untrusted('a sealed resource is missing or invalid'), 'the certificate of Telvano', false],
  ] as const) {
    tools.replace('codesign', `LEAF='${leaf}'\n${script}`);
    expect(await validateBundle(join(folder, 'good'), '2.0.0')).toBe(isOurs);
  }
}, 120_000);

// Parts compare as numbers, so 10 is above 9. A missing part counts as 0, a fourth is ignored, and
// x.2.0 fares as 0.2.0 would.
test.each([
  ['1.10.0', '1.9.9', true],
  ['1.2.3', '1.2.3', false],
  ['1.2', '1.2.0', false],
  ['2', '1.9', true],
  ['1.2.3.9', '1.2.3.1', false],
  ['', '0.0.0', false],
  ['x.2.0', '0.1.0', true],
])('semverGt(%j, %j) is %s', (one, other, isGreater) => {
  expect(semverGt(one, other)).toBe(isGreater);
});
