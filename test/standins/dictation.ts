import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

export interface DictationScript {
  /** What each run prints first, one line every `pause` milliseconds. */
  opening?: string[];
  pause?: number;
}

export interface DictationStandin {
  path: string;
  /** Lines for the program that runs now. */
  say(...lines: string[]): void;
  /** The same without a line feed, down to half a character. */
  print(bytes: string | Uint8Array): void;
  /** Oldest first. */
  runs(): { pid: number; args: string[]; env: Record<string, string> }[];
}

/** A sample for a person who tries dictation by hand. */
export const SPOKEN_SAMPLE: DictationScript = {
  opening: ['READY', 'P revisa', 'P revisa las', 'P revisa las pruebas', 'F Revisa las pruebas.', 'P y', 'P y después'],
  pause: 600,
};

const PROGRAM = `
const fs = require('node:fs');
const speech = __filename + '.speech';
let printed = fs.statSync(speech).size;
const run = { pid: process.pid, args: process.argv.slice(2), env: process.env };
fs.appendFileSync(__filename + '.runs', JSON.stringify(run) + '\\n');
opening.forEach((line, place) => setTimeout(console.log, place * pause, line));
setInterval(() => {
  const bytes = fs.readFileSync(speech);
  process.stdout.write(bytes.subarray(printed));
  printed = bytes.length;
}, 10);
// Whoever started it is gone.
process.stdin.on('end', () => process.exit()).resume();
`;

/** Puts the program where an application that is built into the folder `application` looks for it. */
export function installDictation(application: string, script: DictationScript = {}): DictationStandin {
  const { opening = ['READY'], pause = 0 } = script;
  const path = join(dirname(application), 'helper', 'zuv-dictate');
  mkdirSync(dirname(path), { recursive: true });
  const settings = `const { opening, pause } = ${JSON.stringify({ opening, pause })};`;
  writeFileSync(path, `#!/usr/bin/env node\n${settings}${PROGRAM}`, { mode: 0o755 });
  for (const ending of ['speech', 'runs']) writeFileSync(`${path}.${ending}`, '');
  const print = (bytes: string | Uint8Array) => appendFileSync(`${path}.speech`, bytes);
  return {
    path,
    print,
    say: (...lines) => print(`${lines.join('\n')}\n`),
    runs: () =>
      readFileSync(`${path}.runs`, 'utf8')
        .split('\n')
        .slice(0, -1)
        .map((line) => JSON.parse(line)),
  };
}
