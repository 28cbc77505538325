/*
 * Checks the client of the share service from both of its sides. The first tests script the bare
 * HTTPS answers and look at what `shareCall` makes of them, how often it tries and which limits it
 * sets. The later ones go through the handlers of `register`, against a test service that loses
 * answers, and without any settings.
 */
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { startShareService } from '../../../test/share-service.ts';
import type { HttpsClient } from '../../base/main/https.ts';
import { MiB } from '../../base/sizes.ts';
import { createShareService, register } from './index.ts';

/** A client of a scripted service: each attempt gets the next answer, and none when they have run out. */
function clientOf(...answers: [status: number, body: string][]) {
  // Answers are used up in order. The error stands for a connection that failed, which `shareCall`
  // tries once more.
  const https = vi.fn<HttpsClient>(async () => {
    const [status, body] = answers.shift() ?? [];
    if (!status) throw new Error('no answer');
    return { status, headers: {}, body: Buffer.from(body ?? '') };
  });
  // Address, email and key are all set before `createShareService` runs, because it works out just
  // once whether it is set up.
  const context = testContext({ services: { https, shareSignIn: { email: 'ana@example.org', uid: '', key: 'key' } } });
  context.services.endpoints.shareService = 'https://share.invalid';
  return { https, ...createShareService(context) };
}

// The last number is how many attempts are made: two where nothing or a redirect came, one after
// any other status, also a 502. In the last row "no" is not `true`, so `ok` is false, and `[1]` is
// no text, so `error` is left out while `rev` stays.
test.each<[string, [number, string][], object, number]>([
  ['no answer at all', [], { ok: false, error: 'http_0' }, 2],
  [
    'a redirect, then an answer',
    [
      [302, ''],
      [200, '{"ok":true,"rev":2}'],
    ],
    { ok: true, rev: 2 },
    2,
  ],
  [
    'a refusal with its fields',
    [[200, '{"ok":false,"error":"stale","rev":7}']],
    { ok: false, error: 'stale', rev: 7 },
    1,
  ],
  ['a page in place of an answer', [[404, '<html>']], { ok: false, error: 'http_404' }, 1],
  ['a status with a reason', [[502, '{"error":"busy"}']], { ok: false, error: 'busy' }, 1],
  ['a body that is no record', [[200, '"yes"']], { ok: false, error: 'http_200' }, 1],
  ['fields of another type', [[200, '{"ok":"no","error":[1],"rev":7}']], { ok: false, rev: 7 }, 1],
])('answers to %s', async (_name, answers, expected, attempts) => {
  const { shareCall, https } = clientOf(...answers);
  expect(await shareCall('/share/put', {})).toEqual(expected);
  expect(https).toHaveBeenCalledTimes(attempts);
});

// A time given by the caller wins, as the 45 seconds do. The 0 counts as not given, so the path
// decides: 90 seconds for `vault` and `key`, 20 for the rest.
test.each<[string, [maxBytes?: number, timeoutMs?: number], object]>([
  ['/share/inbox', [], { timeoutMs: 20_000, maxBytes: 8 * MiB }],
  ['/share/vault-get', [], { timeoutMs: 90_000, maxBytes: 8 * MiB }],
  ['/share/key-get', [MiB, 0], { timeoutMs: 90_000, maxBytes: MiB }],
  ['/share/telegram-poll', [MiB, 45_000], { timeoutMs: 45_000, maxBytes: MiB }],
])('gives %s the time and room that it needs', async (path, limits, expected) => {
  // No answer is scripted: the calls fail, but the limits that they were made with can still be
  // read.
  const { shareCall, https } = clientOf();
  await shareCall(path, {}, ...limits);
  expect(https).toHaveBeenLastCalledWith(expect.objectContaining(expected));
});

test('the page creates one share however often the answer is lost, under the address that the service knows', async () => {
  const service = await startShareService();
  const ana = service.join('Ana@example.org');
  const eva = service.join('Eva@example.org');
  const context = testContext({ services: ana.services });
  register(context, createShareService(context));

  // Written otherwise than she joined. What comes back in `to` must be the service's spelling, not
  // this one.
  const email = 'eva@EXAMPLE.org';
  service.fail('lost', { times: 1 });
  // `shareCall` builds the body once, so both attempts carry the same id, and the second does not
  // make another share.
  const opId = 'a'.repeat(32);
  const creation = { email, title: 'Obra', messages: [], opId };
  expect(await context.invoke('share:create', creation)).toMatchObject({ ok: true, to: eva.email });
  service.fail('cut', { times: 1 });
  expect(
    await context.invoke('share:skill-send', { email, name: 'tests', files: [], opId: 'b'.repeat(32) }),
  ).toMatchObject({
    to: eva.email,
  });
  // One chat and one gift, although both requests had to be sent again.
  expect([service.state.chats.size, service.state.gifts.size]).toEqual([1, 1]);
  // Key and address belong in the `Authorization` header, never in the text of a request.
  expect(service.requests.every(({ text }) => !text.includes(ana.key) && !text.includes(ana.email))).toBe(true);
  expect(await context.invoke('share:service')).toEqual({
    name: new URL(service.origin).host,
    missing: '',
    email: ana.email,
    home: context.world.home,
  });
});

test('without its settings nothing is asked, and the user reads which are missing', async () => {
  const context = testContext({ services: { https: vi.fn() } });
  const share = createShareService(context);
  register(context, share);
  expect(share.account).toBeNull();
  expect(await context.invoke('share:inbox')).toEqual({ ok: false, error: 'not_set_up' });
  expect(context.services.https).not.toHaveBeenCalled();
  const { shareSignIn, endpoints } = context.services;
  // Takes the names of the variables out of the sentence that the user reads.
  const missing = async () =>
    ((await context.invoke('share:service')) as { missing: string }).missing.match(/ZUV_\w+/g);
  expect(await missing()).toEqual(['ZUV_SHARE_ORIGIN', 'ZUV_SHARE_EMAIL', 'ZUV_SHARE_KEY']);
  // The sentence is made anew at each question, so it follows settings that change later. `share`
  // itself stays as it was created.
  endpoints.shareService = 'https://share.invalid';
  shareSignIn.email = 'ana@example.org';
  expect(await missing()).toEqual(['ZUV_SHARE_KEY']);
});
