/*
 * Makes a Codex home count as signed in by writing a credentials file there, and as signed out by
 * deleting it. `login status` in main.ts checks no more than whether that file exists, so its
 * presence is the whole sign-in state. All of them take the path from `authFileOf`, which keeps
 * writer, remover and reader on one file.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const authFileOf = (codexHome: string) => join(codexHome, 'auth.json');

export function signInToCodex(codexHome: string, email: string): void {
  // The email also serves as the account id, here and in `tokens.account_id`, so two sign-ins with
  // different emails count as two accounts.
  const claims = { email, 'https://api.openai.com/auth': { chatgpt_plan_type: 'plus', chatgpt_account_id: email } };
  // Each part is turned into JSON and then base64url, the last one too. The result has the three
  // dotted pieces of a JWT and its claims can be decoded, but its last piece is no real signature.
  const parts = [{ alg: 'none', typ: 'JWT' }, claims, 'unsigned'];
  const token = parts.map((part) => Buffer.from(JSON.stringify(part)).toString('base64url')).join('.');
  const auth = {
    auth_mode: 'chatgpt',
    OPENAI_API_KEY: null,
    tokens: { id_token: token, access_token: token, refresh_token: 'standin-refresh', account_id: email },
    last_refresh: new Date().toISOString(),
  };
  // The folder has to come first, for `writeFileSync` does not create missing folders. With
  // `recursive` an existing one is no error.
  mkdirSync(codexHome, { recursive: true });
  // Node applies the mode when it creates the file. One that exists already is overwritten and
  // keeps the mode it had.
  writeFileSync(authFileOf(codexHome), JSON.stringify(auth, null, 2), { mode: 0o600 });
}

export function signOutOfCodex(codexHome: string): void {
  // `force` makes a missing file no error, so signing out twice works.
  rmSync(authFileOf(codexHome), { force: true });
}
