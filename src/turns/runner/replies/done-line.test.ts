import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';

const GOES_ON = 'Sigue corriendo en segundo plano, te aviso cuando termine.\n@@ZUV:summary:Compila@@';

test.each([
  ["an agent's", 'c1', /^c1\|/, [expect.stringMatching(/ — Compila · /)]],
  ["not the manager's", null, /^zuv\|/, []],
])('work that goes on after a reply is told below it: %s', async (_whose, convId, key, running) => {
  const opened = openRunner({ outcome: {} });
  const chat = opened.chat([], convId);
  const ownChat: Partial<ChatHost> = {
    keys: () => ({ turn: '__zuv_manager__', doneLine: 'zuv', repairs: 'zuv', queue: '__zuv__' }),
    save: () => true,
    saveProven: () => true,
  };
  await opened.write({ ...chat, host: convId ? chat.host : { ...chat.host, ...ownChat } }, 'Compila el instalador');
  await opened.asked[0]?.answer(GOES_ON);
  const { appRk, appSummary, runTask } = chat.panel.history.at(-1) ?? {};
  expect([appSummary, appRk, [runTask].filter(Boolean)]).toEqual(['Compila', expect.stringMatching(key), running]);
});
