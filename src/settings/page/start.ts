import type { PageContext } from '../../bridge/page/index.ts';
import { startKeys } from './keys/index.ts';
import { outside, type Ports } from './outside.ts';
import { openSubtasksModal, startSubtasks } from './subtasks/index.ts';
import { openSettings, startSettingsWindow } from './window/index.ts';

export function start(context: PageContext, ports: Ports): void {
  Object.assign(outside, context, ports);
  startSettingsWindow();
  startSubtasks();
  startKeys();
  context.api.onOpenSettings((tab) => {
    if (tab === 'telegram') outside.telegram.openWindow();
    else if (tab === 'subtasks') openSubtasksModal();
    else openSettings(tab);
  });
}
