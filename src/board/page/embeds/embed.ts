// A card as a chat's message shows it. It follows the live card, and outlives it.
import { attempt } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { allPanels } from '../../../conversations/page/index.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { kbCardAnywhere, kbRealBoardOf } from '../../live/general.ts';
import { kbEnHechos } from '../../live/parking.ts';
import { kbTeEspera } from '../../live/phase.ts';
import { cascara } from '../../purge/husk.ts';
import type { KanbanCard } from '../../records.ts';
import { outside, session } from '../outside.ts';
import { type Badge, emptyEmbed, paintBadge, paintFace } from './face.ts';
import { type EmbedSource, faceOf, sourceOf } from './source.ts';

/** How long a click may still be the first of two. */
const SECOND_CLICK = 250;

/** What each embed falls back to once its card is gone. */
const remembered = new WeakMap<Element, EmbedSource>();

/** The editor of cards. */
interface CardEditor {
  openKbEditor(cardId: string): void;
  openKbEditorSoloLectura(record: EmbedSource['card'] | undefined, esHtml: boolean): void;
}

/** The editor, which shows embeds itself, and so is given at the start. */
let editor: CardEditor;

export function openEmbedsIn(given: CardEditor): void {
  editor = given;
}

const cardIdOf = (embed: HTMLElement) => embed.dataset.kbEmbed ?? '';

const liveCard = (cardId: string) => kbCardAnywhere(session.live.KB, cardId);

function badgeOf(card: KanbanCard | undefined): Badge {
  const board = card && kbRealBoardOf(session.live.KB, card.id);
  if (!board) return '';
  if (card.runState === 'done' || kbEnHechos(board, card)) return 'done';
  const isWorked = !kbTeEspera(card) && outside.cards.kbCardWorking(card);
  return isWorked && outside.cards.kbCardFase(card).motivo !== 'turno' ? 'running' : '';
}

/** Brings an embed up to date. Without its card, it keeps the face that it has. */
function kbSyncEmbedEl(embed: HTMLElement, card = liveCard(cardIdOf(embed))): void {
  if (card) attempt(() => paintFace(embed, faceOf(card, true, card)));
  paintBadge(embed, badgeOf(card));
}

function openCard(embed: HTMLElement): void {
  const cardId = cardIdOf(embed);
  const source = remembered.get(embed);
  if (liveCard(cardId)) editor.openKbEditor(cardId);
  else editor.openKbEditorSoloLectura(source?.card, source?.isHtml ?? false);
}

function openByClick(embed: HTMLElement): void {
  let first: Cancel | undefined;
  embed.addEventListener('click', () => {
    first?.();
    // It ends a selection of the text.
    if (getSelection()?.toString().trim()) return;
    first = outside.clock.after(SECOND_CLICK, () => openCard(embed));
  });
  embed.addEventListener('dblclick', (event) => {
    event.stopPropagation();
    first?.();
    openCard(embed);
  });
  embed.addEventListener('keydown', (event) => {
    if (event.target !== embed || event.repeat || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    openCard(embed);
  });
}

/** The card as a message shows it. Null when there is nothing to show. */
export function kbEmbedEl(cardId: string, snapshot: ChatMessage['kbCardSnap'], text: string): HTMLElement | null {
  const card = liveCard(cardId);
  const source = sourceOf(cardId, snapshot, text, card);
  if (!source) return null;
  const embed = emptyEmbed(cardId);
  remembered.set(embed, source);
  if (!card) paintFace(embed, faceOf(source.card, source.isHtml));
  kbSyncEmbedEl(embed, card);
  openByClick(embed);
  return embed;
}

/**
 * The embeds on show, also in workspaces that are not in view. A search of the whole page would go through every card
 * of the board.
 */
const embedsOnShow = (): HTMLElement[] =>
  allPanels().flatMap(({ messages }) => [...(messages?.getElementsByClassName('kb-embed') ?? [])] as HTMLElement[]);

export function kbSyncEmbeds(): void {
  for (const embed of embedsOnShow()) attempt(() => kbSyncEmbedEl(embed));
}

/** Empties the embeds of cards whose time in the trash has run out: nothing of what they held may stay on screen. */
export function redrawPurged(ids: ReadonlySet<string>): void {
  for (const embed of embedsOnShow()) {
    const id = cardIdOf(embed);
    if (!ids.has(id)) continue;
    const card = cascara({ ...remembered.get(embed)?.card, id });
    remembered.set(embed, { card, isHtml: true });
    paintFace(embed, faceOf(card, true));
    paintBadge(embed, '');
  }
}
