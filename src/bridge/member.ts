import { messageOf, type Refusal } from '../base/answer.ts';
import type { AnswerOf, ArgsOf, Calls, EventArgs, Events, Invokes, Sends } from './channels.ts';

/** What a member passes: that many of its arguments as they are, or one record with these fields. */
type Passes<Signature> = ArgsOf<Signature>['length'] | readonly (keyof NonNullable<ArgsOf<Signature>[0]>)[];

export interface Member {
  kind: 'invoke' | 'send' | 'sync' | 'event';
  channel: string;
  passes?: number | readonly PropertyKey[];
  /** What a blocking member answers when its call fails. Without one the failure reaches the caller. */
  fallback?: (failure: unknown) => unknown;
}

export const invoke = <C extends keyof Invokes, const P extends Passes<Invokes[C]>>(channel: C, passes: P) =>
  ({ kind: 'invoke', channel, passes }) as const;

export const send = <C extends keyof Sends, const P extends Passes<Sends[C]>>(channel: C, passes: P) =>
  ({ kind: 'send', channel, passes }) as const;

export const sync = <C extends keyof Calls, const P extends Passes<Calls[C]>, Fallback = never>(
  channel: C,
  passes: P,
  fallback?: (failure: unknown) => Fallback,
) => ({ kind: 'sync', channel, passes, fallback }) as const;

export const event = <C extends keyof Events>(channel: C) => ({ kind: 'event', channel }) as const;

export const orNull = () => null;
export const orFalse = () => false as const;
export const orRefusal = (failure: unknown): Refusal => ({ ok: false, error: messageOf(failure) });

type Every<Fields, Record> = { -readonly [I in keyof Fields]: Record[Fields[I] & keyof Record] };

/** The fields of a record as parameters. Optional ones at the end may be left out. */
type Positional<Fields, Record> = Fields extends readonly [...infer Head, infer Last extends keyof Record]
  ? undefined extends Record[Last]
    ? [...Positional<Head, Record>, Record[Last]?]
    : Extract<Every<Fields, Record>, unknown[]>
  : [];

type Params<Signature, P> = P extends number ? ArgsOf<Signature> : Positional<P, NonNullable<ArgsOf<Signature>[0]>>;

export type FunctionOf<M> = M extends { kind: 'invoke'; channel: infer C extends keyof Invokes; passes: infer P }
  ? (...args: Params<Invokes[C], P>) => Promise<AnswerOf<Invokes[C]>>
  : M extends { kind: 'send'; channel: infer C extends keyof Sends; passes: infer P }
    ? (...args: Params<Sends[C], P>) => void
    : M extends { kind: 'sync'; channel: infer C extends keyof Calls; passes: infer P; fallback: infer F }
      ? (...args: Params<Calls[C], P>) => AnswerOf<Calls[C]> | AnswerOf<F>
      : M extends { kind: 'event'; channel: infer C extends keyof Events }
        ? (callback: (...value: EventArgs<C>) => void) => void
        : never;
