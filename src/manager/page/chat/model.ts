import { _sinOpenCode } from '../../../accounts/catalog/retired.ts';
import { readStored } from '../../../base/storage.ts';
import { type ChatPanel, openModelChooser } from '../../../conversations/page/index.ts';
import { kbCtxMenu } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { CHOOSE_MODEL } from './texts.ts';

export function offerModels(panel: ChatPanel): void {
  panel.model = _sinOpenCode(readStored(outside.storage, 'zuvModel') ?? '') || null;
  panel.el.addEventListener('contextmenu', (event) => {
    event.preventDefault();
    event.stopPropagation();
    const { clientX, clientY } = event;
    kbCtxMenu(clientX, clientY, [{ label: CHOOSE_MODEL, fn: () => openModelChooser(panel, clientX, clientY) }]);
  });
}
