// The key of the user's project, for an agent's commands alone. Before each of them the CLI runs what stands in the file
// that CLAUDE_ENV_FILE names. It does so among the command's arguments, which everybody on this computer can read: the
// key lies in a second file.
import { join, resolve } from 'node:path';
import { ownSettings, settingsIn } from '../../../accounts/main/claude-settings.ts';
import { PROJECT_KEY } from '../../../accounts/main/provider-variables.ts';
import { claudeForCommands, leadingPath } from '../../../accounts/main/sign-in/project-key.ts';
import { turnsFolder } from '../../../accounts/main/turn-scope.ts';
import { attempt, messageOf } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { recordOf, textOf } from '../../../base/json.ts';
import type { Environment, Services } from '../../../base/main/services.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { shellWord } from '../../../base/paths.ts';
import type { MainContext } from '../../../bridge/main/context.ts';

export interface CommandKey {
  folder: string;
  /** For CLAUDE_ENV_FILE. */
  file: string;
  remove(): void;
}

interface Run {
  folder: string;
  env: Environment;
  isForeign: boolean;
}

/** The file that the CLI would read without ours. */
function chosenFile(services: Services, { folder, env, isForeign }: Run): string | undefined {
  const ofProject = (name: string) => settingsIn(services.fs, join(folder, '.claude'), name);
  const settings = [
    ...(isForeign ? [] : ['settings.local.json', 'settings.json'].map(ofProject)),
    ownSettings(services, env),
    { env },
  ];
  const chosen = settings.map((some) => textOf(recordOf(some.env).CLAUDE_ENV_FILE)).find(Boolean);
  return chosen && resolve(folder, chosen);
}

const runs = (file: string) => `[ ! -r ${shellWord(file)} ] || . ${shellWord(file)}\n`;

/** Writes the files of one run. What a crash leaves goes with the turns' folders. */
export function writeCommandKey(context: MainContext, key: string, run: Run): CommandKey | undefined {
  const { services, profile } = context;
  const { fs } = services;
  const folder = join(turnsFolder(profile), `clave-${randomHex(8)}`);
  const remove = () => void attempt(() => fs.rmSync(folder, { recursive: true, force: true }));
  const [file, keyFile] = [join(folder, 'antes.sh'), join(folder, 'clave.sh')];
  try {
    const own = chosenFile(services, run);
    const path = leadingPath(claudeForCommands(context));
    fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
    const exported = `export ANTHROPIC_API_KEY=${shellWord(key)} ${PROJECT_KEY}=${shellWord(key)}\n`;
    fs.writeFileSync(keyFile, exported, { flag: 'wx', mode: PRIVATE });
    fs.writeFileSync(file, runs(keyFile) + (own ? runs(own) : '') + path, { flag: 'wx', mode: PRIVATE });
    return { folder, file, remove };
  } catch (failure) {
    // The agent works all the same. Nothing but a command that needs the key fails.
    context.logError(`project key: ${messageOf(failure)}`);
    remove();
    return undefined;
  }
}
