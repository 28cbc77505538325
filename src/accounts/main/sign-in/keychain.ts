// The access token that the Claude CLI keeps in the macOS keychain. The entry is the CLI's, and is only read.
import { attemptAsync } from '../../../base/answer.ts';
import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Services } from '../../../base/main/services.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';

const QUESTION = ['find-generic-password', '-s', 'Claude Code-credentials', '-w'];

async function readToken({ spawn, clock, env }: Services): Promise<string> {
  const output = await attemptAsync(() => {
    const child = spawn('/usr/bin/security', QUESTION, { env, stdio: ['ignore', 'pipe', 'ignore'] });
    return outputOf(clock, child, { timeoutMs: waits.keychain, max: MiB });
  });
  const entry = recordOf(output?.code === 0 && parseJson(output.stdout.text));
  return textOf(recordOf(entry.claudeAiOauth).accessToken);
}

/** Makes the reader. Readings that overlap share one run, so that the system asks for the user's permission once. */
export function createKeychainReader(services: Services): () => Promise<string> {
  let reading: Promise<string> | undefined;
  return async () => {
    if (services.platform !== 'darwin') return '';
    reading ??= readToken(services).finally(() => {
      reading = undefined;
    });
    return reading;
  };
}
