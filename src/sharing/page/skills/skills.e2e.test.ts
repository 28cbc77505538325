/*
 * Drives the page in a browser through both directions of giving a skill: sending one from the
 * dialog, and being asked about one received. The calls to the service are answered by the test
 * itself, so it decides when and how each attempt ends. Both tests use a skill name made of
 * markup, and check that it reaches the screen as plain text.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const openChats = chatPages();

/**
 * Parsed as HTML, this would become an image element, and textContent would no longer return the
 * string itself.
 */
const HOSTILE = `<img src=x onerror="document.title='no'">`;

async function open() {
  const desk = await openChats({ skills: [{ dir: 'pdf', name: HOSTILE, desc: '', icon: '', category: '' }] });
  await desk.api.always('shareService', {
    name: 'servicio.example',
    missing: '',
    email: 'yo@ejemplo.es',
    home: '/home/yo',
  });
  return desk;
}

test('a skill is sent by keyboard, and the user reads when a part of it stays behind', async () => {
  const { page, api, toast } = await open();
  await page.click('#tbSkills');
  await page.locator('.skill-open').first().focus();
  for (const key of ['Shift+F10', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  expect(await page.textContent('#zuvSkillShare b')).toBe(HOSTILE);
  // Nothing is clicked before typing, so the dialog has to put the focus in the address field by
  // itself.
  await page.keyboard.type('ana@ejemplo.es');
  // `partial` adds the tail about files left out to the toast of the successful try.
  await api.always('skillsPack', { ok: true, name: 'pdf', files: [], partial: true });
  for (const [error, text] of [
    ['http_0', 'servicio.example no responde. Inténtalo más tarde.'],
    ['unauthorized:body_too_large', 'La skill es demasiado grande para compartirla.'],
  ]) {
    await page.keyboard.press('Enter');
    await api.answer('shareSkillSend', { ok: false, error });
    await expect.poll(() => page.textContent('#skShErr')).toBe(text);
  }
  await page.keyboard.press('Enter');
  // The capital A differs from what was typed, which shows that the toast takes the address from
  // the service's answer.
  await api.answer('shareSkillSend', { ok: true, to: 'Ana@ejemplo.es' });
  await expect.poll(toast).toBe('Skill enviada a Ana@ejemplo.es, sin los ficheros que no son texto o no caben');
  expect(await page.locator('#zuvSkillShare').count()).toBe(0);
  expect((await api.calls('skillsPack'))[0]).toEqual([null, 'pdf']);
  // Only what may have arrived goes out under the same id.
  const [first, second, third] = (await api.calls('shareSkillSend')).map(([, , , opId]) => opId);
  // 'http_0' is uncertain, so the second try reuses the first id. 'unauthorized:body_too_large' is
  // a definite refusal, which deletes the id, and the third try draws a new one.
  expect([first === second, second === third]).toEqual([true, false]);
});

test('a received skill asks in its turn, naming sender and skill as text', async () => {
  const { page, api, inside, toast } = await open();
  const text = `---\ndescription: ${HOSTILE}\n---`;
  const gift = { id: 'g1', name: HOSTILE, fromEmail: 'ana@ejemplo.es', files: [{ p: 'SKILL.md', c: text }] };
  await api.always('shareSkillInbox', { ok: true, items: [gift] });
  // Neither promise is awaited, as both wait for the user, and evaluate would not return.
  await inside.evaluate(({ ui, sharing }) => {
    void ui.askConfirm({ text: '¿Borrar?' });
    void sharing.bootPorts.skillInboxCheck();
  });
  // Waiting for the inbox call proves that the gift was asked for while the first question was
  // still open.
  await expect.poll(() => api.calls('shareSkillInbox')).toHaveLength(1);
  expect(await page.textContent('#confirmText')).toBe('¿Borrar?');
  await page.click('#confirmCancel');
  await expect.poll(() => page.textContent('#confirmText')).toMatch(/^ana@ejemplo.es te envía una skill/);
  // The string appears twice, once as the skill's name and once as the description from its front
  // matter.
  expect(await page.locator('#confirmNames').textContent()).toBe(HOSTILE + HOSTILE);
  await page.click('#confirmYes');
  await api.answer('skillsInstall', { ok: true, dir: 'pdf' });
  await expect.poll(toast).toBe('Te han compartido la skill "pdf" (ana@ejemplo.es)');
  expect(await api.calls('skillsInstall')).toEqual([[HOSTILE, gift.files, true]]);
});
