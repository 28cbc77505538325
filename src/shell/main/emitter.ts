export interface Emitter<Events> {
  on<E extends keyof Events>(event: E, listener: (value: Events[E]) => void): void;
  emit<E extends keyof Events>(event: E, ...value: Events[E] extends undefined ? [] : [Events[E]]): void;
}

/** A listener's failure becomes an uncaught error of its own, so that it cannot leave the shell half-way. */
export function createEmitter<Events>(): Emitter<Events> {
  const listeners = new Map<keyof Events, ((value: never) => void)[]>();
  return {
    on: (event, listener) => void listeners.set(event, [...(listeners.get(event) ?? []), listener]),
    emit(event, ...[value]) {
      for (const listener of listeners.get(event) ?? []) {
        try {
          listener(value as never);
        } catch (failure) {
          queueMicrotask(() => {
            throw failure;
          });
        }
      }
    },
  };
}
