/*
 * Gives a panel the model stored under a key, and its context menu one entry that opens the model
 * chooser where the menu was opened.
 */
import { _sinOpenCode } from '../../../accounts/catalog/retired.ts';
import { readStored } from '../../../base/storage.ts';
import { kbCtxMenu } from '../../../ui/page/index.ts';
import { offerChatMenu } from '../grid/index.ts';
import { openModelChooser } from '../model/index.ts';
import { outside } from '../outside.ts';
import type { ChatPanel } from '../panel.ts';

export function offerModels(panel: ChatPanel, key: string, label: string): void {
  // Any falsy result becomes null, the one form of "no model".
  panel.model = _sinOpenCode(readStored(outside.storage, key) ?? '') || null;
  offerChatMenu(panel.el, (x, y) => kbCtxMenu(x, y, [{ label, fn: () => openModelChooser(panel, x, y) }]));
}
