// The two programs of macOS that let a script run as administrator, and what their failures mean.
import type { Refusal } from '../../../base/answer.ts';
import type { PrivilegedOutcome } from '../../channels.ts';
import { dialogStatement } from './script.ts';

export interface Way {
  program: string;
  args: string[];
  input?: string;
  /** Explains an end with a code other than 0. */
  explain(stderr: string): PrivilegedOutcome;
}

export const ERROR_MAX = 500;
const REJECTED = /incorrect password|sorry, try again|authentication failure/i;
const CANCELLED = /User canceled|\(-128\)/i;

export const refusal = (error: string): Refusal => ({ ok: false, error });

/** Refuses what had begun, and may have done something by then. */
export const brokenOff = (error: string): PrivilegedOutcome => ({ ...refusal(error), hasBegun: true });

const failure = (stderr: string) => brokenOff(stderr.trim().slice(0, ERROR_MAX) || 'administrator command failed');

/** Runs the script with this password alone, not with one that was given shortly before. */
export const throughSudo = (script: string, password: string): Way => ({
  program: '/usr/bin/sudo',
  args: ['-S', '-k', '-p', '', '/bin/sh', script],
  input: `${password}\n`,
  explain: (stderr) =>
    REJECTED.test(stderr)
      ? refusal('the stored admin password was rejected')
      : failure(stderr.replace(/\bpassword\b/gi, '')),
});

export const throughDialog = (script: string): Way => ({
  program: '/usr/bin/osascript',
  args: ['-e', dialogStatement(script)],
  explain: (stderr) =>
    CANCELLED.test(stderr) ? { ...refusal('authorization was cancelled'), cancelled: true } : failure(stderr),
});
