// The words that a message will show once it is drawn, for a find that draws no more than it must.
import { numberOf, recordsOf, textOf } from '../../../base/json.ts';
import { COMPACT_MARKER } from '../../../conversations/index-entry.ts';
import { dispText } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { lineTextOf } from '../../../outcome/line-text.ts';
import { textoPintable } from '../../../outcome/paintable.ts';
import { t } from '../../../ui/strings.ts';
import { capForRender, collapseReviewBlock, textsOfMarkup } from '../../drawn-text.ts';
import { renderMarkdown } from '../../markdown/index.ts';
import { fmtMsgTs } from '../../message-time.ts';
import { metaText } from '../../meta-text.ts';
import { readUsageNote } from '../../usage-note.ts';
import { outside } from '../outside.ts';

/** What stands between a notice's title and its text. */
const DASH = ' — ';

function noticeTexts(text: string): string[] | undefined {
  if (text.startsWith(COMPACT_MARKER)) return [t('compactTitle'), DASH, t('compactNote')];
  const usage = readUsageNote(capForRender(text));
  return usage && [...(usage.stamp ? [usage.stamp, DASH] : []), usage.body];
}

function bodyTexts(message: ChatMessage, text: string): string[] {
  if (message.role !== 'user') {
    return textsOfMarkup(renderMarkdown(capForRender(collapseReviewBlock(textoPintable(text)))));
  }
  return [capForRender(text), ...recordsOf(message.attachments).map(({ name }) => textOf(name))];
}

function doneText({ appActions, appSummary, appSoloRegistro }: ChatMessage): string {
  const actions = Array.isArray(appActions) ? appActions.map(textOf) : undefined;
  const line = lineTextOf(actions, outside.cards.resumenSinMotivo(textOf(appSummary)));
  return (appSoloRegistro && line?.full) || (line?.short ?? '');
}

/** The texts of a message; no match spans two. Not for a card's message: only the board knows its words. */
export function textsOf(message: ChatMessage): string[] {
  if (message._system || message._hidden) return [];
  const text = dispText(message);
  const notice = noticeTexts(text);
  const time = !notice && message.ts ? fmtMsgTs(message.ts, outside.clock.now()) : '';
  const { runTask, worked, tokens } = message;
  const lines = [textOf(runTask), metaText(textOf(worked), numberOf(tokens)), doneText(message), time];
  return [...(notice ?? bodyTexts(message, text)), ...lines].filter((each) => each.trim());
}
