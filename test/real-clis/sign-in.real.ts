import { expect, test } from 'vitest';
import { systemServices } from '../../src/app/main/services.ts';
import { openSignIn, shownBy } from '../sign-in.ts';
import { createWorld } from '../world.ts';
import { EMAIL, serveVendors, WRONG } from './vendors.ts';
import { useRealPrograms } from './world.ts';

/** A server, with the pages to which links may lead unless its owner names others. */
async function openOnServer() {
  const world = createWorld();
  useRealPrograms(world);
  const vendors = await serveVendors(world);
  const { webServer } = systemServices('');
  const opened = await openSignIn({ world, modes: { ZUV_WEB_MODE: true }, services: { webServer } });
  return { ...opened, ...vendors, shown: () => shownBy(opened.broker, 60_000) };
}

test('claude gives a link and takes the code that its user is given there', async () => {
  const { invoke, signIn, broker, shown } = await openOnServer();
  const refused = invoke('auth:oauth');
  await broker.input((await shown()).id, `${WRONG}#state`);
  expect(await refused).toEqual({ ok: false, error: expect.stringMatching(/proveedor\. \(.*code wasn't accepted/) });

  const answer = invoke('auth:oauth');
  const { id } = await shown();
  await broker.input(id, 'half');
  await expect.poll(() => broker.state()?.complaint).toContain('the full code');
  await broker.input(id, 'code#state');
  expect(await answer).toEqual({ ok: true });
  expect(signIn.sessionType()).toBe('cli');
  expect(signIn.authInfo().claude).toEqual({ loggedIn: true, email: EMAIL });
});

test('codex gives a link and a code for it', async () => {
  const { invoke, signIn, broker, shown, allow } = await openOnServer();
  const answer = invoke('auth:codex-login');
  await shown();
  await expect.poll(() => broker.state()?.code).toBe('ABCD-12345');
  allow();
  expect(await answer).toEqual({ ok: true, email: EMAIL });
  expect(signIn.sessionType()).toBe('codex');
});
