// Signing in to Grok: with a code that the user confirms in the browser, or with a key of xAI's API.
import { attemptAsync, messageOf } from '../../../../../base/answer.ts';
import { textOf } from '../../../../../base/json.ts';
import { APP_NAME } from '../../../../../base/product.ts';
import { KiB } from '../../../../../base/sizes.ts';
import { createTail } from '../../../../../base/tail.ts';
import { waits } from '../../../../waits.ts';
import type { GrokBinary, GrokExec, GrokHome, GrokPorts, GrokSignIn } from '../parts.ts';
import { grokFailureMessage } from '../wording.ts';
import { type AuthStore, leasedStore, storeOfApiKey } from './auth-store.ts';
import { parseDeviceAuthOutput } from './device-auth.ts';
import { xaiRequestJson } from './xai-api.ts';

/** The form of a key. It travels in a header, which takes neither blanks nor the signs of a word processor. */
const KEY = /^[!-~]{1,8192}$/;
/** Characters of what the CLI prints during a sign-in. */
const OUTPUT_MAX = 32 * KiB;

export function createGrokSignIn(
  { services }: GrokPorts,
  home: GrokHome,
  store: AuthStore,
  binary: GrokBinary,
  exec: GrokExec,
): GrokSignIn {
  const isInstalled = async () => (await attemptAsync(binary.installed)) ?? false;
  const authInfo = async () => ({ installed: await isInstalled(), ...store.read() });

  const login: GrokSignIn['login'] = async (onStage, onDeviceAuth) => {
    await binary.ensureInstalled(onStage);
    onStage?.('Starting secure xAI device sign-in…');
    const output = createTail(OUTPUT_MAX);
    let isAsked = false;

    function hear(_stream: string, text: string): void {
      output.add(text);
      const deviceAuth = isAsked ? undefined : parseDeviceAuthOutput(output.text, services.endpoints.xaiAccounts);
      if (!deviceAuth) return;
      isAsked = true;
      onStage?.(`Enter the code shown in ${APP_NAME} on the xAI page…`);
      onDeviceAuth?.(deviceAuth);
    }

    try {
      await exec(home.bin, ['login', '--device-auth'], { timeoutMs: waits.grokSignIn, onOutput: hear });
    } catch (failure) {
      if (messageOf(failure) === 'Grok timed out') throw failure;
      const said = output.text ? { message: output.text } : failure;
      throw new Error(grokFailureMessage(said, 'Grok sign-in stopped without returning a diagnostic'));
    }
    store.makePrivate();
    return authInfo();
  };

  return {
    authInfo,
    login,
    async setApiKey(given, onStage) {
      const key = textOf(given).trim();
      if (!KEY.test(key)) throw new Error('Enter a valid xAI API key');
      await binary.ensureInstalled(onStage);
      onStage?.('Validating the xAI API key…');
      await xaiRequestJson(services, '/v1/models', key);
      store.write(storeOfApiKey(key, services.clock.now()));
      return authInfo();
    },
    async logout() {
      // Without a program there is nothing but the file.
      await attemptAsync(() => exec(home.bin, ['logout'], { timeoutMs: waits.grokSignOut }));
      const info = await attemptAsync(() => {
        store.remove();
        return authInfo();
      });
      if (!info || info.loggedIn) throw new Error('Grok sign-out failed');
      return info;
    },
    writeAuthFile: (contents) => store.write(leasedStore(contents)),
    removeAuthFile: store.remove,
  };
}
