import { createGrokAccount } from './account/index.ts';
import { createGrokBinary } from './binary/index.ts';
import { createPrivateFiles } from './binary/private-files.ts';
import { createGrokHome, type GrokFolders } from './home.ts';
import type { GrokExec, GrokPorts, GrokProvider } from './parts.ts';
import { createGrokExec, createGrokRun } from './run/index.ts';

/** Makes a provider. Starts nothing and makes no folder. */
export function createGrokProvider(ports: GrokPorts, folders: GrokFolders): GrokProvider {
  const home = createGrokHome(ports.services, folders);
  const files = createPrivateFiles(ports.services, home);
  // The program is validated by running it, and runs only when it is trusted.
  const exec: GrokExec = (command, args, options) => runner(command, args, options);
  const binary = createGrokBinary(ports, home, files, exec);
  const runner = createGrokExec(ports, home, binary);
  return {
    home,
    ...binary,
    ...createGrokAccount(ports, home, files, binary, exec),
    run: createGrokRun(ports, home, files, binary, exec),
  };
}
