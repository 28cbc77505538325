// The shell commands that the texts dictate, taken out of the finished system string and really run.

import { spawnSync } from 'node:child_process';
import { describe, expect, test } from 'vitest';
import { maskCmd } from '../../agents/masking.ts';
import { instructionTexts } from './index.ts';

const systemString = (consultScript = '/review-ask.sh') =>
  instructionTexts({
    modes: { ZUV_LOCAL: true, ZUV_ENGINE_RELAY: true },
    isMac: true,
    consultScript,
    website: '',
    accountsPage: '',
  }).ZUV_CLI_SYSTEM;

const recipe = (pattern: RegExp, text = systemString()) => pattern.exec(text)?.[1] ?? 'echo no such recipe';

function run(shell: string, script: string) {
  // Without a home and with a socket as its input, bash would read the real user's start-up file.
  const { stdout, stderr, status } = spawnSync(shell, ['-c', script], {
    env: { PATH: '/usr/bin:/bin', HOME: '/nonexistent' },
    stdio: ['ignore', 'pipe', 'pipe'],
    encoding: 'utf8',
    timeout: 20_000,
  });
  return { stdout, stderr, status };
}

describe.each(['sh', 'bash'])('the waiting loop in %s', (shell) => {
  const CLOCK = 'NOW=1000; date() { echo $NOW; }; sleep() { NOW=$((NOW+$1)); }';

  test.each([
    { deadline: 540, endsAfter: 0, prints: 'ENDED', waits: 0 },
    { deadline: 540, endsAfter: 70, prints: 'ENDED', waits: 90 },
    { deadline: 540, endsAfter: 540, prints: 'ENDED', waits: 540 },
    { deadline: 540, endsAfter: 9999, prints: 'RUNNING', waits: 540 },
    { deadline: 80, endsAfter: 9999, prints: 'RUNNING', waits: 60 },
    { deadline: -30, endsAfter: 9999, prints: 'RUNNING', waits: 0 },
    { deadline: -30, endsAfter: 0, prints: 'ENDED', waits: 0 },
  ])('deadline $deadline, job of $endsAfter s: $prints after $waits s', ({ deadline, endsAfter, prints, waits }) => {
    const loop = recipe(/`(D=540;[^`]+)`/)
      .replace('D=540', `D=${deadline}`)
      .replace('PROBE', `[ $NOW -ge ${1000 + endsAfter} ]`);
    expect(run(shell, `${CLOCK}; ${loop}; echo $((NOW-1000))`).stdout).toBe(`${prints}\n${waits}\n`);
  });
});

test('the administrator command hands its script over untouched, as the one argument, and keeps the status', () => {
  const commands = `  /bin/echo "$HOME" \`id\` $(id) \\n it's :) \\\nQOR2`;
  const command = recipe(/\n(IFS=.*)\n/s)
    .replace('COMMANDS', () => commands)
    .replace('/usr/bin/osascript', 'osascript');
  const { stdout, stderr, status } = run('bash', `set -e; osascript() { printf '%s\\0' "$@"; return 7; }\n${command}`);
  expect(stdout.split('\0').slice(0, -1)).toEqual([
    ...['-e', 'on run argv'],
    ...['-e', 'do shell script (item 1 of argv) with administrator privileges without altering line endings'],
    ...['-e', 'end run'],
    `set -e\n${commands}\n`,
  ]);
  expect({ stderr, status }).toEqual({ stderr: '', status: 7 });
});

test('a credential is encoded in one piece, by a command that is shown without it', () => {
  const json = JSON.stringify({ name: 'Almacén', data: 'ana / hunter2 $HOME\nhttps://db.example:5432/shop?ssl=on' });
  const command = recipe(/`([^`]*<JSON>[^`]*)`/).replace('<JSON>', () => json);
  expect(run('sh', command).stdout).toBe(Buffer.from(json).toString('base64'));
  expect(maskCmd(command)).not.toContain('hunter2');
});

test.each(["/Users/o'brien/My  Apps/$(id) `id`/review-ask.sh", '/Users/ana/old ZUV copy/review-ask.sh'])(
  'a shell reads the consult script at %s as that one word',
  (path) => {
    const word = recipe(/three arguments: (.*) '<model or seat>'/, systemString(path));
    expect(run('sh', `printf '%s\\n' ${word}`).stdout).toBe(`${path}\n`);
  },
);
