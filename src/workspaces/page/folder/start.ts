import { chatView } from '../../../conversations/page/index.ts';
import { $, isShown } from '../../../ui/page/index.ts';
import { newcomers } from '../newcomers.ts';
import { checkFolder, checkWsFolder } from './check.ts';
import { relocateActiveWs } from './choose.ts';
import { missingFolders, stopLockedAgents } from './lock.ts';

export function startFolders(): void {
  newcomers.add({
    describe: () => [],
    refuse: async () => true,
    welcome({ workspaces }) {
      for (const { folder = '' } of workspaces) if (missingFolders.get(folder)?.isUnasked) void checkFolder(folder);
    },
  });
  $('wsLockBtn').addEventListener('click', ({ detail }) => {
    if (detail < 2) void relocateActiveWs();
  });
  $('wsLockStop').addEventListener('click', stopLockedAgents);
  window.addEventListener('focus', () => {
    if (isShown(chatView())) void checkWsFolder();
  });
}
