// An agent CLI without the application, as the yardstick of what the application adds.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { cliPaths } from '../../src/accounts/main/cli-paths.ts';
import type { House } from '../agent-work.ts';
import type { World } from '../world.ts';

export const PROGRAM = { claude: 'CLAUDE_BIN', codex: 'CODEX_BIN' } as const;

export async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** By turns, so that both meet the same machine. */
export async function sideBySide(times: number, ours: () => Promise<unknown>, bare: () => Promise<unknown>) {
  const taken = { ours: [] as number[], bare: [] as number[] };
  for (let round = 0; round < times; round++) {
    taken.ours.push(await timed(ours));
    taken.bare.push(await timed(bare));
  }
  return taken;
}

/** The program with the arguments that the driver last gave it, and every line that it prints. */
export async function runBare(
  world: World,
  house: House,
  args: string[],
  onLine: (line: string) => void,
  prompt = 'Hola',
) {
  const child = spawn(cliPaths[PROGRAM[house]], args, { env: world.env, cwd: world.root });
  let rest = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) onLine(line);
  });
  child.stdin.on('error', () => {}).end(prompt);
  const [code] = await once(child, 'close');
  if (code !== 0) throw new Error(`The bare ${house} ended with code ${code}.`);
}

/** A driver's arguments, but for the files that go with its run: the one for the answer and that of the instructions. */
export function ownArguments(world: World, run: { args: string[]; rules?: string } | undefined): string[] {
  const { args = [], rules = '' } = run ?? {};
  const instructions = join(world.folder, 'instructions.txt');
  writeFileSync(instructions, rules);
  const files: Record<string, string> = {
    '-o': join(world.folder, 'answer.txt'),
    '--append-system-prompt-file': instructions,
  };
  return args.map((arg, at) => files[args[at - 1] ?? ''] ?? arg);
}
