import { expect, test } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import { addChat, type ChatPanel } from '../../conversations/page/index.ts';
import { outside } from './outside.ts';
import { runnerPorts } from './runner-ports.ts';

test("the loop agent's waits are watched, and it needs no folder", () => {
  Object.assign(outside, { api: {}, loops: {}, managerView: {}, share: {}, telegram: {} });
  const { host, panel } = memoryChat([], null);
  const chat = { ...host, panel: panel as ChatPanel, isLive: false };
  addChat(chat);
  const { chats } = runnerPorts();
  expect([chats.all(), chats.manager(), chats.hasWorkspaceFolder(chat)]).toEqual([[chat], undefined, true]);
});
