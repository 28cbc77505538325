// The typed table of channels. Each feature adds its own to these four interfaces from its `channels.ts`.

/** Requests with an answer: each entry is the handler's signature, without the promise. */
export interface Invokes {}

/** Messages from the page that get no answer. */
export interface Sends {}

/** Requests that block the page until the answer is there. */
export interface Calls {}

/** Events from the main process to the page: each entry is the event's one value. */
export interface Events {}

export type ArgsOf<Signature> = Signature extends (...args: infer Args) => unknown ? Args : never;

export type AnswerOf<Signature> = Signature extends (...args: never) => infer Answer ? Answer : never;

export type EventArgs<C extends keyof Events> = Events[C] extends undefined ? [] : [value: Events[C]];
