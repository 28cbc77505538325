// The page's capture and dispatch, as the main process calls them. Nothing that a browser sends is ever run as code.
import { recordOf } from '../../base/json.ts';
import type { ShellWindow } from '../../shell/index.ts';
import type { ElementRecord, PageCapture, PageRecord } from '../records.ts';
import type { BridgeHost } from './ports.ts';

/** A value as JSON that is also an expression, whatever its texts hold. */
const literal = (value: unknown) => (value === undefined ? 'undefined' : JSON.stringify(value));

export function createBridgeHost(window: Pick<ShellWindow, 'evaluate'>, source: string): BridgeHost {
  /** The records of the tree that the page told last. */
  const mirror = new Map<string, PageRecord>();
  let isReady = false;
  let isFull = true;

  function forget(): void {
    mirror.clear();
    isFull = true;
  }

  function known(id: string): PageRecord {
    const record = mirror.get(id);
    if (!record) throw new Error('snapshot delta out of sync');
    return record;
  }

  async function evaluate(name: string, ...args: unknown[]): Promise<unknown> {
    if (!isReady) throw new Error('worker not ready');
    const call = `__zuvDomBridge.${name}(${args.map(literal).join()})`;
    const answer = await window.evaluate(call, 'isolated');
    const told = typeof answer === 'string' ? JSON.parse(answer) : recordOf(answer);
    if (typeof told.error === 'string') throw new Error(told.error);
    return told.value;
  }

  const call = (name: string, argument?: unknown, context?: string) =>
    evaluate('call', name, argument, context) as Promise<never>;

  /**
   * Takes in records. Each comes after those in it, which it names by their ids. Unchanged ones stay the very same
   * objects.
   */
  function take(records: unknown): void {
    for (const record of records as PageRecord[]) {
      if ('children' in record) record.children = (record.children as unknown as string[]).map(known);
      mirror.set(record.id, record);
    }
  }

  return {
    get ready() {
      return isReady;
    },

    async install() {
      await window.evaluate(source, 'isolated');
      isReady = true;
      forget();
    },

    invalidate() {
      isReady = false;
      forget();
    },

    async snapshot(context, have) {
      try {
        const wasFull = isFull;
        const { records, left, root, retired, ...state } = recordOf(
          await evaluate('snapshot', { full: isFull, have }, context),
        );
        if (wasFull) mirror.clear();
        take(records);
        for (let more = left; more; ) {
          const next = recordOf(await evaluate('more'));
          take(next.records);
          more = next.left;
        }
        const tree = known(root as string) as ElementRecord;
        for (const id of retired as string[]) mirror.delete(id);
        isFull = false;
        return { ...state, tree } as unknown as PageCapture;
      } catch (failure) {
        forget();
        throw failure;
      }
    },

    mark: (context) => call('mark', undefined, context),
    validate: (command, context) => call('validate', command, context),
    async dispatch(command, context, guard) {
      if (!isReady) throw new Error('worker not ready');
      guard?.();
      return call('dispatch', command, context);
    },
    validateFiles: (target, context) => call('validateFiles', target, context),
    prepareFiles: (target) => call('prepareFiles', target),
    editorState: (node) => call('editorState', { node }),
    cancelGestures: () => call('cancelGestures'),
  };
}
