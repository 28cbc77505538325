import { pause } from '../../base/clock.ts';
import {
  askConfirm,
  type ConfirmAnswer,
  isModalOpen,
  isNaming,
  isPopupOpen,
  type Question,
} from '../../ui/page/index.ts';
import { isInUse } from '../../workspaces/page/index.ts';
import { waits } from '../waits.ts';
import { outside } from './outside.ts';

/**
 * Asks a question that comes by itself. It waits for whatever the user has open or is doing, and comes back when
 * another one has taken its place. One that is no longer wanted by then counts as cancelled.
 */
export async function askPatiently(
  question: Question,
  isWanted = () => true,
  isBusy = isInUse,
): Promise<Exclude<ConfirmAnswer, 'replaced'>> {
  const isOccupied = () => isModalOpen() || isPopupOpen() || isNaming() || isBusy();
  while (isWanted() && isOccupied()) await pause(outside.clock, waits.pageInUse);
  if (!isWanted()) return 'cancel';
  const answer = await askConfirm({ ...question, comesUnasked: true });
  return answer === 'replaced' ? askPatiently(question, isWanted, isBusy) : answer;
}
