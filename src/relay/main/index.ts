/*
 * Joins the relay to the main process and passes on the parts that others start themselves.
 * `register` does its work in every mode but yields a page only for an engine; that page is a
 * required argument of `startEngineRelay`, which is not called here. `relayPage` only builds paths
 * and loads nothing.
 */
import { join } from 'node:path';
import type { Accounts } from '../../accounts/main/index.ts';
import type { Agents } from '../../agents/main/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { Turns } from '../../turns/main/index.ts';
import { type RelayPage, registerPage } from './link/index.ts';
import type { OwnersMac } from './mac/index.ts';
import { registerFlowMaker } from './pages/index.ts';

export { createFiles, type Files } from './files/index.ts';
export {
  type Engine,
  type EngineLink,
  type EnginePorts,
  type RelayPage,
  startEngineRelay,
} from './link/index.ts';
export {
  createLocalPlatform,
  type LocalPlatform,
  type LocalPlatformPorts,
  type ServerKey,
} from './local/index.ts';

interface AgentWork {
  accounts: Accounts;
  agents: Agents;
  turns: Turns;
  ownersMac: OwnersMac;
}

/** Answers an engine's page, which `startEngineRelay` speaks through. */
export function register(context: MainContext & AgentWork): RelayPage | undefined {
  context.ownersMac.start();
  // `hasSession` comes after the spread, so it wins over a field of that name in the context. It
  // travels without `signIn` as its `this`.
  registerFlowMaker(context, { ...context, hasSession: context.accounts.signIn.hasSession });
  // Undefined in other modes, so a caller must check before it starts the link.
  return context.modes.ZUV_ENGINE_RELAY ? registerPage(context) : undefined;
}

/** What the main window of an engine shows. */
export function relayPage({ services: { folders } }: MainContext): { page: string; bridgeScript: string } {
  return { page: join(folders.application, 'relay.html'), bridgeScript: join(folders.application, 'relay.js') };
}
