import { execFile } from 'node:child_process';
import { normalize } from 'node:path';
import { buildTestKit } from '../test/kit.ts';
import { createWorld } from '../test/world.ts';
import { checkImports } from './imports.ts';
import { runInTerminal } from './process.ts';
import { setUp } from './setup.ts';

const TARGETS = ['tools/targets/pure.json', 'tools/targets/main.json', 'tools/targets/page.json', 'tsconfig.json'];

/** What a tool printed when it failed; nothing when it passed. */
function complaintOf(tool: string, args: string[]): Promise<string> {
  return new Promise((resolve) => {
    execFile(`node_modules/.bin/${tool}`, args, { maxBuffer: 2 ** 26 }, (error, stdout, stderr) =>
      resolve(error ? `${stdout}${stderr}`.trim() || error.message : ''),
    );
  });
}

async function checkTypes(): Promise<string[]> {
  const outputs = await Promise.all(TARGETS.map((target) => complaintOf('tsc', ['-p', target, '--pretty', 'false'])));
  return [...new Set(outputs.flatMap((output) => (output ? output.split(/\n(?=\S)/) : [])))];
}

async function checkSource(folders: string[]): Promise<boolean> {
  const asked = (line: string) => folders.length === 0 || folders.some((folder) => line.startsWith(folder));
  const [types, lint] = await Promise.all([
    checkTypes(),
    complaintOf('biome', ['check', '--error-on-warnings', ...folders]),
  ]);
  const findings = { types: types.filter(asked), lint: lint ? [lint] : [], imports: checkImports().filter(asked) };
  for (const [name, lines] of Object.entries(findings)) {
    console.log(lines.length === 0 ? `✓ ${name}` : `✗ ${name}\n${lines.join('\n')}`);
  }
  return Object.values(findings).every((lines) => lines.length === 0);
}

/** `npm test -- src/board` checks one folder; from the first option on (`-t name`), the words go to Vitest. */
export async function run(args: string[]): Promise<number> {
  const firstOption = args.findIndex((arg) => arg.startsWith('-'));
  const folders = (firstOption < 0 ? args : args.slice(0, firstOption)).map(normalize);
  const chromium = setUp('testing');
  if (!chromium) return 1;
  const sourceIsSound = await checkSource(folders);

  const kit = await buildTestKit(chromium);
  try {
    const { env } = createWorld(kit);
    const vitest = ['node_modules/vitest/vitest.mjs', 'run', ...args];
    const { CI, ZUV_TEST_WINDOWS } = process.env;
    const NO_COLOR = process.stdout.isTTY ? undefined : '1';
    const code = await runInTerminal(process.execPath, vitest, { ...env, CI, NO_COLOR, ZUV_TEST_WINDOWS });
    if (!sourceIsSound) console.error('The checks of the source failed: see the top of this output.');
    return sourceIsSound ? code : 1;
  } finally {
    kit.remove();
  }
}
