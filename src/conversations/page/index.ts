export type { ChatHost, ChatKeys, ChatKind, ChatProof, HostOf, PendingContinuation, StuckBudget } from './chat-host.ts';
export type { ChatPanel } from './panel.ts';
export { dropLegacyAgentNames, paintSharePill, repaintSharePills, start, updatePlaceholder } from './panel-name.ts';
export type { FrozenCard } from './panel-outcome.ts';
export type { QueueEntry } from './panel-turn.ts';
export type { ManagerChat, ShareView, TurnStarter } from './ports.ts';
export { type ChatState, chatState } from './state.ts';
export { followStoreNotices } from './store-notices.ts';
