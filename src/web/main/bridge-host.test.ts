import { describe, expect, test } from 'vitest';
import type { WebCommand } from '../records.ts';
import { createBridgeHost } from './bridge-host.ts';

const text = (id: string) => ({ id, text: id });
const body = (...children: object[]) => ({ id: 'n1', tag: 'body', attrs: {}, props: {}, children });
const capture = (root: object, retired: string[] = []) => JSON.stringify({ value: { revision: 1, root, retired } });

/** The page answers with these in turn; an error stands for a lost line. */
async function open(...answers: unknown[]) {
  const asked: string[] = [];
  const host = createBridgeHost(
    {
      async evaluate(script) {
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
  return { host, asked, isFull: () => asked.at(-1)?.includes('"full":true') };
}

describe('the page, asked from the main process', () => {
  test('tells what has changed, which is joined with what is known; after any failure, everything', async () => {
    const whole = capture(body(text('n2'), text('n3')));
    const { host, isFull } = await open(
      whole,
      capture(body({ ref: 'n3' }), ['n2']),
      capture(body({ ref: 'n2' })),
      whole,
      new Error('The document is gone'),
      whole,
    );
    const first = await host.snapshot('', []);
    expect(isFull()).toBe(true);
    const second = await host.snapshot('', []);
    expect(isFull()).toBe(false);
    expect(second.tree).toEqual(body(text('n3')));
    expect(second.tree.children[0]).toBe(first.tree.children[1]);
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
    expect(asked).toEqual([]);
    await expect(host.dispatch(command, '')).rejects.toThrow(/^stale node$/);
    host.invalidate();
    expect(host.ready).toBe(false);
    for (const call of [host.snapshot('', []), host.dispatch(command, '', refuse), host.cancelGestures()]) {
      await expect(call).rejects.toThrow('worker not ready');
    }
  });
});
