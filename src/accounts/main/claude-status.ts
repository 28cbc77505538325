import type { ChildProcess } from 'node:child_process';
import { attemptAsync } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import type { Services } from '../../base/main/services.ts';
import { KiB } from '../../base/sizes.ts';
import type { SignInStatus } from '../records.ts';
import { waits } from '../waits.ts';
import { claudeProgram, cliPaths } from './cli-paths.ts';

const OUTPUT_MAX = 64 * KiB;
const SIGNED_OUT = /not logged|logged out/i;
const ADDRESS = /[\w.+-]+@[\w-]+\.[\w.-]+/;

interface Printed {
  code: number | null;
  text: string;
}

const running = new Set<ChildProcess>();

/** For a quit: the timer that would end a hanging program dies with this process. */
export function endAuthCommands(): void {
  for (const child of running) child.kill('SIGKILL');
}

/** Undefined when the program cannot start or hangs. */
function runAuthCommand({ spawn, clock }: Services, verb: 'status' | 'logout'): Promise<Printed | undefined> {
  return attemptAsync(async () => {
    const child = spawn(await claudeProgram(), ['auth', verb], {
      env: cliPaths.CLAUDE_ENV,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const printed = new Promise<Printed>((resolve, reject) => {
      let text = '';
      child.on('error', reject).on('close', (code) => resolve({ code, text }));
      for (const stream of [child.stdout, child.stderr]) {
        stream.setEncoding('utf8').on('data', (chunk: string) => {
          if (text.length < OUTPUT_MAX) text += chunk;
        });
      }
    });
    running.add(child);
    const outcome = await within(clock, waits.statusQuestion, printed, undefined).finally(() => running.delete(child));
    if (!outcome) child.kill('SIGKILL');
    return outcome;
  });
}

function addressIn({ email, account, user }: Record<string, unknown>): string | undefined {
  const candidates = [email, isRecord(account) ? account.email : account, isRecord(user) && user.email];
  return candidates.find((value): value is string => typeof value === 'string' && value !== '');
}

/** What the Claude CLI says of its own sign-in, in JSON or in words. Never rejects. */
export async function claudeAuthInfo(services: Services): Promise<SignInStatus> {
  const { code, text } = (await runAuthCommand(services, 'status')) ?? { code: null, text: '' };
  const parsed = parseJson(text);
  const report = isRecord(parsed) ? parsed : undefined;
  return {
    loggedIn: report ? report.loggedIn === true : code === 0 && !SIGNED_OUT.test(text),
    email: (report && addressIn(report)) ?? ADDRESS.exec(text)?.[0] ?? '',
  };
}

/** Resolves however the CLI ends. */
export async function claudeLogout(services: Services): Promise<void> {
  await runAuthCommand(services, 'logout');
}
