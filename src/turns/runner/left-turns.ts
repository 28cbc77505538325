// The turns that an earlier page left with the engine, until its chats take them up.
import type { LeftTurn, ProgressEvent } from '../records.ts';
import type { LeftTurns, Parts } from './parts.ts';
import type { RunnerPorts } from './ports.ts';

export function createLeftTurns({ api }: RunnerPorts, { runs }: Parts): LeftTurns {
  const byChat = new Map<string, LeftTurn>();

  /** A turn may get its slot before its chat is opened, and nobody tells that again. */
  function noteWait({ reqId, waits }: ProgressEvent): void {
    const left = [...byChat.values()].find((one) => one.reqId === reqId);
    if (left && waits !== undefined) left.progress = { tokens: 0, ...left.progress, waits };
  }

  return {
    async load() {
      api.onProgress(noteWait);
      for (const left of await api.leftTurns()) byChat.set(left.convId, left);
    },

    isWaiting: (convId) => byChat.has(convId),

    takeUp(host) {
      const { turn: chat } = host.keys();
      const left = chat && byChat.get(chat);
      if (!left || !runs.takeUp(host, left)) return false;
      byChat.delete(chat);
      return true;
    },

    replaced: (convId) => void byChat.delete(convId ?? ''),

    stored(reqId) {
      for (const left of byChat.values()) if (left.reqId === reqId) byChat.delete(left.convId);
      api.turnStored(reqId);
    },
  };
}
