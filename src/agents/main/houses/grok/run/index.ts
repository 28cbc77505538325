import type { GrokBinary, GrokExec, GrokHome, GrokPorts, GrokProvider, PrivateFiles } from '../parts.ts';

export function createGrokExec(_ports: GrokPorts, _home: GrokHome, _binary: GrokBinary): GrokExec {
  return async () => {
    throw new Error('The Grok binary failed trust validation before spawn');
  };
}

export function createGrokRun(
  _ports: GrokPorts,
  _home: GrokHome,
  _files: PrivateFiles,
  _binary: GrokBinary,
  _exec: GrokExec,
): GrokProvider['run'] {
  return async () => {
    throw new Error('The Grok binary failed trust validation before spawn');
  };
}
