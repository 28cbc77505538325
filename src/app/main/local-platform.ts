/*
 * Starts the local platform and, beside it, the mirror that supplies the web server with account
 * state and texts.
 */
import { attempt } from '../../base/answer.ts';
import { DOCS_DE_PROYECTO } from '../../prompts/main/index.ts';
import { createLocalPlatform, type LocalPlatformPorts, type ServerKey } from '../../relay/main/index.ts';
import { langInstruction } from '../../turns/language.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import type { AppContext } from './context.ts';
import { PERMISSIONS } from './window.ts';

/** Starts to give the web server what it needs for work in its user's cloud. */
function startKeyMirror({ keyMirror, accounts, turns }: AppContext): void {
  const { ZUV_CLI_SYSTEM, MAC3_LOCAL_TXT, ZUV_DISPONIBILIDAD } = turns.texts();
  keyMirror.arranca({
    estado: accounts.settings.loadSubscriptionsState,
    // Made anew for each language asked for, with the language instruction in front of the system
    // text.
    texto: (language) => `${langInstruction(language)} ${ZUV_CLI_SYSTEM}`,
    docs: () => DOCS_DE_PROYECTO,
    // Lists both texts twice, as they stand and in their canonical product wording.
    quita: () => [MAC3_LOCAL_TXT, ZUV_DISPONIBILIDAD].flatMap((text) => [text, canonicalProductText(text)]),
  });
}

export function startLocalPlatform(
  context: AppContext,
  key: ServerKey,
  startRelay: LocalPlatformPorts['startRelay'],
): Promise<void> {
  // A mirror that fails to start must not keep the platform from starting.
  attempt(() => startKeyMirror(context));
  const platform = createLocalPlatform(context, { key, permissions: PERMISSIONS, startRelay });
  // Set before `start()`, so whatever runs during the start already finds the platform on the
  // frame.
  context.frame.localPlatform = platform;
  return platform.start();
}
