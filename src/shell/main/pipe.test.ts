/*
 * Feeds the pipe two long messages in awkward pieces, and checks that a request's texts come out
 * cut while a binding's payload stays whole.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { createPipe } from './pipe.ts';

const MiB = 2 ** 20;

test('what a page sends to its server is not read, whatever it holds and wherever it is parted', () => {
  const fromBrowser = new PassThrough();
  const heard: unknown[] = [];
  const { browser } = createPipe(new PassThrough(), fromBrowser);
  for (const event of ['Fetch.requestPaused', 'Runtime.bindingCalled'])
    browser.on(event, (params) => heard.push(params));
  // Each repeat takes 10 bytes in JSON: 6, 2 and 2. Since 65,521 is one more than a multiple of
  // 10, successive cuts fall on every place in these escapes.
  const long = '\u0001"\\'.repeat(MiB);
  const request = {
    url: 'https://a/',
    headers: { accept: '"\\' },
    postData: long,
    postDataEntries: [{ bytes: 'A'.repeat(3 * MiB) }],
  };
  const events = [
    { method: 'Fetch.requestPaused', params: { requestId: '1', request, frameId: 'f' } },
    { method: 'Runtime.bindingCalled', params: { payload: long } },
  ];
  const bytes = Buffer.from(events.map((event) => `${JSON.stringify(event)}\0`).join(''));
  // Ten bytes are fewer than the 31 of `REQUEST`, so the pipe has to hold them back.
  fromBrowser.emit('data', bytes.subarray(0, 10));
  for (let at = 10; at < bytes.length; at += 65_521) fromBrowser.emit('data', bytes.subarray(at, at + 65_521));

  const [paused, called] = heard as [{ request: typeof request }, { payload: string }];
  expect(paused).toMatchObject({
    requestId: '1',
    frameId: 'f',
    request: { url: request.url, headers: request.headers },
  });
  // Of texts of 10 and 3 MiB, 1 MiB each is left.
  expect(JSON.stringify(paused).length).toBeLessThan(2 * MiB + 1000);
  expect(called.payload === long).toBe(true);
});
