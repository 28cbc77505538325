import type { ModelId } from '../../accounts/records.ts';
import type { Cancel } from '../../base/clock.ts';
import type { Attachment } from '../../chat/records.ts';
import type { ChatMessage } from '../records.ts';
import type { CardRunState, LoopChatState, ManagerState, OutcomeState } from './panel-outcome.ts';
import type { QueueState, RetryState, SupervisionState, TurnState } from './panel-turn.ts';

/** Owner: conversations; set once. */
interface PanelElements {
  readonly el: HTMLElement;
  /** The area that scrolls. */
  readonly messages: HTMLElement;
  readonly input: HTMLTextAreaElement;
  readonly sendBtn: HTMLElement;
  /** The row of attachment chips. */
  readonly attachs: HTMLElement;
}

/** Which chat the panel shows. Owner: conversations, unless a field names another. */
interface BindingState {
  /** Null until the first save of a new chat, and always for the manager and the loop agent. A deletion clears it. */
  convId: string | null;
  /** Also workspaces: the chat whose place in the layout the panel holds while it loads. Counts as open. */
  _layoutConvId?: string | null;
  /**
   * The whole chat, of which only the tail is drawn; whoever adds a message writes here. Only binding or clearing
   * replaces the list, which ends every turn that holds the old one. Stays empty on the manager's panel:
   * code that serves every kind of chat asks the `ChatHost`.
   */
  history: ChatMessage[];
  /** Also outcome and cards: the title that the chat gets at its first save. */
  _pendingTitle?: string | null;
  /** Also workspaces and turns: raising it cancels the load under way. */
  _loadGen?: number;
  /** The load under way: its chat, its generation, and `_eleccionN` when it began. */
  _cargandoConv?: string | null;
  _cargandoGen?: number;
  _eleccionAntesCarga?: number;
  /** A reopened panel is reading its history; a save and (turns) a start that come meanwhile wait for it. */
  _hydrating?: boolean;
  _persistPending?: boolean;
  _runAfterHydrate?: boolean;
  /** Closed, moved away or deleted with its workspace: nothing may start on it again. */
  _disposed?: boolean;
}

/** Owner: conversations, unless a field names another. */
interface ScrollState {
  /** Also chat and cards: follow new content. False once the user scrolled away from the end. */
  stick: boolean;
  /** The messages that can be drawn, and the index of the first one that is. */
  _allMsgs?: ChatMessage[];
  _renderStart?: number;
  /** The application is scrolling, so `stick` stays as it is. */
  _prog?: boolean;
  /** Hides the scroll bar again. */
  _scrollTimer?: Cancel | null;
}

/** Owner: conversations. */
interface ModelState {
  /** What the next turn runs on: the agent's own model or a card's. Null is the application's. */
  model: ModelId | null;
  /** Set while `model` is borrowed from a card; the agent's own then waits in `_modeloPropio`. */
  _modeloDeTarjeta?: ModelId | null;
  _modeloPropio?: ModelId | null;
  /** Card models that this agent does not borrow again. */
  _modelosVetados?: Set<ModelId>;
  /** Chosen before the chat had an id: true for the application's model, false for another. */
  _modeloAppPendiente?: boolean;
  /** How often the user chose, and what last: a choice made during a load wins over the stored model. */
  _eleccionN?: number;
  _eleccionUsuario?: ModelId | null;
  /** Tries in a row to place the pill in a panel without width, and the animation frame of the next. */
  _pillIntentos?: number;
  _pillReintento?: number;
}

/** Owner: chat, unless a field names another. */
interface ViewState {
  /** What the composer holds for the next message; whoever sends empties it. */
  attachments: Attachment[];
  /** A turn is running. Set through `setPanelBusy`; manager and loops set their own. */
  busy: boolean;
  statusEl: HTMLElement | null;
  /** Names the progress estimate while there is no `convId`. */
  _pctKey?: string;
  /** The last sign of life; the stuck watch of turns also moves it. */
  _lastActivity?: number;
  /** Also turns: what the agent is doing, for the overview. */
  _lastStatus?: string;
  /** Display names of the turn's models: as they appeared, and as last shown. turns empties both at a start. */
  _turnModelsSeen?: string[];
  _lastModels?: string[] | null;
  /** Cleared whenever the panel turns busy. */
  _stuckFlagged?: boolean;
  /** The factor of the text size, 0.5 to 2.5; absent is 1. */
  _zoom?: number;
}

/**
 * The working state of one open chat: an agent's panel in the grid, or the panel of the manager or of the loop agent.
 * Never stored, changed in place, and without an id of its own. An absent count is 0 and an absent flag false.
 */
export interface ChatPanel
  extends PanelElements,
    BindingState,
    ScrollState,
    ModelState,
    ViewState,
    TurnState,
    QueueState,
    RetryState,
    SupervisionState,
    OutcomeState,
    CardRunState,
    ManagerState,
    LoopChatState {}
