// Of all that a person has, the service between people reads only what she shared, and nothing of the vault.
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { answered, choose, onScreen, write } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { finderOf } from '../../test/secrets.ts';
import { startShareService } from '../../test/share-service.ts';
import { vaultFileOf } from '../../test/vault.ts';
import { openVaultShares } from '../../test/vault-shares.ts';
import { createWorld } from '../../test/world.ts';

/**
 * Characters such as Ñ, + and % change their look when percent-encoded, so the checks below use
 * finderOf for this text, not a plain includes.
 */
const SECRET = 'kÑ7+q/Zt0-Vb2~Rm9.Xw4_Lc8:Hf6=Jd1!Ps3?Gy5;Tn7,Ke9@Ua2%Wo4';
const PROMPT = 'Habla siempre de usted';

test('with credentials, a chat, a skill and a phone in use, no request holds more than was shared', async () => {
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join('eva@example.org')];
  const atEva = openVaultShares(eva);
  await atEva.sync();
  const world = setDesk(createWorld(), { uno: ['a', 'b'], dos: ['c'] }, ['a', 'b', 'c'].map(answered));
  // The prompt lies in the folder of "dos", from which nothing is shared. Its text must therefore
  // turn up in no request.
  writeFileSync(join(world.root, 'dos', 'PROMPT.md'), PROMPT);
  const env = { ...ana.app.env, ZUV_TELEGRAM_BOT: 'https://telegram.example/bot' };
  const { page, control, main } = await startApp({ ...ana.app, env, world });
  await expect.poll(async () => (await onScreen(page)).flat()).toHaveLength(4);
  // Types into whatever has the focus, so the dialog that asks for an address has to be open
  // already. Both the chat and the skill are sent this way.
  const send = async () => {
    await page.keyboard.type(eva.email);
    await page.keyboard.press('Enter');
  };

  // The function runs in the page and cannot see this test's variables, so the secret is passed as
  // an argument.
  await page.evaluate((secret) => window.api.vaultSet('obra', 'banco', secret), SECRET);
  await page.evaluate((email) => window.api.vaultShare(email, { kind: 'project', project: 'obra' }), eva.email);
  await choose(page, 0, 'Compartir agente/contexto');
  await send();
  await expect.poll(() => service.state.chats.size).toBe(1);
  // An agent stores a credential in the shared chat.
  const order = Buffer.from(JSON.stringify({ project: 'obra', name: 'luz', data: SECRET })).toString('base64');
  // The order stands in the agent's own answer, base64 in a marker, so the secret could leave with
  // the text of the shared chat.
  world.claude.script([{ do: 'say', text: `Guardada.\n@@ZUV:vault_set:${order}@@` }]);
  await write(page, 0, 'Guarda la clave de la luz');
  const inChat = () => JSON.stringify([...service.state.chats.values()]);
  // Once this sentence is at the service, the answer that carried the order has been published,
  // and the search at the end covers it.
  await expect.poll(inChat, { timeout: 20_000 }).toContain('Guardada.');
  await page.evaluate(() => window.api.vaultSyncNow());
  await atEva.sync();
  // Eva can read both credentials, also the one added after the project was shared. So the secret
  // did travel, and its absence from the requests does not come from nothing having been sent.
  expect(Object.values(atEva.values())).toEqual([{ banco: SECRET, luz: SECRET }]);

  await page.click('#tbSkills');
  await page.locator('.skill-open').first().focus();
  for (const key of ['Shift+F10', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  await send();
  await expect.poll(() => service.requests.some(({ route }) => route === '/share/skill-send')).toBe(true);

  // Wraps the ways by which the main process answers and notifies the page, to note what the page
  // is told from here on. The originals are taken out first, or each wrapper would call itself.
  await main(({ context }) => {
    const { receiver } = context.registry;
    const window = context.mainWin();
    const told: string[] = [];
    // JSON.stringify gives undefined for undefined, hence the empty text.
    const note = (value: unknown) => void told.push(JSON.stringify(value) ?? '');
    const { invoke, call } = receiver;
    // Taken off its window, send would lose its `this`, so it is bound.
    const send = window?.send.bind(window);
    receiver.invoke = async (message) => {
      const answer = await invoke(message);
      note(answer);
      return answer;
    };
    receiver.call = (message) => {
      const answer = call(message);
      note(answer);
      return answer;
    };
    if (window && send) {
      window.send = (...event) => {
        note(event);
        send(...event);
      };
    }
    // This function runs in another process than the test, so the list is left on that global
    // object, to be fetched from there later.
    Object.assign(globalThis, { told });
  });
  await control.choose('Ajustes', 'Telegram');
  await page.waitForSelector('#tgEnabled:focus');
  for (const key of ['Space', 'Enter']) await page.keyboard.press(key);
  const phone = service.phone('42');
  await expect.poll(() => page.textContent('#tgStatus')).toContain('pégale tu API Key');
  const linkKey = await page.inputValue('#tgApiKey');
  phone.link(linkKey);
  await expect.poll(() => page.textContent('#tgStatus'), { timeout: 10_000 }).toContain('vinculado.');
  world.claude.script([{ do: 'say', text: 'Buenas' }]);
  phone.say('Hola');
  await expect.poll(() => phone.received, { timeout: 10_000 }).toContain('Buenas');

  // Gathered only after the phone has its answer, so that the whole use above is included.
  const all = service.requests.map(({ text }) => text).join('\n');
  const keys = JSON.parse(readFileSync(join(dirname(vaultFileOf(world)), 'vault-keys.json'), 'utf8'));
  // The end of a private key may be its public half.
  const privateParts = [keys.encPriv, keys.sigPriv, keys.sigEcPriv].map((key) => key.slice(48, 64));
  const notShared = ['pregunta b', 'respuesta b', 'pregunta c', 'Chat b', 'Chat c', PROMPT, world.root];
  expect(finderOf(SECRET)(all)).toBe(false);
  // Filtering, rather than testing for true or false, makes a failure show which text got out.
  expect([...privateParts, linkKey, ...notShared].filter((text) => all.includes(text))).toEqual([]);
  const told = await main(() => (Reflect.get(globalThis, 'told') as string[]).join('\n'));
  expect(finderOf(SECRET)(told)).toBe(false);
  // The link key is the exception, as the settings show it to the user. Finding it also proves
  // that the notes were taken.
  expect([...privateParts, ana.key, linkKey].filter((text) => told.includes(text))).toEqual([linkKey]);
  // The counter-check: texts that were shared, and the public key, must be found, or the searches
  // above would pass on requests that hold nothing readable.
  expect(['pregunta a', keys.encPub, 'SKILL.md'].filter((text) => !all.includes(text))).toEqual([]);
});
