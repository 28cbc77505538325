// The page may replace any global or prototype once it runs. Whatever touches the shell's secrets is taken before.

const { apply, getOwnPropertyDescriptor } = Reflect;

/** A method as a function of its owner. */
export function method<Owner, Args extends unknown[], Result>(original: (this: Owner, ...args: Args) => Result) {
  return (owner: Owner, ...args: Args): Result => apply(original, owner, args);
}

export function getter<Owner extends object, Name extends keyof Owner>(prototype: Owner, name: Name) {
  return method(getOwnPropertyDescriptor(prototype, name)?.get as (this: Owner) => Owner[Name]);
}

/** A record that asks no prototype. */
export function table<Value>(): Record<string, Value> {
  return { __proto__: null } as unknown as Record<string, Value>;
}
