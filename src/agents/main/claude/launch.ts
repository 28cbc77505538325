// Starts the child of a granted slot, in one synchronous step.
import type { ChildProcess } from 'node:child_process';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { subscriptionEnvForProvider } from '../../../accounts/main/credential-env.ts';
import { credencialDeProveedor } from '../../../accounts/main/turn-scope.ts';
import { attempt } from '../../../base/answer.ts';
import { numberOf } from '../../../base/json.ts';
import type { Environment } from '../../../base/main/services.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ClaudeResumeEntry } from '../continuation/index.ts';
import { CRUCE_MAX_MS, NOTA_REANUDA } from '../continuation/notes.ts';
import { whenEnded } from '../processes/groups.ts';
import { secretsOf, tokensOf, withoutSecrets } from '../secrets.ts';
import { sayOfFolder } from './arrivals.ts';
import type { Version } from './choice.ts';
import { construyeArgs } from './cli-args.ts';
import { writeCommandKey } from './command-key.ts';
import type { CompatSetup } from './compat-setup.ts';
import { archivoConsultas } from './consults.ts';
import { failedStart, refusedContinuation } from './failures.ts';
import { inForeground, UNTIL_DONE } from './foreground.ts';
import { writeInstructions } from './instructions.ts';
import { keyGuard } from './key-guard.ts';
import type { ClaudePorts, ClaudeRun } from './ports.ts';

export interface Launch {
  child: ChildProcess;
  folder: string;
  /** What it reads on its standard input. */
  prompt: string;
  /** It goes on in an earlier session: the turn's own after a cut, or the chat's previous one. */
  resumed: boolean;
  /** Present after a cut. */
  entry?: ClaudeResumeEntry;
  /** The account of the Claude credential; 0 without one. */
  account: number;
  /** Its key is not the user's own, which the CLI renews by itself. */
  isLeased: boolean;
  consultFile?: string;
  /** The text without the credentials that the child was given. */
  hideCredentials(text: string): string;
  /** The same for its answer, which loses nothing but the tokens. */
  hideTokens(text: string): string;
}

/** Starts the run's child, on a CLI of this version. Throws when it could not be started. */
export function launchClaude(
  context: MainContext,
  ports: ClaudePorts,
  run: ClaudeRun,
  version: Version | null,
  compat?: CompatSetup,
): Launch {
  const { services, modes, profile } = context;
  const { clock, fs } = services;
  const { folder, system: told, unread = '' } = ports.turnSetting(run);
  const entry = compat ? undefined : ports.continuation.resumeEntry(run.reqId);
  const cruce = compat || entry || !run.cruce?.sid ? undefined : run.cruce;
  const credential = credencialDeProveedor('claude');
  const account = numberOf(credential?.account_id);
  // Checked again here: the wait for a slot may have outlasted the session's cache, or the account.
  if (cruce && (cruce.cuenta !== account || clock.now() - cruce.at >= CRUCE_MAX_MS)) throw refusedContinuation();

  const resume = (entry ?? cruce)?.sid;
  const { model, noTools, noMcp } = run;
  const consultFile = attempt(() => archivoConsultas(fs, profile, run.reqId || 'turno'));
  const followed = modes.ZUV_LOCAL;
  const own = ports.signIn.claudeRunEnv();
  const given = compat?.env ?? { ...own.env, ...subscriptionEnvForProvider('claude', modes) };
  const env: Environment = {
    ...(followed ? given : inForeground(given)),
    ...UNTIL_DONE,
    ...(consultFile && { ZUV_CONSULTAS_FILE: consultFile }),
  };
  const { isForeign, further } = sayOfFolder(context, { folder, env, version, noTools });
  const needsKey = own.projectKey && !compat && !credential && !noTools;
  const commandKey = needsKey ? writeCommandKey(context, own.projectKey, { folder, env, isForeign }) : undefined;
  if (commandKey) env.CLAUDE_ENV_FILE = commandKey.file;
  // For a compatible house it always does without the folder's settings.
  const system = isForeign || compat ? told + unread : told;
  const instructions = writeInstructions(context, system);
  const removeFiles = () => {
    commandKey?.remove();
    instructions?.remove();
  };
  const appendSysFile = instructions?.path;
  const prompt = entry ? entry.nota || NOTA_REANUDA : run.prompt;
  const hiding = (secrets: string[]) => (text: string) => withoutSecrets(text, [...(compat?.keys ?? []), ...secrets]);
  let child: ChildProcess;
  try {
    const settings = compat ? undefined : keyGuard(context, env, further, commandKey);
    const call = { model, noTools, noMcp, appendSysFile, compat: compat?.args, settings, isForeign, followed, resume };
    const args = construyeArgs(ports.effort, call);
    child = ports.processes.spawn(cliPaths.CLAUDE_BIN, args, { cwd: folder, env, detached: true });
  } catch (failure) {
    removeFiles();
    throw failedStart(fs, failure as Error, folder);
  }
  whenEnded(child, removeFiles);
  return {
    child,
    folder,
    // A full disk costs nobody his agent: the CLI works without one, too.
    prompt: instructions ? prompt : `${system}\n\n${prompt}`,
    resumed: !!resume,
    entry,
    account,
    isLeased: !!compat || !!credential,
    consultFile,
    hideCredentials: hiding(secretsOf({ ANTHROPIC_API_KEY: own.projectKey, ...env }, credential)),
    hideTokens: hiding(tokensOf(env, credential)),
  };
}
