import { expect, test, vi } from 'vitest';
import { div, startGateway } from '../../../test/web-gateway.ts';
import type { CommandResult, PageSnapshot, WebCommand } from '../records.ts';
import { createAhead } from './ahead.ts';
import { createControl } from './control.ts';
import { createDelivery, type Receipt, type ReceiptAnswer } from './delivery.ts';
import { createDrafts } from './drafts.ts';
import { createEdits } from './edits.ts';
import type { Parts } from './parts.ts';
import { createQueue } from './queue.ts';
import { createRequest } from './requests.ts';
import { createState } from './state.ts';
import type { View } from './view.ts';

const FIELD = 'n2';

/** As much of a text field as the browser's side uses. */
class Field {
  type = 'textarea';
  isConnected = true;
  value = '';
  selectionStart = 0;
  selectionEnd = 0;
  getAttribute = () => FIELD;
  setAttribute() {}
  setSelectionRange() {}
}

class Other {}

function stubBrowser(fetch: (url: string, options?: { headers?: object; body?: string }) => Promise<unknown>): void {
  for (const name of ['Element', 'HTMLElement', 'HTMLTextAreaElement']) vi.stubGlobal(name, Field);
  for (const name of ['HTMLInputElement', 'HTMLSelectElement']) vi.stubGlobal(name, Other);
  vi.stubGlobal('document', { activeElement: null, visibilityState: 'visible', hasFocus: () => false });
  vi.stubGlobal('getSelection', () => null);
  vi.stubGlobal('fetch', fetch);
}

/** A chat with a composer at the server, behind the real gateway, and browsers' real queues in front of it. */
async function open() {
  const { host, page, gateway, signIn, send } = await startGateway();
  const { cookie } = await signIn();
  const chat: string[] = [];
  let text = '';
  let typed = '';
  const line = { before: async (_url: string) => {}, after: async (_url: string) => {} };
  const composer = () => div(FIELD, { tag: 'textarea', props: { value: text } });
  host.snapshot.mockImplementation(async () => ({ ...page, tree: div('n1', { tag: 'body', children: [composer()] }) }));
  async function act({ event, data }: WebCommand): Promise<CommandResult> {
    if (event === 'input') {
      typed = String(data.value);
      text = typed;
    } else if (data.key === 'Enter' && text !== '') {
      chat.push(text);
      text = '';
    }
    return { state: 'interaction', revision: ++page.revision };
  }
  async function dispatch(input: WebCommand, guard: () => void) {
    guard();
    return act(input);
  }
  host.dispatch.mockImplementation(dispatch);
  host.save.mockImplementation(async () => {
    const edited = text === typed ? undefined : { node: FIELD, value: text };
    return { state: 'persisted', revision: page.revision, edited };
  });
  stubBrowser(async (url, { headers, body } = {}) => {
    await line.before(url);
    const question = { headers: { cookie, ...headers }, body: body && JSON.parse(body) };
    const { status, json } = await send(body ? 'POST' : 'GET', url, question);
    await line.after(url);
    return { ok: status === 200, status, json: async () => json };
  });

  async function openTab() {
    const state = createState();
    const field = new Field();
    const [told, drafts]: string[][] = [[], []];
    let shown: unknown;
    let kept: Receipt | undefined;
    const view = { nodes: new Map([[FIELD, field]]), editing: new Set<string>(), textOf: () => shown };
    const parts = { state, view: view as unknown as View, host: new Field() } as unknown as Parts;
    parts.request = createRequest(state, () => told?.push('signed out'));
    const store = {
      get: () => kept,
      set(next?: Receipt) {
        kept = next;
      },
    };
    parts.delivery = createDelivery(store, async ({ client, id }) => {
      const answer = await parts.request<ReceiptAnswer>('/receipt', { client, id });
      state.fence = answer.fence;
      return answer;
    });
    const nothing = () => {};
    function apply({ tree, context, epoch }: PageSnapshot): void {
      const [first] = (tree as ReturnType<typeof div>).children as ReturnType<typeof div>[];
      shown = first?.props.value;
      Object.assign(state, { context, epoch });
      if (!view.editing.has(FIELD)) field.value = String(shown);
    }
    Object.assign(parts, {
      connection: { apply, settled: nothing, doubt: nothing, revive: nothing, tellSize: nothing, focused: nothing },
      tools: { notice: (words: string) => told?.push(words), addDraft: (words: string) => drafts?.push(words) },
      gestures: { forget: nothing },
    });
    parts.connection.connecting = async () => {};
    parts.queue = createQueue(parts);
    parts.edits = createEdits(parts);
    parts.drafts = createDrafts(parts);
    parts.ahead = createAhead(parts);
    parts.control = createControl(parts);
    state.session = await parts.request('/session');
    const look = async () => apply(await parts.request('/snapshot'));
    await look();
    await parts.control.ensure(true);
    return {
      ...parts,
      field,
      told,
      drafts,
      type(words: string): void {
        field.value += words;
        field.selectionStart = field.value.length;
        field.selectionEnd = field.value.length;
        parts.edits.mark(field as never);
      },
      press: () => parts.edits.after(field as never, 'keydown', { key: 'Enter' }).catch(parts.edits.tell),

      async takeOver(): Promise<void> {
        parts.control.lose();
        await parts.control.ensure(true);
      },

      /** The user comes back, looks at what he is asked, and at his field. */
      async comeBack(): Promise<void> {
        parts.control.lose();
        await parts.control.ensure(true).catch(() => {});
        for (const { key } of gateway.journal.reviewPending()) await parts.control.review(key);
        await parts.control.ensure(true);
        await parts.edits.flushAll();
        await look();
      },
    };
  }

  return { chat, host, line, act, dispatch, gateway, openTab, text: () => text };
}

