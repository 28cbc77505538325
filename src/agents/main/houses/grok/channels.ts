// What the page asks of the application's own Grok provider.
import type { GrokStatus, ModelEntry } from '../../../../accounts/records.ts';
import { type Answer, attempt, type Refusal } from '../../../../base/answer.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { GrokHousePorts } from './index.ts';
import type { GrokInstances } from './instances.ts';
import { grokFailureMessage } from './wording.ts';

/**
 * The model list comes as a function of its own, since it is not read from the provider directly.
 */
export interface GrokSources extends Pick<GrokInstances, 'grokProvider'> {
  grokModels(): Promise<ModelEntry[]>;
}

/**
 * Stands in when a failure carries no usable text, and is the only text a failed sign-out gives.
 */
const UNEXPLAINED = 'Grok operation stopped without returning a diagnostic';

const refusal = (error: string): Refusal => ({ ok: false, error });

export function registerGrokChannels(context: MainContext, ports: GrokHousePorts, grok: GrokSources): void {
  const { registry } = context;
  const { grokProvider, grokModels } = grok;
  // Counts the operations inside `answering`. Together with `stage` it is shared by all channels
  // registered here.
  let running = 0;
  let stage = '';

  // Keeps the last text, so that the end of an operation knows whether the page still shows one.
  function onStage(text: string): void {
    stage = text;
    context.sendToPage('grok:stage', text);
  }

  /** Answers a failure as a refusal. Operations may share an installation: the last to end clears the stage. */
  async function answering<T>(operation: () => Promise<T>): Promise<T | Refusal> {
    running++;
    try {
      return await operation();
    } catch (failure) {
      return refusal(grokFailureMessage(failure, UNEXPLAINED));
    } finally {
      running--;
      // With two operations open, the first to end takes the count from 2 to 1 and leaves the
      // stage; the second takes it to 0 and sends the empty text.
      if (running === 0 && stage) onStage('');
    }
  }

  // The sign-in is read again before the usage, and one waits for the other.
  async function refresh(): Promise<void> {
    const { signIn, usage } = ports.accounts();
    await signIn.refreshAuthInfo();
    await usage.refreshUsage();
  }

  // A provider that returns without a sign-in has not thrown, so that case is turned into a
  // refusal here. A session of another house is kept: Grok's is saved only when there is none.
  async function complete(status: GrokStatus, notDone: string): Promise<Answer<GrokStatus>> {
    if (!status.loggedIn) return refusal(notDone);
    const { signIn } = ports.accounts();
    // Without it the next start makes one, since Grok is signed in.
    if (!signIn.isLoggedIn()) attempt(() => signIn.saveSession({ type: 'grok' }));
    await refresh();
    // Sent after the refresh, so a page that reads the accounts on this event finds the new state.
    context.sendToPage('zuv:auth-changed');
    return { ok: true, ...status };
  }

  registry.handle('auth:grok-setup', () =>
    answering(async () => {
      const result = await grokProvider().ensureInstalled(onStage);
      // Awaited before the answer, so the account information has been refreshed when the page
      // learns of the installation.
      await ports.accounts().signIn.refreshAuthInfo();
      return { ok: true, installed: 'installed' in result, version: 'version' in result ? result.version : '' };
    }),
  );
  registry.handle('auth:grok-login', () =>
    answering(async () => {
      const status = await grokProvider().login(onStage, (auth) => context.sendToPage('grok:device-auth', auth));
      return complete(status, 'Grok sign-in was not completed.');
    }),
  );
  registry.handle('auth:grok-set-key', (key) =>
    answering(async () => complete(await grokProvider().setApiKey(key, onStage), 'The xAI API key was not stored.')),
  );
  // Stands outside `answering`: it reports no stage and must not clear that of an operation still
  // running.
  registry.handle('auth:grok-logout', async () => {
    try {
      await grokProvider().logout();
      const { signIn } = ports.accounts();
      // A session of another house outlives the sign-out from Grok.
      if (signIn.sessionType() === 'grok') signIn.clearLogin();
      await refresh();
      return { ok: true };
    } catch {
      return refusal(UNEXPLAINED);
    }
  });
  registry.handle('auth:grok-update', () => answering(() => grokProvider().update(onStage)));
  registry.handle('grok:models', grokModels);
  registry.handle('grok:usage', () => grokProvider().usage());
}
