import { randomBytes } from 'node:crypto';
import { SLOT, type Slot } from '../wire.ts';
import { fromLines } from './lines.ts';
import type { Session } from './pipe.ts';

interface Remote {
  value?: unknown;
  unserializableValue?: string;
  objectId?: string;
  description?: string;
}

interface Evaluated {
  result: Remote;
  exceptionDetails?: { text: string; exception?: Remote };
}

/** One of a window's two scripts, as it is put into every document. */
export interface Injection {
  /** The name of its `Slot`: a constant of the global scope, which no script can list and none can guess. */
  slot: string;
  binding: string;
  install(page: Session): void;
}

export function createInjection(script: string, values: Omit<Slot, 'post'>, worldName?: string): Injection {
  const [slot, binding] = ['s', 'b'].map((letter) => letter + randomBytes(16).toString('hex')) as [string, string];
  // Strict, or a stack trace would hand the page the script's functions.
  const source = `'use strict';
const ${slot} = { __proto__: null, ...${JSON.stringify(values)}, post: globalThis.${binding} };
delete globalThis.${binding};
if (window === top && location.protocol === 'file:') {
  globalThis.${SLOT} = ${slot};
  try {\n${script}\n} finally { delete globalThis.${SLOT}; }
}`;
  return {
    slot,
    binding,
    install(page) {
      page.tell('Runtime.addBinding', { name: binding, executionContextName: worldName });
      page.tell('Page.addScriptToEvaluateOnNewDocument', { source, worldName });
    },
  };
}

/** One world of one document. Whatever is pending in it rejects when it ends. */
export interface World {
  page: Session;
  /** The awaited value of an expression. */
  evaluate(expression: string): Promise<unknown>;
  /** Awaits a function of the slot, whose arguments are JSON data. */
  call(name: string, ...args: unknown[]): Promise<unknown>;
  /** The protocol's handle on a member of the slot. */
  handle(name: string): Promise<string | undefined>;
  end(): void;
}

export function createWorld(page: Session, uniqueContextId: string, slot: string): World {
  const pending = new Set<(failure: Error) => void>();
  const gone = () => new Error('The document is gone');
  let ended = false;

  function run(method: string, params: object): Promise<Remote> {
    return new Promise((resolve, reject) => {
      if (ended) throw gone();
      pending.add(reject);
      page
        .send<Evaluated>(method, params)
        .then(({ result, exceptionDetails: thrown }) => {
          if (!thrown) return resolve(result);
          throw new Error(thrown.exception?.description ?? String(thrown.exception?.value ?? thrown.text));
        })
        .catch(reject)
        .finally(() => pending.delete(reject));
    });
  }

  const remote = (expression: string) => run('Runtime.evaluate', { expression, uniqueContextId, awaitPromise: true });

  return {
    page,
    async evaluate(expression) {
      const { value, unserializableValue: odd, objectId } = await remote(expression);
      if (odd) return odd.endsWith('n') ? BigInt(odd.slice(0, -1)) : Number(odd);
      if (!objectId) return value;
      const functionDeclaration = `function () { 'use strict'; return ${slot}.toLines(this); }`;
      const lines = run('Runtime.callFunctionOn', { objectId, functionDeclaration });
      page.tell('Runtime.releaseObject', { objectId });
      return fromLines((await lines).value as string);
    },
    call: (name, ...args) => remote(`${slot}.${name}(${JSON.stringify(args).slice(1, -1)})`),
    handle: async (name) => (await remote(`${slot}.${name}`)).objectId,
    end() {
      ended = true;
      for (const reject of pending) reject(gone());
    },
  };
}
