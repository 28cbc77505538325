// Directives whose argument is base64. Each is taken out of the reply, and carried out in turn.
import { _dirSig } from '../../agents/directives.ts';
import { decodeBase64Text } from '../../base/base64.ts';
import { type Fields, parseJson, recordOf } from '../../base/json.ts';
import type { Directive, ReplyTurn } from '../reply-outcome.ts';
import { replaceOutsideCode } from '../visible.ts';
import { brokenOff, noteOutcome } from './outcomes.ts';
import { refused } from './refusals.ts';

interface Written<Argument> {
  name: string;
  /**
   * Reads the argument. Nothing for one that means nothing: such a directive stays in the text, and is told as not
   * done.
   */
  read(text: string): Argument | undefined;
  /** The most that one reply may have. */
  max?: number;
  /** Whether it is carried out also when the turn loses its panel meanwhile: what it carries would be lost. */
  evenWhenOver?: boolean;
}

type Told = string | undefined;

export interface EncodedDirective<Argument> extends Written<Argument> {
  /**
   * Answers what it did, or with "⚠" why it did not; nothing when there is nothing to tell. Throws when it may be done or
   * not. Only one that was not done may come again for the same task.
   */
  carryOut(argument: Argument, turn: ReplyTurn): Told | Promise<Told>;
}

export interface JoinedDirective<Argument> extends Written<Argument> {
  /** Carries out all that a reply has of it at once. The answer, as that of `carryOut`, holds for each. */
  carryOutAll(all: readonly Argument[], turn: ReplyTurn): Told | Promise<Told>;
}

/** The fields of a JSON argument, for `read`. */
export const fieldsOf = (text: string): Fields => recordOf(parseJson(text));

/** The text in a field. An agent may write a number where one is meant. */
export const wordsOf = (value: unknown): string => (['string', 'number'].includes(typeof value) ? String(value) : '');

const isBlank = (text: string) => text.trim() === '';

/** The text in a field that has to say something. Nothing for a blank one. */
export const saidIn = (value: unknown): string | undefined => (isBlank(wordsOf(value)) ? undefined : wordsOf(value));

interface Taken<Argument> {
  identity: string;
  argument: Argument;
}

export function encodedDirective<Argument>(
  directive: EncodedDirective<Argument> | JoinedDirective<Argument>,
): Directive {
  const { name, read, max = Infinity, evenWhenOver = false } = directive;
  const written = new RegExp(`@@ZUV:${name}:([A-Za-z0-9+/=\\s]*?)@@(?!ZUV:)`, 'g');

  function readAs(base64: string): Argument | undefined {
    const text = decodeBase64Text(base64);
    return text === undefined ? undefined : read(text);
  }

  async function carry(taken: readonly Taken<Argument>[], turn: ReplyTurn, work: () => Told | Promise<Told>) {
    try {
      const told = await work();
      for (const { identity } of taken) {
        noteOutcome(turn, identity, told ?? '');
        if (told) turn.actions.push(told);
      }
    } catch {
      for (const { identity } of taken) noteOutcome(turn, identity);
      turn.actions.push(brokenOff(name));
    }
  }

  return {
    names: [name],
    async run(text, turn) {
      const taken: Taken<Argument>[] = [];
      const rest = replaceOutsideCode(text, written, (directive, base64 = '') => {
        const argument = readAs(base64);
        if (argument === undefined) return directive;
        taken.push({ identity: _dirSig(name, base64), argument });
        return '';
      });
      if (taken.length === 0) return rest;
      const due = taken.slice(0, max);
      const all = due.map(({ argument }) => argument);
      const steps =
        'carryOutAll' in directive
          ? [{ these: due, work: () => directive.carryOutAll(all, turn) }]
          : due.map((one) => ({ these: [one], work: () => directive.carryOut(one.argument, turn) }));
      for (const { these, work } of steps) {
        if (!evenWhenOver && !turn.owns()) return rest;
        await carry(these, turn, work);
      }
      const tooMany = taken.slice(max);
      if (tooMany.length > 0) {
        const told = refused(name, {
          refusal: `${tooMany.length} left out, because a reply may have ${max} of them`,
          told: `en cada respuesta caben ${max}, y sobraban ${tooMany.length}. Pídeme el resto.`,
        });
        for (const { identity } of tooMany) noteOutcome(turn, identity, told);
        turn.actions.push(told);
      }
      return rest;
    },
  };
}
