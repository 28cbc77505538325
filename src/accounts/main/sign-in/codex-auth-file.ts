// The sign-in file that the Codex CLI keeps in a Codex home. Its format is the CLI's, and only the CLI writes it.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { type Fields, parseJson, recordOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';

const VENDOR_CLAIM = 'https://api.openai.com/auth';

/** What is absent or cannot be decoded has no fields. */
export interface CodexAuth {
  /** Holds secrets, and `account_id`. */
  tokens: Fields;
  /** The claims of the ID token, unverified: `email`, `sub`. */
  claims: Fields;
  /** OpenAI's own claim among them: `chatgpt_plan_type`, sometimes `email`. */
  vendorClaims: Fields;
}

export const codexAuthFile = (home: string): string => join(home, 'auth.json');

function claimsOf(token: unknown): Fields {
  const parts = typeof token === 'string' ? token.split('.', 4) : [];
  return parts.length === 3 ? recordOf(parseJson(Buffer.from(parts[1] ?? '', 'base64url').toString())) : {};
}

/** Reads the sign-in file. Undefined when it is missing, unreadable, not JSON or null. Never throws. */
export function readCodexAuth(fs: FileSystem, home: string): CodexAuth | undefined {
  const stored = readJsonBounded(fs, codexAuthFile(home), 8 * MiB);
  if (stored === undefined || stored === null) return undefined;
  const auth = recordOf(stored);
  const tokens = recordOf(auth.tokens);
  const claims = claimsOf(tokens.id_token || auth.id_token);
  return { tokens, claims, vendorClaims: recordOf(claims[VENDOR_CLAIM]) };
}

/** A mark that changes whenever the file is rewritten. Empty when it cannot be examined. */
export function codexAuthStampIn(fs: FileSystem, home: string): string {
  const status = attempt(() => fs.statSync(codexAuthFile(home)));
  return status ? `${status.mtimeMs}:${status.size}` : '';
}
