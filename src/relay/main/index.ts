import { join } from 'node:path';
import type { MainContext } from '../../bridge/main/context.ts';

export { createFiles, type Files } from './files/index.ts';
export {
  type Engine,
  type EngineLink,
  type EnginePorts,
  type RelayPage,
  register,
  startEngineRelay,
} from './link/index.ts';
export {
  createLocalPlatform,
  type LocalPlatform,
  type LocalPlatformPorts,
  type ServerKey,
} from './local/index.ts';
export { registerFlowMaker } from './pages/index.ts';

/** What the main window of an engine shows. */
export function relayPage({ services: { folders } }: MainContext): { page: string; bridgeScript: string } {
  return { page: join(folders.application, 'relay.html'), bridgeScript: join(folders.application, 'relay.js') };
}
