// Whose usage it is. The sign-in file is read anew every time, so that a sign-in or sign-out shows at once.
import { join } from 'node:path';
import { numberOf, recordOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import { readCodexAuth } from '../sign-in/codex-auth-file.ts';

export interface CodexAccount {
  /** Empty when nobody is signed in. */
  id: string;
  /** From when on usage is this account's; 0 for since ever. */
  since: number;
}

/** Empty when nobody is signed in. */
export function codexAccountId(fs: FileSystem, home: string): string {
  const { tokens = {}, claims = {} } = readCodexAuth(fs, home) ?? {};
  return textOf(tokens.account_id) || (tokens.id_token ? textOf(claims.email) || textOf(claims.sub) : '');
}

/** The plan that the sign-in file names, in lower case. */
export function codexAuthPlan(fs: FileSystem, home: string): string | null {
  return textOf(readCodexAuth(fs, home)?.vendorClaims.chatgpt_plan_type).toLowerCase() || null;
}

/** Notes the moment at which another account is first seen. The last id outlives a sign-out. */
export function codexAccountSince({ fs, clock }: Services, home: string): CodexAccount {
  const file = join(home, 'zuv-account.json');
  const id = codexAccountId(fs, home);
  const known = recordOf(readJsonBounded(fs, file, MiB));
  if (!id || known.id === id) return { id, since: numberOf(known.since) };
  const lastId = textOf(known.id) || textOf(known.lastId);
  const since = lastId && lastId !== id ? clock.now() : numberOf(known.since);
  writeCache(fs, file, { id, lastId: id, since });
  return { id, since };
}
