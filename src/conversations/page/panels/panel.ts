import type { Cancel } from '../../../base/clock.ts';
import type { Attachment } from '../../../chat/records.ts';
import type { LiveChat } from '../../live/chat.ts';
import type { QueueEntry } from '../../live/turn.ts';
import type { ChatMessage } from '../../records.ts';

/** The elements of a panel. Owner: conversations; set once. */
interface PanelElements {
  readonly el: HTMLElement;
  /** The area that scrolls. */
  readonly messages: HTMLElement;
  readonly input: HTMLTextAreaElement;
  readonly sendBtn: HTMLElement;
  /** The row of attachment chips. */
  readonly attachs: HTMLElement;
}

/**
 * What of a chat is drawn, and where it is scrolled to. It is made anew whenever a chat is drawn. Owner: conversations,
 * unless a field names another.
 */
interface ScrollState {
  /**
   * Whether the chat follows new content. False once the user scrolled away from the end. chat and cards set it, too.
   */
  stick: boolean;
  /** The messages that can be drawn, and the index of the first one that is. */
  _allMsgs?: ChatMessage[];
  _renderStart?: number;
  /** The application is scrolling, so `stick` stays as it is. */
  _prog?: boolean;
  /** Hides the scroll bar again. */
  _scrollTimer?: Cancel | null;
}

/** What belongs to the panel, whatever chat it shows. Owner: chat, unless a field names another. */
interface ViewState {
  /** What the composer holds for the next message; whoever sends empties it. */
  attachments: Attachment[];
  statusEl: HTMLElement | null;
  /** Names the progress estimate while there is no `convId`. */
  _pctKey?: string;
  /** The factor of the text size, 0.5 to 2.5; absent is 1. */
  _zoom?: number;
  /** turns: the line that says that automatic turns were stopped. */
  _notaAuto?: HTMLElement;
  /** conversations: tries in a row to place the pill in a panel without width, and the animation frame of the next. */
  _pillIntentos?: number;
  _pillReintento?: number;
}

export interface DrawnQueueEntry extends QueueEntry {
  /** Its bubble; null until it is drawn, and for a hidden message. */
  el: HTMLElement | null;
}

/** An open chat in the window: an agent's panel in the grid, or that of the manager or of the loop agent. */
export interface ChatPanel extends LiveChat, PanelElements, ScrollState, ViewState {
  queue: DrawnQueueEntry[];
}
