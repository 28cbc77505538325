import { chatView } from '../../../chat/page/index.ts';
import { $, isShown } from '../../../ui/page/index.ts';
import { checkWsFolder } from './check.ts';
import { relocateActiveWs } from './choose.ts';
import { stopLockedAgents } from './lock.ts';

export function startFolders(): void {
  $('wsLockBtn').addEventListener('click', ({ detail }) => {
    if (detail < 2) void relocateActiveWs();
  });
  $('wsLockStop').addEventListener('click', stopLockedAgents);
  window.addEventListener('focus', () => {
    if (isShown(chatView())) void checkWsFolder();
  });
}
