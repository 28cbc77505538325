import type { Answer } from '../../../base/answer.ts';
import { showToast } from '../../../ui/page/index.ts';
import { waits } from '../../waits.ts';

export const refuse = (why: string) => showToast(why, waits.refusalNotice);

/** Tells the user when a save has failed: the page shows a change before the store has it. */
export async function confirmSaved(saving: Promise<Answer | undefined>, otherwise: string): Promise<boolean> {
  const saved = (await saving)?.ok === true;
  if (!saved) refuse(otherwise);
  return saved;
}
