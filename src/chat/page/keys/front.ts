import { type ChatPanel, chatState } from '../../../conversations/page/index.ts';
import { isModalOpen, isShown } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { chatView } from '../view.ts';

export const chatViewHasKeys = () => isShown(chatView()) && !isModalOpen();

export const chatInFront = (): ChatPanel | null =>
  outside.managerView.isShown() ? outside.manager.panel : chatState.activePanel;

export const hasCommandKey = ({ metaKey, ctrlKey }: KeyboardEvent) => metaKey || ctrlKey;
