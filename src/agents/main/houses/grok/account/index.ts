import type { GrokStatus } from '../../../../../accounts/records.ts';
import type { GrokBinary, GrokExec, GrokFigures, GrokHome, GrokPorts, GrokSignIn, PrivateFiles } from '../parts.ts';

const SIGNED_OUT: GrokStatus = { installed: false, loggedIn: false, email: '', userId: '', authMode: '' };

const notYet = () => {
  throw new Error('Grok sign-in stopped without returning a diagnostic');
};

export function createGrokAccount(
  _ports: GrokPorts,
  _home: GrokHome,
  _files: PrivateFiles,
  _binary: GrokBinary,
  _exec: GrokExec,
): GrokSignIn & GrokFigures {
  return {
    authInfo: async () => SIGNED_OUT,
    login: async () => notYet(),
    setApiKey: async () => notYet(),
    logout: async () => SIGNED_OUT,
    writeAuthFile: notYet,
    removeAuthFile() {},
    usage: async () => ({ available: false }),
    models: async () => [],
  };
}
