import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { bundleForNode } from '../../tools/build.ts';
import { signInToCodex, signOutOfCodex } from './codex/account.ts';
import { type Scenario, stepsOf } from './scenario.ts';
import { type Command, DEFAULT_EMAIL, type Installation, type Run, stateOf } from './state.ts';

export { DEFAULT_REPLY, DEFAULT_USAGE, type Scenario, type Step } from './scenario.ts';
export { type Command, DEFAULT_EMAIL, type Run, SETUP_TOKEN } from './state.ts';

/** A test's hold on one executable. */
export interface Standin {
  path: string;
  signIn(email?: string): void;
  signOut(): void;
  /** What `--version` says, and what it says after an `update`. */
  setVersion(version: string, latest?: string): void;
  /** One scenario for each of the next turns, behind those that still wait. */
  script(...scenarios: Scenario[]): void;
  /** The same for the next runs of another command. */
  scriptCommand(command: Command, ...scenarios: Scenario[]): void;
  /** The scenario of every run of `command` (a turn) for which no other was chosen. */
  always(scenario: Scenario, command?: Command): void;
  /** A word that makes this program, and not the other, play the scenario when it stands in a prompt. */
  marker(scenario: Scenario): string;
  /** Lets every run pass that gate, now and later. */
  open(gate: string): void;
  /** The runs so far, oldest first: all of them, or those of one command. */
  runs(command?: Run['command']): Run[];
}

export interface Standins {
  claude: Standin;
  codex: Standin;
}

export async function buildStandins(kitFolder: string): Promise<void> {
  const programs = { claude: 'test/standins/claude/main.ts', codex: 'test/standins/codex/main.ts' };
  await bundleForNode(programs, join(kitFolder, 'standins'));
}

function install(kitFolder: string, name: keyof Standins, installation: Installation): Standin {
  const { path, codexHome } = installation;
  const state = stateOf(path);
  const bundle = join(kitFolder, 'standins', `${name}.cjs`);
  mkdirSync(state.folder, { recursive: true });
  // No shell and no `env` in between: they would add variables of their own, or need a PATH.
  // That line cannot hold a blank, which either of these paths may have.
  const node = /\s/.test(kitFolder) ? process.execPath : join(kitFolder, 'bin', 'node');
  const source = `#!${node}
require(${JSON.stringify(bundle)}).main(${JSON.stringify(installation)});
`;
  writeFileSync(path, source, { mode: 0o755 });

  function scriptCommand(command: Command, ...scenarios: Scenario[]): void {
    for (const scenario of scenarios) state.enqueue(command, stepsOf(scenario));
  }

  return {
    path,
    signIn: (email = DEFAULT_EMAIL) => (name === 'codex' ? signInToCodex(codexHome, email) : state.change({ email })),
    signOut: () => (name === 'codex' ? signOutOfCodex(codexHome) : state.change({ email: null })),
    setVersion: (version, latest) => state.change({ version, latest }),
    script: (...scenarios) => scriptCommand('turn', ...scenarios),
    scriptCommand,
    always: (scenario, command = 'turn') => state.keep(command, stepsOf(scenario)),
    marker(scenario) {
      const number = String(Math.floor(Math.random() * 1e9));
      state.keep(number, stepsOf(scenario));
      return `standin:${number}`;
    },
    open: state.open,
    runs: (command) => state.runs().filter((run) => !command || run.command === command),
  };
}

/** `codexHome` is where `codex.signIn()` writes, and where a `codex` without `CODEX_HOME` works. */
export function installStandins(
  kitFolder: string,
  binFolder: string,
  codexHome = join(binFolder, 'codex.home'),
): Standins {
  return {
    claude: install(kitFolder, 'claude', { path: join(binFolder, 'claude'), codexHome }),
    codex: install(kitFolder, 'codex', { path: join(binFolder, 'codex'), codexHome }),
  };
}
