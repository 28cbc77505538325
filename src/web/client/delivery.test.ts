import { expect, test, vi } from 'vitest';
import { createDelivery, type Receipt, type ReceiptAnswer } from './delivery.ts';
import { failure } from './state.ts';

const FIRST: Receipt = { client: 'tab', id: 'first', seq: 4, epoch: 'one' };
const SECOND: Receipt = { ...FIRST, id: 'second', seq: 5 };

type Known = ReceiptAnswer['receipt'];

const committed: Known = { status: 'committed', result: { revision: 7 }, seq: 4 };

function open(receipt: Known = null) {
  let kept: Receipt | undefined;
  const store = {
    get: () => kept,
    set: (next: Receipt | undefined) => {
      kept = next;
    },
  };
  const read = vi.fn(async (): Promise<ReceiptAnswer> => ({ receipt, next: 5, fence: 'f', controlVersion: 1 }));
  return { store, read, ...createDelivery(store, read) };
}

const lost = () => Promise.reject(failure('Error de conexión'));

test('what has acted counts, however its answer was lost', async () => {
  const { perform, read, store } = open(committed);
  const answer = await perform(FIRST, lost);
  expect(answer).toMatchObject({ result: { revision: 7 }, next: 5 });
  expect(await perform<{ next?: number }>(SECOND, async () => ({}))).toMatchObject({ next: 5 });
  expect(read.mock.calls).toEqual([[FIRST], [SECOND]]);
  expect(store.get()).toBeUndefined();
});

test.each<[Known, number | undefined, string, boolean]>([
  [null, 409, 'stale node', true],
  [null, 409, 'La carpeta ya existe', true],
  [null, 400, 'Invalid command', true],
  [null, 413, 'Respuesta incompleta', true],
  [null, 409, 'El control terminó', false],
  [null, undefined, 'stale node', false],
  [{ ...committed, status: 'reviewed' }, 409, 'stale node', false],
])('with the receipt %o, status %s and "%s" it has surely not begun: %s', async (receipt, status, text, isSure) => {
  const { perform, store } = open(receipt);
  const refused = perform(FIRST, () => Promise.reject(failure(text, { status })));
  await expect(refused).rejects.toMatchObject({ message: text, isNotDispatched: isSure });
  expect(store.get()).toEqual(receipt ? FIRST : undefined);
});

test('nothing else leaves while the outcome of an input is open', async () => {
  const { perform, store } = open({ ...committed, status: 'pending' });
  await expect(perform(FIRST, lost)).rejects.toThrow('La última acción sigue sin confirmación');
  expect(store.get()).toEqual(FIRST);
  const send = vi.fn();
  await expect(perform(SECOND, send)).rejects.toThrow('Hay una acción sin confirmación');
  expect(send).not.toHaveBeenCalled();
});

test('an input that fails only after control was taken anew leaves the next one alone', async () => {
  const { perform, recover, read, store } = open();
  let fail = (_: Error) => {};
  const first = perform(FIRST, () => new Promise<{ next: number }>((_, reject) => (fail = reject)));
  await recover();
  const second = perform(SECOND, () => new Promise<{ next: number }>(() => {}));
  fail(failure('Se agotó el tiempo'));
  await expect(first).rejects.toThrow('Se agotó el tiempo');
  expect(store.get()).toEqual(SECOND);
  expect(read).toHaveBeenCalledTimes(1);
  void second;
});
