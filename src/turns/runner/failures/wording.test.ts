import { expect, test } from 'vitest';
import { FOLDER_GONE } from '../../folder-gone.ts';
import { cleanErr, sentenceOf } from './wording.ts';

const SIGN_IN = 'No hay sesión con el modelo. Entra desde el menú Cuentas (aquí no se usan comandos).';
const UNREADABLE = 'The provider returned an unreadable diagnostic. The unfinished task was preserved.';
const LIMIT = "You've hit your session limit — try again after it resets.";
const words = 'a fault '.repeat(27);

test.each([
  [undefined, 'The provider stopped without returning a diagnostic. The unfinished task was preserved.'],
  ['Not logged in · Please run /login', SIGN_IN],
  ['Not logged in.', SIGN_IN],
  ['Out of credits: run `/usage-credits`', SIGN_IN],
  ['ChatGPT model error: spawn /home/ana/bin/codex ENOENT', 'Falta el programa del agente, o no se puede abrir.'],
  ['The agent may run tests', 'The agent may run tests'],
  ['Authorization: Bearer a.b-c refused', 'Authorization: Bearer [redacted] refused'],
  ['api_key=abc; see /Users/ana/x.log', 'api_key=[redacted]; see [local path]'],
  [`${words}1234`, `${words}1234`],
  [`${words}12345`, `${words}1234…`],

  ['{"is_error":true,"result":"Out\\n  of luck"}', 'Out of luck'],
  ['Failed: {"result":"","error":503}', '503'],
  ['{"result":"It was cut at \\u00', 'It was cut at \\u00'],
  ['{"result":"Cut \\u00e9 here","x":', 'Cut here'],
  ['{"error":{"type":"overloaded"}}', UNREADABLE],
  ['{"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}', 'Overloaded'],
  ['ChatGPT error: {"detail":"Workspace access disabled."}, url: http://x', 'Workspace access disabled.'],
  ['{"error":{"message":"Invalid value: \'xhigh\'. Supported val', "Invalid value: 'xhigh'. Supported val"],
  ['status 402 Payment Required: {"detail":{"code":"deactivated_workspace"}}', 'status 402 Payment Required'],
  ['{"error":{"code":429}}', LIMIT],
])('%j reads as %j', (text, sentence) => {
  expect(cleanErr(text)).toBe(sentence);
});

test('what asks something of the user is told to its end', () => {
  const error = `${FOLDER_GONE} ${words}`;
  expect(sentenceOf({ ok: false, error, needsUser: true })).toBe(error);
  expect(sentenceOf({ ok: false, error: 'Not logged in.', needsUser: true })).toBe(SIGN_IN);
  const ofHook = 'Los secretos van en el vault: run /vault first.';
  expect(sentenceOf({ ok: false, error: ofHook, lasting: true })).toBe(ofHook);
});
