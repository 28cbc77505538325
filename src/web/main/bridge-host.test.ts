/*
 * Runs the bridge host against a scripted page: `open` installs it, hands out prepared answers one
 * by one and keeps the scripts that ask for them. The first test follows snapshots through whole
 * and partial answers and through two failures. The second checks what is decided first:
 * readiness, then control, then the page's own error.
 */
import { describe, expect, test } from 'vitest';
import type { WebCommand } from '../records.ts';
import { createBridgeHost } from './bridge-host.ts';

const text = (id: string) => ({ id, text: id });
/**
 * Children are ids in an answer and records in an expected tree, since the host puts the one in
 * place of the other.
 */
const body = (...children: unknown[]) => ({ id: 'n1', tag: 'body', attrs: {}, props: {}, children });
const capture = (records: object[], retired: string[] = [], left = 0) =>
  JSON.stringify({ value: { revision: 1, root: 'n1', retired, records, left } });
const rest = (records: object[], left = 0) => JSON.stringify({ value: { records, left } });

/** The page answers with these in turn; an error stands for a lost line. */
async function open(...answers: unknown[]) {
  const asked: string[] = [];
  const host = createBridgeHost(
    {
      async evaluate(script) {
        // Installing takes no answer from the list and is not counted as a question.
        if (script === 'the source') return undefined;
        asked.push(script);
        const answer = answers.shift();
        if (answer instanceof Error) throw answer;
        return answer;
      },
    },
    'the source',
  );
  await host.install();
  // Requests for `more` may follow a snapshot and carry no `full`, so the last snapshot request is
  // searched for.
  const isFull = () => asked.findLast((script) => script.includes('snapshot'))?.includes('"full":true');
  return { host, asked, isFull };
}

describe('the page, asked from the main process', () => {
  test('tells what has changed, which is joined with what is known; after any failure, everything', async () => {
    // One tree in three answers: `left` goes 2, 1, 0, so `more` is asked twice. The body comes
    // last, because its children must be known by then.
    const whole = [capture([text('n2')], [], 2), rest([text('n3')], 1), rest([body('n2', 'n3')])];
    const { host, isFull } = await open(
      ...whole,
      capture([body('n3')], ['n2']),
      capture([body('n2')]),
      ...whole,
      capture([text('n4')], [], 1),
      new Error('The document is gone'),
      ...whole,
    );
    const first = await host.snapshot('', []);
    expect(isFull()).toBe(true);
    const second = await host.snapshot('', []);
    expect(isFull()).toBe(false);
    // This answer brought only a new body and retired n2; n3 was joined in from the mirror.
    expect(second.tree).toEqual(body(text('n3')));
    expect(second.tree.children[0]).toBe(first.tree.children[1]);
    // The first failure is a body that names n2, retired one snapshot earlier. The second is a
    // `more` that gets lost after n4 was taken in. Either way the next request asks for
    // everything.
    for (const failure of ['snapshot delta out of sync', 'The document is gone']) {
      await expect(host.snapshot('', [])).rejects.toThrow(failure);
      expect((await host.snapshot('', [])).tree).toEqual(first.tree);
      expect(isFull()).toBe(true);
    }
  });

  test('is reached only while it is there, and acts only for who has control', async () => {
    const { host, asked } = await open({ error: 'stale node' });
    const command = {} as WebCommand;
    const refuse = () => {
      throw new Error('no control');
    };
    await expect(host.dispatch(command, '', refuse)).rejects.toThrow('no control');
    // The guard threw before anything was sent, so the one prepared answer is still there for the
    // next call.
    expect(asked).toEqual([]);
    await expect(host.dispatch(command, '')).rejects.toThrow(/^stale node$/);
    host.invalidate();
    expect(host.ready).toBe(false);
    // The guard would throw 'no control' here, so this message shows that readiness is checked
    // before it.
    for (const call of [host.snapshot('', []), host.dispatch(command, '', refuse), host.cancelGestures()]) {
      await expect(call).rejects.toThrow('worker not ready');
    }
  });
});
