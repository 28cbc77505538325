// A provider's own sign-in program at work, and what its user has to see of that.
import type { ChildProcess } from 'node:child_process';
import { sanitizeProviderDiagnostic } from '../../../accounts/failures/diagnostic.ts';
import type { WebAuthProvider, WebAuthSpec } from '../../../accounts/main/ports.ts';
import { hideKey } from '../../../accounts/main/service/key.ts';
import type { Processes } from '../../../agents/main/processes/index.ts';
import { KiB } from '../../../base/sizes.ts';
import { createTail } from '../../../base/tail.ts';
import type { AuthAttempt } from '../../records.ts';
import { randomToken } from '../gateway/sessions.ts';
import { deviceCodeIn, lastLineIn, linkIn } from './printed.ts';

const PRINTED_MAX = 64 * KiB;

/** Keeps the program from opening a browser: that would stand on the server, where nobody sits. */
const NO_BROWSER = { BROWSER: '/bin/true', NO_BROWSER: 'true' };

export interface SignInProgram {
  child: ChildProcess;
  shown: AuthAttempt;
  /** Whether it ends with success. */
  hasWorked: Promise<boolean>;
  /** The last that it has said on standard error, without secrets. */
  complaint(): string;
  giveCode(code: string): void;
}

/** Starts the program. `pages` tells where its link may lead. */
export function startProgram(
  spawn: Processes['spawn'],
  { bin, args, env, cwd }: WebAuthSpec,
  provider: WebAuthProvider,
  pages: string[],
): SignInProgram {
  const shown: AuthAttempt = {
    id: randomToken(),
    provider,
    kind: 'auth',
    title: `Conectar ${provider}`,
    needsCode: provider === 'claude',
    url: '',
    code: '',
    pages,
  };
  const child = spawn(bin, args, { cwd, env: { ...env, ...NO_BROWSER }, detached: true });
  const printed = { stdout: createTail(PRINTED_MAX), stderr: createTail(PRINTED_MAX) };
  let given = '';

  const complaint = () => sanitizeProviderDiagnostic(hideKey(lastLineIn(printed.stderr), given));

  for (const name of ['stdout', 'stderr'] as const) {
    child[name]?.setEncoding('utf8').on('data', (piece: string) => {
      printed[name].add(piece);
      shown.url = linkIn(printed[name], pages) ?? shown.url;
      if (!shown.needsCode) shown.code ||= deviceCodeIn(printed[name]) ?? '';
      // After half a code, the program waits for the whole one.
      if (name === 'stderr' && given) shown.complaint = complaint();
    });
  }

  return {
    child,
    shown,
    complaint,
    hasWorked: new Promise((resolve) => {
      child.on('error', () => resolve(false)).on('close', (code) => resolve(code === 0));
    }),
    giveCode(code) {
      given = code.trim();
      shown.complaint = undefined;
      child.stdin?.write(`${given}\n`);
    },
  };
}
