import { codeOf, messageOf } from '../../../base/answer.ts';

/** A step's own reason for not going on, as the caller reads it. */
export class PurgeRefusal extends Error {}

export const codeOrMessage = (failure: unknown) => codeOf(failure) ?? messageOf(failure);

export const withCode = (reason: string, failure: unknown) => new PurgeRefusal(`${reason}: ${codeOrMessage(failure)}`);

export function orRefuse<T>(reason: string, step: () => T): T {
  try {
    return step();
  } catch {
    throw new PurgeRefusal(reason);
  }
}

export function orRefuseWithCode<T>(reason: string, step: () => T): T {
  try {
    return step();
  } catch (failure) {
    throw withCode(reason, failure);
  }
}
