/*
 * Takes the Grok dialog through both ways of connecting, a device code and an API key, with the
 * test answering for the main process. Sign-ins are left unanswered while the dialog closes and
 * opens again, to show which late results still count.
 */
import { expect, test } from 'vitest';
import { chatPages } from '../../../../test/chat-page.ts';

const openPage = chatPages();

const url = 'https://accounts.x.ai/oauth2/device?user_code=AB12-CD34';
const CODE = { url, code: 'AB12-CD34' };

async function open() {
  const opened = await openPage();
  const { page, api } = opened;
  await api.emit('onGrokConnect');
  return { ...opened, note: () => page.textContent('#grokNote'), isOpen: () => page.isVisible('#grokConnect') };
}

test('the code shows only while a sign-in of this dialog waits for it', async () => {
  const { page, api, note, isOpen, toast } = await open();
  const isCodeShown = () => page.isVisible('#grokCode');
  // No sign-in has begun, so the dialog is not armed and drops the code.
  await api.emit('onGrokDeviceAuth', CODE);
  expect(await isCodeShown()).toBe(false);

  await page.click('#grokSignIn');
  await api.emit('onGrokStage', 'Instalando Grok…');
  expect(await note()).toBe('Instalando Grok…');
  // Armed now, but the extra parameter makes the address invalid. The refusal leaves the dialog
  // armed for the proper code that follows.
  await api.emit('onGrokDeviceAuth', { ...CODE, url: `${url}&next=x` });
  expect(await isCodeShown()).toBe(false);
  await api.emit('onGrokDeviceAuth', CODE);
  await api.always('clipWrite');
  await page.click('text=AB12-CD34');
  // The second click of a double click has a detail of 2 and is dropped, so one page opens.
  await page.dblclick('#grokOpenPage');
  expect([await api.calls('clipWrite'), await api.calls('openExternal'), await toast()]).toEqual([
    [['AB12-CD34']],
    [[url]],
    'Código copiado',
  ]);

  await page.keyboard.press('Escape');
  await api.emit('onGrokConnect');
  // The first sign-in still runs, but closing disarmed the dialog and opening it again did not arm
  // it.
  await api.emit('onGrokDeviceAuth', CODE);
  // The first sign-in ends, and says nothing in the dialog of now.
  await api.answer('grokLogin', { ok: false, error: 'x' });
  expect([await isOpen(), await isCodeShown(), await note()]).toEqual([true, false, '']);

  await page.click('#grokSignIn');
  await api.emit('onGrokDeviceAuth', CODE);
  expect(await isCodeShown()).toBe(true);
  await api.answer('grokLogin', { ok: false, error: 'expired' });
  expect([await isCodeShown(), await note()]).toEqual([false, 'Grok: expired']);

  // A success counts even from an earlier opening: it closes the dialog that is open now, whereas
  // a late failure stays silent.
  await page.click('#grokSignIn');
  await page.keyboard.press('Escape');
  await api.emit('onGrokConnect');
  await api.answer('grokLogin', { ok: true });
  expect([await isOpen(), await toast()]).toEqual([false, 'Grok conectado']);
});

test('a key is asked for, refused with its reason and accepted', async () => {
  const { page, api, note, isOpen, toast } = await open();
  await page.click('#grokSaveKey');
  expect([await note(), await api.calls('grokSetKey')]).toEqual(['Pega tu API key de xAI primero.', []]);
  await page.fill('#grokKey', ' xai-1 ');
  await page.press('#grokKey', 'Enter');
  // The button is disabled while the first key is being checked, so this Enter sends nothing.
  // Together with the retry below that makes two calls, both with the spaces trimmed.
  await page.press('#grokKey', 'Enter');
  await api.answer('grokSetKey', { ok: false });
  expect(await note()).toBe('Grok: API key no válida');
  // A refusal keeps the field as it was and enables the button again, so the same key can be sent
  // without typing it anew.
  await page.click('#grokSaveKey');
  await api.answer('grokSetKey', { ok: true });
  expect([await api.calls('grokSetKey'), await isOpen(), await toast()]).toEqual([
    [['xai-1'], ['xai-1']],
    false,
    'Grok conectado',
  ]);
  // Closing empties the field, so the key does not stay behind in the page.
  expect(await page.inputValue('#grokKey')).toBe('');
});
