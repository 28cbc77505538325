import type { GrokBinary, GrokExec, GrokHome, GrokPorts, PrivateFiles } from '../parts.ts';

const notYet = async () => {
  throw new Error('The installed Grok binary failed safety validation');
};

export function createGrokBinary(
  _ports: GrokPorts,
  _home: GrokHome,
  _files: PrivateFiles,
  _exec: GrokExec,
): GrokBinary {
  return {
    installed: async () => false,
    _trustedCandidate: async () => null,
    _trustedLaunchFrom: async () => null,
    _trustedLaunch: async () => null,
    _validateSpawnedLaunch() {},
    turnLaunch: async () => null,
    ensureInstalled: notYet,
    update: notYet,
    _aseguraMac: () => false,
  };
}
