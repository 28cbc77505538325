// A stored message is drawn as it was found, so each of its fields may be of the wrong type.
import { attempt } from '../../../base/answer.ts';
import { recordsOf, textOf } from '../../../base/json.ts';
import { COMPACT_MARKER, errorIn } from '../../../conversations/index-entry.ts';
import { type ChatPanel, followEnd, resumeFollowing } from '../../../conversations/page/panels/index.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { textoPintable } from '../../../outcome/paintable.ts';
import { create, t } from '../../../ui/page/index.ts';
import { capForRender, collapseReviewBlock } from '../../drawn-text.ts';
import { wasStopped } from '../../endings.ts';
import { renderMarkdown } from '../../markdown/index.ts';
import { fmtMsgTs, fullTimeInSpanish, fullTimeOfSystem } from '../../message-time.ts';
import type { Attachment } from '../../records.ts';
import { readUsageNote } from '../../usage-note.ts';
import { outside } from '../outside.ts';
import { buildAttachRow } from './attachments.ts';
import { antesDeLaCola } from './placement.ts';

const NOTICES = {
  'compact-note': { icon: '🗜', glyph: 'glyph-compress' },
  'usage-note': { icon: '⏳', glyph: 'glyph-hourglass' },
};

function appendNotice(list: HTMLElement, className: keyof typeof NOTICES, title: string, body: string): HTMLElement {
  const { icon, glyph } = NOTICES[className];
  const lead = title ? [create('b', {}, title), ' — '] : [];
  const box = create(
    'div',
    { className, role: 'note' },
    create('span', { className: `compact-ico glyph ${glyph}`, ariaHidden: 'true' }, icon),
    create('span', { className: 'note-text' }, ...lead, body),
  );
  return list.appendChild(box);
}

/** The box of a text that is a notice, else nothing. A chat shows one compaction box however often it was compacted. */
function drawNotice(list: HTMLElement, text: string): HTMLElement | undefined {
  if (text.startsWith(COMPACT_MARKER)) {
    const shown = list.querySelector<HTMLElement>('.compact-note');
    return shown ?? appendNotice(list, 'compact-note', t('compactTitle'), t('compactNote'));
  }
  const usage = readUsageNote(capForRender(text));
  return usage && appendNotice(list, 'usage-note', usage.stamp, usage.body);
}

type Snapshot = ChatMessage['kbCardSnap'];

/** How a card's message begins. The oldest ones name their card in their text alone. */
const CARD_TASK = /^(?:Kanban board task — actually do it now:|Tarea del tablero Kanban — hazla de verdad ahora:)/;

function embedOf(text: string, cardId: string, snapshot: Snapshot): HTMLElement | null {
  const { board } = outside;
  if (cardId) return board.kbEmbedEl(cardId, snapshot, text);
  const task = CARD_TASK.test(text) && board.parseKbTaskText(text);
  return task ? board.kbEmbedEl(task.id, snapshot, text) : null;
}

function userBubble(text: string, attachments: unknown, cardId: string, snapshot: Snapshot): HTMLElement {
  const embed = attempt(() => embedOf(text, cardId, snapshot));
  if (embed) return create('div', { className: 'msg user kb-embed-msg' }, embed);

  const bubble = create('div', { className: 'msg user' });
  if (text) bubble.append(create('div', { className: 'msg-text' }, capForRender(text)));
  const files = recordsOf(attachments).map(({ name, path }) => ({ name: textOf(name), path: textOf(path) }));
  if (files.length > 0) bubble.append(buildAttachRow(files));
  return bubble;
}

function replyClass(text: string): string {
  if (!errorIn(text)) return 'msg assistant';
  return wasStopped(text) ? 'msg assistant stopped' : 'msg assistant warning';
}

function replyBubble(text: string): HTMLElement {
  const innerHTML = renderMarkdown(capForRender(collapseReviewBlock(textoPintable(text))));
  return create('div', { className: replyClass(text) }, create('div', { className: 'md', innerHTML }));
}

function appendTime(bubble: HTMLElement, ts: number, inFull: (date: Date) => string): void {
  const label = fmtMsgTs(ts, outside.clock.now());
  if (label) bubble.append(create('div', { className: 'msg-ts', title: inFull(new Date(ts)) }, label));
}

/** Draws one message, or the notice that its text stands for, into the panel's list. */
export function addMsg(
  panel: ChatPanel,
  role: ChatMessage['role'],
  text: string,
  attachments?: Attachment[],
  kbCardId?: string,
  kbSnap?: Snapshot,
  ts?: number,
): HTMLElement {
  const words = textOf(text);
  const notice = drawNotice(panel.messages, words);
  if (notice) {
    followEnd(panel);
    return notice;
  }

  const byUser = role === 'user';
  const bubble = byUser ? userBubble(words, attachments, textOf(kbCardId), kbSnap) : replyBubble(words);
  bubble.role = 'group';
  bubble.ariaLabel = byUser ? 'Tú' : 'Agente';
  if (ts) appendTime(bubble, ts, byUser ? fullTimeInSpanish : fullTimeOfSystem);
  if (byUser) {
    resumeFollowing(panel);
    panel.messages.append(bubble);
  } else {
    antesDeLaCola(panel.messages, bubble);
  }
  followEnd(panel);
  return bubble;
}
