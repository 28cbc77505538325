import { attempt } from '../../../base/answer.ts';
import { beforeLeaving } from '../../../shell/page/index.ts';
import { sendAtStart } from '../../writer/send.ts';
import { kbUiEnviaADisco, pageWriter } from './disk.ts';
import { persistWs } from './save.ts';

export function startLayout(): void {
  attempt(() => sendAtStart(pageWriter()));
  beforeLeaving(() => {
    attempt(persistWs);
    kbUiEnviaADisco(true);
  });
}