type Scene = Awaited<ReturnType<typeof open>>;
type Tab = Awaited<ReturnType<Scene['openTab']>>;

const once = (scene: Scene, at: 'before' | 'after', path: string, what: () => unknown) => {
  scene.line[at] = async (url) => {
    if (url !== path) return;
    scene.line[at] = async () => {};
    await what();
  };
};
const lose = () => {
  throw new Error('lost');
};
const isOf = (event: string) => (input: WebCommand) => input.event === event;

/** Which of the two inputs fails, and whether it has acted by then. */
function breakAt(scene: Scene, event: string, hasActed: boolean, message = 'page broke') {
  scene.host.dispatch.mockImplementation(async (input, guard) => {
    guard();
    if (hasActed || !isOf(event)(input)) await scene.act(input);
    if (!isOf(event)(input)) return { state: 'interaction', revision: 1 };
    scene.host.dispatch.mockImplementation(async (next) => scene.act(next));
    throw new Error(message);
  });
}

/** In another tab, right before one of the inputs acts. */
function interrupt(scene: Scene, event: string, what: () => unknown) {
  scene.host.dispatch.mockImplementation(async (input, guard) => {
    if (isOf(event)(input)) {
      scene.host.dispatch.mockImplementation(scene.dispatch);
      await what();
    }
    return scene.dispatch(input, guard);
  });
}

test.each<[string, (scene: Scene, tab: Tab, other: Tab) => void]>([
  ['nothing', () => {}],
  ['the request is lost', (scene) => once(scene, 'before', '/command', lose)],
  ['the answer is lost', (scene) => once(scene, 'after', '/command', lose)],
  [
    'answer and receipt are lost',
    (scene) => {
      once(scene, 'after', '/command', () => {
        once(scene, 'after', '/receipt', lose);
        lose();
      });
    },
  ],
  ['control goes while the answer comes', (scene, tab) => once(scene, 'after', '/command', tab.control.lose)],
  [
    'control goes and the answer is lost',
    (scene, tab) => {
      once(scene, 'after', '/command', () => {
        tab.control.lose();
        lose();
      });
    },
  ],
  [
    'it cannot be saved',
    (scene) => void scene.host.save.mockRejectedValueOnce(Object.assign(new Error('full'), { status: 507 })),
  ],
  ['the text fails', (scene) => breakAt(scene, 'input', false)],
  ['the text fails late', (scene) => breakAt(scene, 'input', true)],
  ['the text fails as if its view had changed', (scene) => breakAt(scene, 'input', false, 'stale node')],
  ['the key fails', (scene) => breakAt(scene, 'keydown', false)],
  ['the key fails late', (scene) => breakAt(scene, 'keydown', true)],
  ['the key fails as if its view had changed', (scene) => breakAt(scene, 'keydown', false, 'stale node')],
  ['control is taken before the text acts', (scene, _, other) => interrupt(scene, 'input', other.takeOver)],
  ['control is taken before the key acts', (scene, _, other) => interrupt(scene, 'keydown', other.takeOver)],
  [
    'another tab sends the words',
    (scene, _, other) =>
      interrupt(scene, 'keydown', async () => {
        await other.takeOver();
        void other.press();
      }),
  ],
  [
    'the key is refused',
    (scene) => {
      scene.host.validateTarget.mockImplementation(async (input) => {
        if (input.event === 'keydown') {
          scene.host.validateTarget.mockImplementation(async () => {});
          throw new Error('stale node');
        }
      });
    },
  ],
])('a text and the key that sends it act once: %s', async (_, spoil) => {
  const scene = await open();
  const other = await scene.openTab();
  const tab = await scene.openTab();
  tab.type('uno');
  await tab.press();
  tab.told?.splice(0);
  spoil(scene, tab, other);
  tab.type('dos');
  await tab.press();
  await tab.comeBack();
  const seen = JSON.stringify([scene.chat, scene.text(), tab.field.value, tab.told, tab.drafts]);
  expect(tab.field.value).toBe(scene.text());
  if (tab.field.value) await tab.press();
  tab.type('tres');
  await tab.press();
  console.log(_, seen);
  expect([scene.chat, scene.text(), tab.field.value, tab.drafts], seen).toEqual([['uno', 'dos', 'tres'], '', '', []]);
});
