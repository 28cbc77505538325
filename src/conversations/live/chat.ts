import type { ChatMessage } from '../records.ts';
import type { Fresh } from './fresh.ts';
import type { CardRunState, OutcomeState } from './outcome.ts';
import type { QueueState, RetryState, SupervisionState, TurnState } from './turn.ts';

/** Which chat the panel shows. Owner: conversations, unless a field names another. */
export interface BindingState {
  /**
   * The id of the chat. Null until the first save of a new one, and always for the manager and the loop agent. A
   * deletion clears it.
   */
  convId: string | null;
  /**
   * The whole chat, of which only a part is drawn; whoever adds a message writes here. Only binding or clearing
   * replaces the list, which ends every turn that holds the old one. Stays empty on the manager's panel:
   * code that serves every kind of chat asks the `ChatHost`.
   */
  history: ChatMessage[];
  /** The title that the chat gets at its first save. outcome and cards set it, too. */
  _pendingTitle?: string | null;
  /** Closed, moved away or deleted with its workspace: nothing may start on it again. */
  _disposed?: boolean;
  /** turns: the panel is on its way out, and stays only until its turn has told what it did. No other begins. */
  _leaving?: boolean;
}

export const noChat = (): Fresh<BindingState, '_disposed' | '_leaving'> => ({
  convId: null,
  history: [],
  _pendingTitle: null,
});

/** The load of a chat into the panel. Owner: conversations. */
export interface LoadState {
  /** The chat whose place in the layout the panel holds while it loads. Counts as open. workspaces sets it, too. */
  _layoutConvId?: string | null;
  /** Raising it cancels the load under way. workspaces and turns do so, too. */
  _loadGen?: number;
  /** The load under way: its chat, its generation, and `_eleccionN` when it began. */
  _cargandoConv?: string | null;
  _cargandoGen?: number;
  _eleccionAntesCarga?: number;
}

export const noLoad = (): Fresh<LoadState, '_loadGen'> => ({
  _layoutConvId: null,
  _cargandoConv: null,
  _cargandoGen: undefined,
  _eleccionAntesCarga: undefined,
});

/** How a reopened panel reads its chat. Owner: conversations. */
export interface HydrationState {
  /** A reopened panel is reading its history; a save and (turns) a start that come meanwhile wait for it. */
  _hydrating?: boolean;
  _persistPending?: boolean;
  _runAfterHydrate?: { automatic: boolean } | null;
}

export const noHydration = (): Fresh<HydrationState> => ({
  _hydrating: false,
  _persistPending: false,
  _runAfterHydrate: null,
});

/** The model of the agent. Owner: conversations. */
export interface ModelState {
  /** What the next turn runs on: the agent's own model or a card's. Null is the application's. */
  model: string | null;
  /** Set while `model` is borrowed from a card; the agent's own then waits in `_modeloPropio`. */
  _modeloDeTarjeta?: string | null;
  _modeloPropio?: string | null;
  /** Card models that this agent does not borrow again. */
  _modelosVetados?: Set<string>;
  /** Chosen before the chat had an id: true for the application's model, false for another. */
  _modeloAppPendiente?: boolean;
  /** How often the user chose, and what last: a choice made during a load wins over the stored model. */
  _eleccionN?: number;
  _eleccionUsuario?: string | null;
}

/** A panel that is only emptied keeps its model, and a load brings the chat's own. */
type KeptModel =
  'model' | '_modeloDeTarjeta' | '_modeloPropio' | '_modeloAppPendiente' | '_eleccionN' | '_eleccionUsuario';

export const noRefusedModels = (): Fresh<ModelState, KeptModel> => ({ _modelosVetados: undefined });

/** What a turn has told of itself. Owner: chat, unless a field names another. */
export interface ActivityState {
  /** A turn is running. Set through `setBusy`; manager and loops set their own. */
  busy: boolean;
  /** The last sign of life; the stuck watch of turns also moves it. */
  _lastActivity?: number;
  /** What the agent is doing, for the overview. turns sets it, too. */
  _lastStatus?: string;
  /** Why the running turn has not begun, as its line tells; empty once it works. */
  _waits?: string;
  /** Display names of the turn's models: as they appeared, and as last shown. turns empties both at a start. */
  _turnModelsSeen?: string[];
  _lastModels?: string[] | null;
}

export const noActivity = (): Fresh<ActivityState, 'busy'> => ({
  _lastActivity: undefined,
  _lastStatus: undefined,
  _waits: undefined,
  _turnModelsSeen: undefined,
  _lastModels: null,
});

/**
 * The working state of one open chat, as far as a turn needs it: nothing of the window.
 * Never stored, changed in place, and without an id of its own. An absent count is 0 and an absent flag false.
 */
export interface LiveChat
  extends BindingState,
    LoadState,
    HydrationState,
    ModelState,
    ActivityState,
    TurnState,
    QueueState,
    RetryState,
    SupervisionState,
    OutcomeState,
    CardRunState {}
