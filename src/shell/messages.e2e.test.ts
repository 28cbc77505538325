/*
 * Drives the shell end to end, with handlers in the main process on one side and a page with its
 * `transport` on the other. Functions given to `shell.main` and `shell.page` act on those two
 * sides, and what they note or return is compared in the test. The early tests cover the values,
 * order and size of messages, the middle ones blocking calls around reloads and a close, and the
 * later ones page storage. The last test starts no shell and looks only at a built bundle.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startShell } from '../../test/shell/harness.ts';
import { browserProcesses, signalAll } from '../../test/shell/processes.ts';
import { createWorld } from '../../test/world.ts';
import { bundleForPage } from '../../tools/build.ts';
import { laneFolderOf } from './main/lane.ts';
import { storageLogOf } from './main/storage.ts';
import { ANSWER_ADDRESS } from './wire.ts';

test('the four kinds of message carry values as they are, from the first statement on', async () => {
  // Nests a blocking call in a send, so one statement needs both directions to work already.
  // `transport.arguments` is joined to the name as text: 'head ' + ['--x'] gives 'head --x'.
  const early = (name: string) =>
    `transport.send('note', [transport.call('echo', ['${name} ' + transport.arguments])])`;
  const shell = await startShell({ head: early('head'), script: early('page'), window: { bridgeArguments: ['--x'] } });
  expect(shell.noted(/--x/)).toEqual(['head --x', 'page --x']);

  await shell.main(({ handlers, window }) => {
    handlers.tell = (value) => window.send('told', value);
    // The answer comes 20 ms late, so `call` has to hold the page for a promise and not just for a
    // returned value.
    handlers.later = (value) => new Promise((resolve) => setTimeout(resolve, 20, value));
    handlers.fail = async () => Promise.reject(new Error('no way'));
    handlers.map = () => new Map();
  });
  const seen = await shell.page(async ({ transport }) => {
    // Plain JSON would turn the first three into null, null and 0, the date into a string and the
    // bytes into an object. The last text begins with half a surrogate pair, which UTF-8 cannot
    // carry as it is.
    const value = [undefined, Number.NaN, -0, new Date(5), Uint8Array.of(7), '\ud83d é'];
    const told = new Promise((resolve) => transport.listen('told', resolve));
    transport.send('tell', [value]);
    const copies = [await told, await transport.invoke('later', [value]), transport.call('later', [value])];
    const failures: string[] = [];
    for (const kind of ['invoke', 'call'] as const) {
      for (const channel of ['fail', 'unknown', 'map']) {
        // `call` throws where `invoke` rejects. The async wrapper makes a rejection of both, so
        // one `catch` collects them.
        await (async () => transport[kind](channel, []))().catch((failure) => failures.push(failure.message));
      }
    }
    // `Object.is` tells -0 from 0 and finds NaN equal to itself, and `===` does neither.
    const intact = (copies as (typeof value)[]).map(
      ([a, b, c, date, bytes, text]) =>
        [a, b, c].every((each, i) => Object.is(each, value[i])) &&
        (date as Date).getTime() === 5 &&
        bytes instanceof Uint8Array &&
        bytes[0] === 7 &&
        text === value[5],
    );
    return { intact, failures };
  });
  const failures = ['no way', 'No handler for unknown', 'A map or a set cannot be sent'];
  expect(seen).toEqual({ intact: [true, true, true], failures: [...failures, ...failures] });
});

test('messages keep their order both ways, whatever their kind and size', async () => {
  const shell = await startShell();
  await shell.main(({ handlers, window, note }) => {
    handlers.step = (n, load) => {
      note('step', n);
      window.send('back', { n, load });
    };
  });
  const back = await shell.page(async ({ transport }) => {
    const order: number[] = [];
    transport.listen('back', (value) => order.push((value as { n: number }).n));
    // Kinds repeat every 3 messages and loads every 4, so 24 messages take each of the 12 pairings
    // twice. Message 5, for example, is a `call` (5 % 3 = 2) with the million x's (5 % 4 = 1).
    // Small messages right behind large ones would show any overtaking.
    const loads = ['', 'x'.repeat(1e6), '', new Uint8Array(1e6)];
    for (let n = 0; n < 24; n++)
      transport[(['send', 'invoke', 'call'] as const)[n % 3] ?? 'send']('step', [n, loads[n % 4]]);
    // Sent last, so its answer follows all 24 'back' messages if order holds. Without this wait,
    // `order` could be returned half filled.
    await transport.invoke('echo', []);
    return order;
  });
  const inOrder = Array.from({ length: 24 }, (_, n) => n);
  expect(shell.valuesOf('step')).toEqual(inOrder);
  expect(back).toEqual(inOrder);
});

test('64 MiB of bytes and a text of 20 MB go there and back', { timeout: 180_000 }, async () => {
  const shell = await startShell();
  const intact = await shell.page(async ({ transport }) => {
    // 2 ** 26 bytes are 64 MiB. As 251 is prime, the pattern does not line up with pieces cut at
    // round sizes, and a lost or swapped piece changes the digest.
    const data = new Uint8Array(2 ** 26).map((_, i) => i % 251);
    // Each repeat is 5 UTF-16 units, which makes 20 million. The quote and the line break need
    // escapes in JSON, the emoji is a pair that a cut could split, and é takes two bytes in UTF-8.
    const text = '"😀\né'.repeat(4e6);
    const digest = async (bytes: typeof data) => new Uint8Array(await crypto.subtle.digest('SHA-1', bytes)).join();
    const sent = { files: [{ data }, { data: Uint8Array.of(1) }] };
    const { files } = (await transport.invoke('echo', [sent])) as typeof sent;
    return [
      (await digest(files[0]?.data as typeof data)) === (await digest(data)) && files[1]?.data.join() === '1',
      (await transport.invoke('echo', [text])) === text,
      transport.call('echo', [text]) === text,
    ];
  });
  expect(intact).toEqual([true, true, true]);
  // Polled, because the files may go a moment after the page has its answers.
  await expect.poll(() => readdirSync(laneFolderOf(shell.profile))).toEqual([]);
});

test('a long list comes back whole and in its turn, and one that cannot be sent is a failure', async () => {
  const shell = await startShell();
  await shell.main(({ handlers }) => {
    // The value that cannot be sent stands behind 100 good ones, so the failure turns up only at
    // the end of the list.
    handlers.spoiled = () => [...Array(100).keys(), new Map()];
  });
  const seen = await shell.page(async ({ transport }) => {
    const order: unknown[] = [];
    // One element in 50 has bytes, which makes 400 byte arrays in the longest list.
    const listOf = (length: number) =>
      Array.from({ length }, (_, n) => ({ n, text: 'é'.repeat(100), bytes: n % 50 ? null : Uint8Array.of(n) }));
    const asked = [20_000, 100, 1].map(async (length) => {
      const back = await transport.invoke('echo', [listOf(length)]);
      // Pushed on arrival, so the short lists and the failure must wait behind the 20,000 elements
      // asked for first.
      order.push([length, JSON.stringify(back) === JSON.stringify(listOf(length))]);
    });
    await Promise.all([...asked, transport.invoke('spoiled', []).catch(({ message }) => order.push(message))]);
    return order;
  });
  expect(seen).toEqual([[20_000, true], [100, true], [1, true], 'A map or a set cannot be sent']);
});

test('blocking calls work while the document is dismissed by a reload, and in the save before a close', async () => {
  // The save switches the label, so the `pagehide` of the close is noted as 'close' and leaves the
  // values of 'reload' alone.
  const shell = await startShell({
    script: `const ask = (name, size) => transport.send('note', [name, transport.call('echo', ['é'.repeat(size)]).length]);
      let leaving = 'reload';
      addEventListener('shell:save', () => { ask('save', 2e7); leaving = 'close'; });
      addEventListener('pagehide', () => ask(leaving, 1e6));`,
  });
  await shell.main(({ waits }) => void Object.assign(waits, { silence: 60_000, save: 60_000 }));
  // A page fetches its answers until its worker runs, and may not do so while it leaves.
  const fetches = () =>
    shell.page(({ transport }, address) => {
      // With older entries cleared, a count of 0 means that this very call was answered without a
      // fetch by the page.
      performance.clearResourceTimings();
      transport.call('echo', []);
      return performance.getEntriesByName(address).length;
    }, ANSWER_ADDRESS);
  await expect.poll(fetches).toBe(0);
  await shell.reload();
  await shell.main(({ window }) => window.close());
  // At a close Chromium waits for `pagehide` only half a second, which is why a save comes before it.
  expect([shell.valuesOf('reload'), shell.valuesOf('save')]).toEqual([[1e6], [2e7]]);
});

test('a page that never stops making blocking calls, short and long, outlasts reloads in quick succession', async () => {
  const shell = await startShell({ script: `setInterval(() => transport.call('echo', [1]), 1)` });
  await shell.main(async ({ window, handlers }) => {
    // 400 ms is longer than the 250 ms after which a waiting page has its worker fetch too, so
    // this call takes that path as well.
    handlers.slow = () => new Promise((resolve) => setTimeout(resolve, 400, 'slow'));
    // Pauses of 10, 13 and so on up to 58 ms make 17 rounds, so the second reload meets the first
    // at different stages.
    for (let pause = 10; pause < 60; pause += 3) {
      window.reload();
      await new Promise((resolve) => setTimeout(resolve, pause));
      window.reload();
      await new Promise((loaded) => window.on('load-finished', loaded));
    }
  });
  const answers = () => shell.page(({ transport }) => [transport.call('slow', []), transport.call('echo', [1])]);
  await expect.poll(answers).toEqual(['slow', 1]);
  expect(shell.noted(/gone|closed/)).toEqual([]);
});

test('page storage has the members of localStorage, a limit, and what the last document wrote as it left', async () => {
  // `atStart` is read before this document writes anything, so it can only show what an earlier
  // document left.
  const shell = await startShell({
    head: `window.atStart = localStorage.getItem('left'); beforeLeaving(() => localStorage.setItem('left', 'yes'))`,
  });
  const seen = await shell.page(() => {
    localStorage.setItem('a', 1 as never);
    localStorage.setItem('__proto__', 'p');
    // With the two small items, keys and values now come to 16,777,131 characters. The next write
    // would add 199 and must be refused, while 'a' keeps its '1'.
    localStorage.setItem('big', 'x'.repeat(16 * 2 ** 20 - 100));
    let refusal = '';
    try {
      localStorage.setItem('a', 'y'.repeat(200));
    } catch (failure) {
      refusal = (failure as Error).name;
    }
    localStorage.removeItem('big');
    localStorage.setItem('b', 'y'.repeat(200));
    const { length } = localStorage;
    const got = ['a', '__proto__', 'toString'].map((key) => localStorage.getItem(key));
    return {
      refusal,
      length,
      got,
      keys: Object.keys(localStorage),
      byIndex: [localStorage.key(2), localStorage.key(3)],
    };
  });
  expect(seen).toEqual({
    refusal: 'QuotaExceededError',
    length: 3,
    got: ['1', 'p', null],
    keys: ['a', '__proto__', 'b'],
    byIndex: ['b', null],
  });
  await shell.reload();
  // The fourth item is 'left', written as the first document went.
  expect(await shell.page(() => [Reflect.get(window, 'atStart'), localStorage.length])).toEqual(['yes', 4]);
});

test('values in page storage survive a kill of every process, from a page that never rests again', async () => {
  const shell = await startShell();
  await shell.main(({ handlers }) => {
    handlers.die = () => process.kill(process.pid, 'SIGKILL');
  });
  const dying = shell.page(({ transport }) => {
    localStorage.setItem('large', 'é'.repeat(3e6));
    // Puts 8 characters into the middle of the old value. Each value is about 6 MB in UTF-8, so a
    // log with both in full would be near 12 MB, well over the limit checked below.
    localStorage.setItem('large', `${'é'.repeat(2e6)}, or not${'é'.repeat(1e6)}`);
    localStorage.setItem('small', 'last word');
    transport.send('die', []);
    // The page never gets back to its event loop, so work put off to a later task would not run.
    // The values must have left within `setItem`.
    for (;;);
  });
  await expect(dying).rejects.toThrow();
  // Ends what is left of the browser on this profile before the next launch uses it.
  signalAll(browserProcesses(shell.profile), 'SIGKILL');
  // The second value is there as what is new in it.
  expect(statSync(storageLogOf(shell.profile)).size).toBeLessThan(7e6);

  const next = await shell.launch();
  expect(await next.main(({ shell }) => shell.lifecycle.takeSingleInstanceLock())).toBe(true);
  await next.open();
  const kept = await next.page(() => [localStorage.getItem('large'), localStorage.getItem('small')]);
  expect(kept).toEqual([`${'é'.repeat(2e6)}, or not${'é'.repeat(1e6)}`, 'last word']);
});

test('a page feature that only wants beforeLeaving does not bundle the transport', async () => {
  const { folder } = createWorld();
  await bundleForPage({ feature: 'test/shell/fixture/feature.ts' }, folder);
  const bundle = readFileSync(join(folder, 'feature.js'), 'utf8');
  expect(bundle).toContain('pagehide');
  // These names come from the blocking calls, the lane and the storage. As globals and a string
  // they keep their spelling in a bundle, so their absence shows that those modules stayed out.
  expect(bundle).not.toMatch(/SharedArrayBuffer|FileReader|QuotaExceededError/);
});
