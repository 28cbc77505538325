import { attempt } from '../../../base/answer.ts';
import { loadConversation } from '../../../conversations/page/index.ts';
import { beforeLeaving } from '../../../shell/page/index.ts';
import { sendAtStart } from '../../writer/send.ts';
import { followReplacements, kbUiEnviaADisco, pageWriter } from './disk.ts';
import { loadChatsBy } from './mount.ts';
import { followReplacedList } from './replaced.ts';
import { persistWs } from './save.ts';

export function startLayout(): void {
  followReplacements(followReplacedList);
  loadChatsBy(loadConversation);
  attempt(() => sendAtStart(pageWriter()));
  beforeLeaving(() => {
    attempt(persistWs);
    kbUiEnviaADisco(true);
  });
}
