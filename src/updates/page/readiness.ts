// Whether the application may begin anew without a loss: nobody works, nothing is half written, and the disk has the rest.
import { attempt } from '../../base/answer.ts';
import { session } from '../../board/page/index.ts';
import { allPanels } from '../../conversations/page/index.ts';
import { loopView } from '../../loops/page/index.ts';
import { runnerParts } from '../../turns/page/index.ts';
import { isNaming, showSentence } from '../../ui/page/index.ts';
import { kbUiEnviaADisco, persistWs } from '../../workspaces/page/index.ts';
import { texts } from './texts.ts';

const WITHOUT_TEXT = ['checkbox', 'radio', 'button', 'submit', 'reset', 'range', 'color', 'file', 'hidden', 'image'];
const FIELDS = 'textarea, input, [contenteditable="true"]';
/** The class of fields whose text is saved already. */
const SHOWS_SAVED = 'shows-saved';

function holdsText(field: Element): boolean {
  if (!field.matches(FIELDS) || field.classList.contains(SHOWS_SAVED)) return false;
  if (field instanceof HTMLInputElement && WITHOUT_TEXT.includes(field.type)) return false;
  const isValue = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  return (isValue ? field.value : (field.textContent ?? '')).trim() !== '';
}

const isRendered = (element: Element) => element instanceof HTMLElement && element.offsetParent !== null;

function isTyping(): boolean {
  const { activeElement } = document;
  if (!activeElement) return false;
  return isNaming() || activeElement.classList.contains(SHOWS_SAVED) || holdsText(activeElement);
}

function isBusy(): boolean {
  // The end of a turn may outlive its panel.
  const isEnding = runnerParts().runs.finalizing() > 0;
  return isEnding || loopView.isRunning() || allPanels().some(({ busy, _finalizing }) => busy || _finalizing);
}

function holdsDraft(): boolean {
  const fields = [...document.querySelectorAll(FIELDS)];
  return fields.some((field) => isRendered(field) && holdsText(field)) || allPanels().some(hasAttachments);
}

const hasAttachments = ({ attachments }: { attachments: unknown[] }) => attachments.length > 0;

function isBoardSafe(): boolean {
  const { _kbUltimoEnviado, _kbEnVueloN } = session.state;
  if (_kbEnVueloN <= 0 && JSON.stringify(session.live.KB) === _kbUltimoEnviado) return true;
  const { ok, pendiente, sinCambios, readOnly } = session.kbWriteNow('restart', true);
  if (readOnly) showSentence(texts.waitsForBoard);
  return sinCambios === true || (ok && !pendiente);
}

function isLayoutSafe(): boolean {
  const { ok, sinCambios } = kbUiEnviaADisco(true);
  return ok === true || sinCambios === true;
}

/** Whether nobody works, and nothing is half written. Any doubt counts as no. */
export const isAtRest = () => attempt(() => !isTyping() && !isBusy() && !holdsDraft()) === true;

function save(): boolean {
  attempt(persistWs);
  return isBoardSafe() && isLayoutSafe();
}

/** Saves the board and the layout, and answers whether the disk has them. Any doubt counts as no. */
export const isSaved = () => attempt(save) === true;
