import { expect, test, vi } from 'vitest';
import { memoryChat } from '../../../../test/chat-host.ts';
import { type ChatPanel, chatState } from '../../../conversations/page/index.ts';
import { panelsBeside } from './places.ts';

vi.stubGlobal('navigator', { platform: 'Linux' });

test('an agent whose panel goes reaches nobody by a number: those who stay have new ones', () => {
  const panelOf = (convId: string) => memoryChat([], convId).panel as ChatPanel;
  const stays = [panelOf('b'), panelOf('c')];
  chatState.panels.push(...stays);
  expect(panelsBeside(stays[0] as ChatPanel)).toEqual(stays);
  expect(panelsBeside(Object.assign(panelOf('a'), { _leaving: true }))).toEqual([]);
});
