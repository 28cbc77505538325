// What of the owner's words goes along with a chat that he shares. He may choose anew, for everybody who has it.
import { messageOf } from '../../base/answer.ts';
import { create, learnShareService, showSentence } from '../../ui/page/index.ts';
import { chooseAlong } from '../chats/choice.ts';
import { NOTHING_ALONG, wordsAlong } from '../chats/owner-context.ts';
import { inOneSentence } from '../members.ts';
import type { Along, ChatShareRecord } from '../records.ts';
import { alongTicks } from './along-ticks.ts';
import { outside } from './outside.ts';
import { reasonOf } from './texts.ts';

const TAKE_OUT = 'Quitárselas';
const NOT_TAKEN = 'Los demás tienen todavía lo que has quitado';
const NOT_FOUND = 'el servicio no encuentra este chat con la cuenta que usas ahora.';
const UNSAVED = '⚠ No he podido guardarlo: al reiniciar vale lo de antes.';

const leftFrom = (words: string[]) =>
  `Los demás conservan ${inOneSentence(words)} como las recibieron. Lo que cambies en este equipo ya no les llega.`;

/** What the others have although it does not go along: from before this user was asked, or from his other computer. */
const left = ({ held = NOTHING_ALONG, goesAlong = NOTHING_ALONG }: ChatShareRecord): Along => ({
  prompt: held.prompt && !goesAlong.prompt,
  rules: held.rules && !goesAlong.rules,
});

/** Answers what the user reads when that has failed. */
async function choose(record: ChatShareRecord, along: Along): Promise<string | undefined> {
  const error = await chooseAlong(outside, record, along).catch(messageOf);
  void outside.share.shareSyncNow();
  if (!error) return undefined;
  if (error === 'unsaved') return UNSAVED;
  if (error === 'not_found') return `${NOT_TAKEN}: ${NOT_FOUND}`;
  const { name } = await learnShareService(outside.api);
  return `${NOT_TAKEN}: ${reasonOf(error, name) ?? `${error}.`}`;
}

/** Shows what goes along. `error`: where the user reads that something has failed. */
export function whatGoesAlong(record: ChatShareRecord, error: HTMLElement): HTMLElement {
  const ticks = alongTicks(record.srcFolder ?? null, record.goesAlong ?? NOTHING_ALONG);
  const rest = create('div');

  function drawRest(): void {
    const words = wordsAlong(left(record));
    const button = create('button', { id: 'shTakeOut', type: 'button', className: 'btn' }, TAKE_OUT);
    button.addEventListener('click', follow);
    rest.replaceChildren(...(words.length > 0 ? [create('p', { className: 'oc-body' }, leftFrom(words)), button] : []));
  }

  async function follow(): Promise<void> {
    error.textContent = '';
    const failure = await choose(record, ticks.chosen());
    drawRest();
    if (!failure) return;
    if (error.isConnected) error.textContent = failure;
    else showSentence(failure);
  }

  drawRest();
  ticks.element.addEventListener('change', follow);
  return create('div', { className: 'oc-ticks' }, ticks.element, rest);
}
