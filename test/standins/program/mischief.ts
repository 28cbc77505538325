import { existsSync, readFileSync } from 'node:fs';
import type { Step } from '../scenario.ts';
import type { State } from '../state.ts';
import type { Turn } from './job.ts';
import { STDERR, STDOUT, write } from './output.ts';

type StepOf<Kind> = Extract<Step, { do: Kind }>;

const LOOK_EVERY_MS = 10;
const MEGABYTE = 2 ** 20;

/** Everything that a reader of JSON lines can trip over, ending in bytes that are no UTF-8. */
export const NONSENSE = Buffer.concat([
  Buffer.from(
    [
      '\u001b[33mWarning:\u001b[0m this is not JSON',
      '',
      '{"type":"assistant","message":',
      'null',
      '42',
      '"text"',
      '[]',
      '{}',
      '{"type":7}',
      '{"type":"unheard_of"}',
      '{"type":"assistant"}',
      '{"type":"assistant","message":{"content":[null]}}\r',
      '',
    ].join('\n'),
  ),
  Buffer.from([0xff, 0xfe, 0x00, 0x80, 0x0a]),
]);

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** A run that a failed test left waiting ends with its world. */
export async function waitAt(place: string, state: State, mayPass: () => boolean): Promise<void> {
  state.record({ waitingAt: place });
  while (!mayPass()) {
    if (!existsSync(state.folder)) process.exit(1);
    await pause(LOOK_EVERY_MS);
  }
  state.record({ waitingAt: null });
}

export function flood({ megabytes, as = 'events' }: StepOf<'flood'>, turn: Turn): void {
  const filler = 'x'.repeat(1000);
  const piece = { events: turn.think(filler) || filler, line: filler, stderr: `WARN ${filler}\n` }[as];
  const block = Buffer.from(piece.repeat(64));
  for (let sent = 0; sent < megabytes * MEGABYTE; sent += block.length) write(as === 'stderr' ? STDERR : STDOUT, block);
  if (as === 'line') write(STDOUT, '\n');
}

/** Like the real `claude`, it puts the text of the user's file before the command. */
export async function runShell(command: string): Promise<void> {
  const { spawn } = await import('node:child_process');
  const { CLAUDE_ENV_FILE: file } = process.env;
  const before = file && existsSync(file) ? readFileSync(file, 'utf8') : '';
  const shell = spawn('/bin/sh', ['-c', `${before}\n${command}`], { stdio: ['ignore', 'ignore', 'inherit'] });
  await new Promise((resolve) => shell.on('exit', resolve));
}

/** Answers the process id once the process is ready for its signals. It too ends with its world. */
export async function startGrandchild({ ignoreTerm, ownGroup }: StepOf<'grandchild'>, state: State): Promise<number> {
  const { spawn } = await import('node:child_process');
  const source = `
    const fs = require('node:fs');
    ${ignoreTerm ? "process.on('SIGTERM', () => {});" : ''}
    setInterval(() => fs.existsSync(${JSON.stringify(state.folder)}) || process.exit(), 200);
    fs.closeSync(3);`;
  const child = spawn(process.execPath, ['-e', source], {
    stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
    detached: ownGroup,
  });
  await new Promise((resolve) => child.stdio[3]?.on('close', resolve));
  if (!child.pid) throw new Error('The grandchild did not start.');
  return child.pid;
}
