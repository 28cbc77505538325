// Grok and Muse, whose CLIs live in a private home and get rules of their own.
import { subscriptionProviderIsActive } from '../../../accounts/main/turn-scope.ts';
import type { IsolatedRun } from '../../../agents/main/houses/isolated-run.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { canonicalProductText } from '../../../ui/product-text.ts';
import { stopped, type Turn, type TurnOutcome, type TurnPrompt, turnFailure } from '../turn.ts';
import type { HousesPorts } from './ports.ts';

/** What makes the attempts renew the credential, or move to another account. */
const LOST_SESSION = { providerStatus: 401, providerDiagnostic: 'session expired' };

/**
 * What the user reads of a lost sign-in. It names no item of the menu: that depends on whether the refused sign-in is
 * still stored.
 */
const GROK_SIGNED_OUT = 'Grok no acepta tu sesión: conéctalo de nuevo desde el menú Cuentas.';

/**
 * Tells the agent where the user's home folder is. A "~" that it expanded itself would land inside the application's
 * folder.
 */
const homeSentence = (home: string) =>
  `The user's real home folder is ${home}: use that absolute path whenever the user says ~ or their home. ` +
  "Your own process HOME is a private application folder, never the user's.";

function rulesOf({ services }: MainContext, ports: HousesPorts, system: string, more: string[] = []): string {
  return [system, ports.texts().ZUV_TCC, ...more, homeSentence(services.folders.home)].join(' ');
}

function isolatedRun({ reqId, model = '', onProgress, readOnly }: Turn, prompt: TurnPrompt, head = ''): IsolatedRun {
  return {
    prompt: head + prompt.convo + prompt.directive,
    cwd: prompt.folder,
    reqId,
    model,
    onProgress,
    readOnly: !!readOnly,
  };
}

export async function runGrokTurn(
  context: MainContext,
  ports: HousesPorts,
  turn: Turn,
  prompt: TurnPrompt,
): Promise<TurnOutcome> {
  const rules = rulesOf(context, ports, ports.setting.systemText(turn.mode));
  // Its rules are an argument, which everybody on this computer can read. What the user wrote goes with the prompt.
  const instructions = prompt.instructions && `${prompt.instructions.trim()}\n\n`;
  const run = await ports.grok.grokRun({ ...isolatedRun(turn, prompt, instructions), rules });
  const { text = '', tokens = 0, error, hadAction, actions } = run;
  if (run.aborted) return stopped({ actions, safeToReplay: false });
  if (!error) return { text, tokens, actions: [], gptRan: false, hadAction };

  if (run.externalKill)
    throw turnFailure(error, { externalKill: true, safeToReplay: run.safeToReplay === true, actions });
  const lostSession = ports.grok.grokSinSesion(error) && { ...LOST_SESSION, hadAction: hadAction === true, actions };
  // A leased account is not connected here.
  const isOwn = lostSession && !subscriptionProviderIsActive('grok');
  const sentence = isOwn ? `${GROK_SIGNED_OUT} Detalle: ${error}` : error;
  throw turnFailure(sentence, { safeToReplay: !hadAction, ...lostSession });
}

export async function runMuseTurn(
  context: MainContext,
  ports: HousesPorts,
  turn: Turn,
  prompt: TurnPrompt,
): Promise<TurnOutcome> {
  const { ZUV_PRINCIPLES, ZUV_IDENTITY } = ports.texts();
  const system = ports.setting.systemText(turn.mode) + prompt.instructions;
  const rules = rulesOf(context, ports, system, [canonicalProductText(ZUV_PRINCIPLES), ZUV_IDENTITY]);
  const run = await ports.muse.metaRun(isolatedRun(turn, prompt, `${rules}\n\n`));
  const { text = '', tokens = 0, model, error, hadAction, actions, externalKill } = run;
  if (run.aborted) return stopped({ actions, safeToReplay: false });
  if (!error) return { text, tokens, model, actions: [], gptRan: false, hadAction };

  throw turnFailure(error, {
    safeToReplay: run.safeToReplay ?? (!externalKill && hadAction === false),
    hadAction,
    actions,
    ...(run.sinSesion && LOST_SESSION),
    ...(externalKill && { externalKill }),
  });
}
