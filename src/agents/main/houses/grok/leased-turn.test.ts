// A turn on a leased Grok account, from the chat to the program that is downloaded for it.
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openTurns } from '../../../../../test/agent-work.ts';
import { openChat } from '../../../../../test/chat.ts';
import { startAccountsService } from '../../../../../test/standins/accounts.ts';
import { openUpstream } from '../../../../../test/upstream.ts';
import { createWorld } from '../../../../../test/world.ts';
import { turnsFolder } from '../../../../accounts/main/turn-scope.ts';
import type { ProgressEvent } from '../../../../turns/records.ts';

/** Too short for a mask that knows secrets by their length. */
const TOKEN = 'grok.short.token';
/**
 * Two events, one per line: the text that becomes the answer, then the end of the turn.
 */
const ANSWER = `echo '{"type":"text","data":"Hecho"}'; echo '{"type":"end"}'\n`;

/** The vendor's program is that shell script, which it sends when `download` settles. */
async function openGrokChat(script: string, download?: Promise<unknown>) {
  const world = createWorld();
  const service = await startAccountsService({ accounts: [{ id: 1, provider: 'grok', token: TOKEN }] });
  const { context, agents, channels, abort } = await openTurns(world, service);
  onTestFinished(agents.processes.killAllRuns);
  // The script's first lines are sent at once and the rest only after `download` settles, so a
  // test can hold the transfer half done. Asked for `--version`, the program prints 1.2.3 and
  // never reaches the test's own script, which therefore leaves no traces from a version check.
  const { openHttps, asked } = await openUpstream(async (_request, response) => {
    response.write(`#!/bin/sh\n[ "$1" = --version ] && exec echo 'grok 1.2.3 (0123456789ab)'\n`);
    await download;
    response.end(script);
  });
  const { services } = context;
  // Read before the spy below replaces it: the spy passes other requests on to this function, and
  // would call itself if it looked the member up later.
  const { https } = services;
  vi.spyOn(services, 'openHttps').mockImplementation(openHttps);
  vi.spyOn(services, 'https').mockImplementation(async (request) => {
    if (!request.url.startsWith(services.endpoints.xaiWeb)) return https(request);
    // The version answered here is the one that the script reports for `--version`. Other requests
    // to this endpoint get a 404 with an empty body.
    const isVersion = request.url.endsWith('/stable');
    return { status: isVersion ? 200 : 404, headers: {}, body: Buffer.from(isVersion ? '1.2.3' : '') };
  });
  const cwd = join(world.root, 'shop');
  mkdirSync(cwd, { recursive: true });
  // Spied on before the chat opens, so `waits` sees what is sent to the page from the first turn
  // on.
  const told = vi.spyOn(context, 'sendToPage');
  return {
    ...{ service, asked, abort },
    /** Why the turns' chats have heard that they wait. */
    waits: () => told.mock.calls.flatMap(([, event]) => (event as ProgressEvent).waits ?? []),
    ...openChat(channels, { model: 'grok:grok-5', cwd }),
    read: (name: string) => readFileSync(join(cwd, name), 'utf8'),
    expectNothingLeft: () => expect(readdirSync(turnsFolder(world.profile))).toEqual([]),
  };
}

test('the agent works in the chat’s folder, and a refused sign-in is renewed for the same program', async () => {
  // The first run finds no `refused` file, creates it through `tee` and exits with 1. The second
  // finds it and answers. `signed-in` is appended to by both runs, while `prompt` is overwritten.
  const { say, read, asked, service, expectNothingLeft } = await openGrokChat(`
cat "$HOME/.grok/auth.json" >> signed-in; cat /dev/fd/3 > prompt
if [ ! -e refused ]; then
  echo '{"type":"error","message":"status 401 Unauthorized"}' | tee refused; echo '{"type":"end"}'; exit 1
fi
${ANSWER}`);
  expect(await say('Hola «ñ»')).toMatchObject({ ok: true, text: 'Hecho' });
  expect(read('prompt')).toContain('Hola «ñ»');
  // Three pieces mean that the token occurs twice, once for each run.
  expect(read('signed-in').split(TOKEN)).toHaveLength(3);
  // Two leases were taken, but the program was downloaded once.
  expect([service.leases.length, asked.length]).toEqual([2, 1]);
  expectNothingLeft();
});

test('a failure never shows the leased token', async () => {
  // The program prints the token itself on stderr, so the error text that reaches the chat has to
  // have it masked.
  const { say, expectNothingLeft } = await openGrokChat(`echo 'no credits for ${TOKEN}' >&2; exit 1`);
  expect(await say('Hola')).toMatchObject({ ok: false, error: 'Grok: no credits for [redacted]' });
  expectNothingLeft();
});

test('a turn that waits for the download says so; a stop ends it at once, and the next turn works', async () => {
  // Holds the promise's `resolve`, which the executor assigns at once, so the test decides when
  // the download goes on.
  let finish = () => {};
  const download = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const { say, abort, asked, waits, expectNothingLeft } = await openGrokChat(ANSWER, download);
  const stopped = say('Hola', { reqId: 'stopped' });
  // The stop must come while the download is under way, so the test first waits until the program
  // has been asked for.
  await expect.poll(() => asked).toHaveLength(1);
  expect(waits().at(-1)).toBe('Se está preparando Grok');
  abort('stopped');
  // `finish` has not been called yet: the turn ends although the download is still pending.
  expect(await stopped).toMatchObject({ ok: true, aborted: true });
  expectNothingLeft();

  const next = say('Otra vez');
  // Once settled, `download` holds up no later request either, so it does not matter whether this
  // turn asks for the program again.
  finish();
  expect(await next).toMatchObject({ ok: true, text: 'Hecho' });
  // The empty text takes back the waiting notice.
  expect(waits().at(-1)).toBe('');
  expectNothingLeft();
});
