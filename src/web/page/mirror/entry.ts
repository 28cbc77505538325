// The entry of mirror.js.
import { createDomBridge } from './index.ts';

/**
 * Makes one call: the context first, then an operation. A failure is told, not thrown, so that its words arrive alone.
 */
function call(bridge: ReturnType<typeof createDomBridge>, name: string, argument: unknown, context?: string): unknown {
  try {
    if (context !== undefined) bridge.setContext(context);
    const operation = bridge[name as keyof typeof bridge] as (argument: unknown) => unknown;
    return { value: operation(argument) };
  } catch (failure) {
    return { error: failure instanceof Error ? failure.message : String(failure) };
  }
}

const bridge = createDomBridge();

/** An answer as JSON, which is the quickest way out, unless that would lose something. */
const asText = (answer: unknown) => (bridge.isPlain() ? JSON.stringify(answer) : answer);

Object.assign(globalThis, {
  __zuvDomBridge: {
    call: (name: string, argument: unknown, context?: string) => call(bridge, name, argument, context),
    snapshot: (request: object, context: string) => asText(call(bridge, 'snapshot', request, context)),
    /** What the last snapshot has left to tell. */
    more: () => asText(call(bridge, 'more', undefined)),
  },
});
