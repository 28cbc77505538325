import type { GrokHome, GrokPorts, PrivateFiles } from '../parts.ts';

const notYet = () => {
  throw new Error('Unsafe Grok private directory');
};

export function createPrivateFiles(_services: GrokPorts['services'], _home: GrokHome): PrivateFiles {
  return { _privateDir: notYet, _safeExistingDir: () => false, _writePrivateFile: notYet, readPrivateFile: notYet };
}
