// What travels between the engine, its page and the web server that drives it.

/** What the web server may ask of the main process. */
export const INVOKE: ReadonlySet<string> = new Set([
  'chat:send',
  'chat:reply-stored',
  'zuv:live-reqs',
  'subtask:estimate',
  'loop:gate',
  'latencia:ultimas',
  'meta:models',
  'attach:save',
  'attach:delete',
  'attach:from-path',
  'attach:dataurl',
  'vault:delete',
  'vault:set',
  'vault:surface',
  'ws:purge',
  'skill:delete',
  'skill:setCategory',
  'skill:setOrigin',
  'prompt:save',
  'subscriptions:set-enabled',
  'subscriptions:set-key',
  'mac3:flujo-ia',
]);

/** What it may send without waiting for an answer. */
export const SEND: ReadonlySet<string> = new Set([
  'chat:abort',
  'latencia:marca',
  'model:select',
  'codex:model',
  'claude:model',
  'effort:set',
  'subtask:config',
]);

/** The user's answer to a question of a running turn; the question's id follows the colon. */
export const DECISION = /^run:decision:([a-z0-9]{1,20})$/;

/** The events that the web server hears. */
export const EVENTS = [
  'chat:progress',
  'run:ask',
  'codex:stage',
  'dash:changed',
  'chat:compacted',
  'codex:session-ended',
  'usage:updated',
] as const;

/** The event by which a question is taken back. Only the engine hears of it, and forgets the question. */
export const WITHDRAWN = 'run:withdrawn';

/**
 * What the engine sends its page. A call's arguments and its answer stay in the main process: a long chat would hold up
 * the page for seconds.
 */
export type ToPage =
  { t: 'invoke'; id: string } | { t: 'send'; ch: string; args: unknown[]; sid?: string } | { t: 'ping'; id: string };

export type FromPage =
  /** The answer of a call is there, and all events that it sent before have gone out. */
  | { t: 'result'; id: string }
  | { t: 'event'; ch: string; args: unknown[] }
  | { t: 'sack'; sid: string }
  | { t: 'pong'; id: string };
