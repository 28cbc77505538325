/*
 * Runs the bridge inside real browser pages and checks what the server side gets to see and do
 * through it. `open` loads markup into a new page, installs the bridge through a host that can do
 * nothing but evaluate scripts, and hands back helpers bound to that page. A test then changes the
 * page directly, or sends user events with `act`, and compares snapshots, answers of `mark` or
 * what listeners in the page have noted. Ids come from a fresh snapshot, so the moment at which a
 * test asks for one is part of what it checks.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { webScripts } from '../../../../test/mirrored.ts';
import { randomFrom } from '../../../../test/random.ts';
import { sharedBrowser } from '../../../../test/web.ts';
import { createBridgeHost } from '../../main/bridge-host.ts';
import type { ElementRecord, PageRecord } from '../../records.ts';

/**
 * The tests lean on details here: the form's handler returns false, so a submit does not leave the
 * page; the list is lower than its four paragraphs, so it can scroll; the picture's address is far
 * below the size at which it would become a token.
 */
const MARKUP = `<!doctype html><body>
<form id="form" onsubmit="return false"><input id="name" value="Ana"><input id="secret" type="password" value="secret word"><button id="send">Enviar</button></form>
<textarea id="words"></textarea>
<div id="editor" contenteditable="true"><b>Hola</b> <img id="pic" src="data:image/gif;base64,AAAA"></div>
<div id="view"><div id="list" style="height: 40px; overflow: auto"><p>uno</p><p>dos</p><p>tres</p><p>cuatro</p></div></div>
<details id="more"><summary>Más</summary>texto</details>
<div id="chip" draggable="true">arrástrame</div><script>var secret = 1;</script>`;

const browser = await sharedBrowser();
const { mirror: source } = await webScripts();

/**
 * Context `here` is the view that the page counts as showing, unless a test names another one.
 */
async function open(markup = MARKUP) {
  const page = await browser.newPage();
  await page.setContent(markup);
  // Length of the last answer that went through the host. The next call overwrites it, so it has
  // to be read right after the one it measures; direct calls of `page.evaluate` leave it alone.
  let told = 0;
  const evaluate = async (script: string) => {
    const answer = await page.evaluate(script);
    told = String(answer).length;
    return answer;
  };
  const host = createBridgeHost({ evaluate }, source);
  await host.install();
  const snapshot = (context = 'here', have: string[] = []) => host.snapshot(context, have);
  // Takes a snapshot each time, so it tells the id that the element has now. A test that wants the
  // id from before a change must ask before making it.
  async function idOf(id: string): Promise<string> {
    const found = elementsIn((await snapshot()).tree).find(({ attrs }) => attrs.id === id);
    if (!found) throw new Error(`No element ${id}`);
    return found.id;
  }
  // The `context` argument is the view in which the user acted, while the host is told `here` as
  // the present one. Passing another name therefore plays an event that comes too late.
  async function act(id: string, event: string, data: object = {}, context = 'here') {
    // An id such as `n12` goes through as it is, which lets a test use one that is stale or was
    // never given. `name` also begins with an n but has no digits after it, so it is looked up by
    // its attribute.
    const node = id.startsWith('n') && /^n\d+$/.test(id) ? id : await idOf(id);
    const command = { id: '', seq: 1, epoch: '', node, event, data: data as Record<string, unknown>, context };
    // A rejection here ends the call, so a command that fails validation is not dispatched.
    await host.validate(command, 'here');
    return host.dispatch(command, 'here');
  }
  return { page, host, snapshot, idOf, act, told: () => told };
}

/**
 * Lists a parent before its children and these in their order, so the last entry is the last
 * element of the document. Texts are left out, as they have no attributes to search.
 */
function elementsIn(record: PageRecord): ElementRecord[] {
  return 'text' in record ? [] : [record, ...record.children.flatMap(elementsIn)];
}

/** What two captures of one page have in common. */
function plain(record: PageRecord): unknown {
  // Ids are left out of the comparison, because each bridge counts its own: the same node may be
  // `n5` in one and `n40` in the other.
  if ('text' in record) return record.text;
  // The version counts the changes that one bridge has seen in a field, so a bridge that has just
  // begun tells another one.
  const { editorVersion: _, ...props } = record.props;
  return [record.tag, record.attrs, props, record.children.map(plain)];
}

async function fromScratch(page: Page): Promise<PageRecord> {
  // The second bridge goes by another global name, so it stands beside the first in the same page
  // and shares no state with it. `replace` with a string changes the first occurrence in a script.
  const evaluate = (script: string) => page.evaluate(script.replace('__zuvDomBridge', 'freshBridge'));
  const fresh = createBridgeHost({ evaluate }, source);
  await fresh.install();
  return (await fresh.snapshot('', [])).tree;
}

describe('the page as records', () => {
  // Compares the records kept up to date over 200 random changes with those of a bridge that sees
  // the page for the first time. A change that the capture misses shows as a difference in that
  // round, whose number is in the message.
  test('whatever changes, the next records are those of a fresh look, and unchanged parts the very same', async () => {
    const { page, snapshot } = await open();
    const { below } = randomFrom(7);
    let last = await snapshot();
    // With nothing changed in between, the whole answer must be equal, ids and revision included.
    expect(await snapshot()).toEqual(last);
    for (let round = 0; round < 200; round++) {
      await page.evaluate(
        ([what, which]) => {
          // The body itself is not in the list, since `querySelectorAll` finds descendants, so no
          // change can remove or replace it.
          const all = [...document.body.querySelectorAll<HTMLElement>('*:not(script)')];
          const element = all[which % all.length] as HTMLElement;
          // May be the same element or one around it. `contains` is true in both cases, and the
          // move is then skipped, because the DOM throws when a node is put into itself or its own
          // descendant.
          const other = all[(which * 7) % all.length] as HTMLElement;
          const changes = [
            () => element.setAttribute('title', String(which)),
            () => element.removeAttribute('title'),
            () => element.append(`text ${which}`),
            () => other.contains(element) || element.append(other),
            () => all.length > 12 && element.remove(),
            () => element.insertAdjacentHTML('beforebegin', `<ul><li value="3">${which}</li></ul>`),
            () => 'value' in element && Reflect.set(element, 'value', String(which)),
            () => 'open' in element && Reflect.set(element, 'open', which % 2 === 0),
            () => element.scrollTo(0, which),
            () => element.style.setProperty('height', `${which % 50}px`),
            () => element.style.setProperty('overflow', which % 2 ? 'auto' : 'visible'),
            () => element.style.setProperty('display', which % 2 ? 'none' : ''),
            () => element.style.setProperty('content-visibility', ['hidden', 'auto', ''][which % 3] ?? ''),
            () => element.replaceWith(...element.childNodes),
            () => element.setAttribute('data-zuv-action-key', String(which % 3)),
            () => element.replaceChildren(...[...element.childNodes].reverse()),
          ];
          // The first number chooses the change and the second its element and value: with 16
          // changes, 21 gives index 5, which inserts a small list before the element.
          changes[what % changes.length]?.();
        },
        [below(1000), below(1000)] as const,
      );
      const next = await snapshot();
      expect(plain(next.tree), `round ${round}`).toEqual(plain(await fromScratch(page)));
      expect(next.revision).toBeGreaterThanOrEqual(last.revision);
      // Nodes are moved, unwrapped and given other action keys here, and still no two elements of
      // one snapshot may share an id.
      const ids = elementsIn(next.tree).map(({ id }) => id);
      expect(new Set(ids).size).toBe(ids.length);
      last = next;
    }
  });

  test('tell where a list stands, also after what it is in was hidden for a while', async () => {
    const { page, snapshot } = await open();
    const places: unknown[] = [];
    for (const [display, top] of [
      ['', 10],
      ['none', 10],
      ['', 20],
      ['', 30],
    ] as const) {
      // The display is set before the scroll, so a list that is shown again can already take its
      // new place. While it is hidden it has no box, and the scroll has no effect.
      await page.evaluate(
        ([display, top]) => {
          document.querySelector<HTMLElement>('#view')?.style.setProperty('display', display);
          document.querySelector('#list')?.scrollTo(0, top);
        },
        [display, top] as const,
      );
      const list = elementsIn((await snapshot()).tree).find(({ attrs }) => attrs.id === 'list');
      places.push(list?.props.scrollTop);
    }
    // The hidden list has no position at all rather than 0, and the later ones show that scrolling
    // is still followed after it came back.
    expect(places).toEqual([10, undefined, 20, 30]);
  });

  test('hold no password, no script, and a large picture once', async () => {
    const { page, snapshot } = await open();
    // With its prefix of 22 characters the address is 9022 long, over the 8192 from which a
    // picture gets a token.
    const address = `data:image/png;base64,${'A'.repeat(9000)}`;
    await page.evaluate((src) => document.querySelector('#pic')?.setAttribute('src', src), address);
    const { tree, inline } = await snapshot();
    // The default keeps the destructuring from throwing when no picture came, so that the next
    // expectation fails instead.
    const [[token, bytes] = []] = Object.entries(inline);
    expect(bytes).toBe(address);
    // Eight letters in a row can only come from the large picture: the small one in the markup has
    // four.
    expect(JSON.stringify(tree)).not.toMatch(/secret word|var secret|AAAAAAAA/);
    expect((await snapshot('here', [token ?? ''])).inline).toEqual({});
    await page.evaluate(() => {
      const photo = document.createElement('img');
      photo.dataset.zuvSrc = 'file:///photo.jpg';
      // 2 ** 23 is 8,388,608, over the upper limit of 8,000,000. Such a picture gets no token, and
      // the file noted in `data-zuv-src` takes the place of its address.
      photo.src = `data:image/jpeg;base64,${'A'.repeat(2 ** 23)}`;
      document.body.append(photo);
    });
    const last = await snapshot('here', [token ?? '']);
    expect([elementsIn(last.tree).at(-1)?.attrs.src, last.inline]).toEqual(['file:///photo.jpg', {}]);
  });

  test('hold many large pictures a few at a time, so that the text comes first', async () => {
    const { page, snapshot } = await open();
    await page.evaluate(() => {
      // Different letters make different addresses; equal ones would share a single token.
      for (const letter of 'ABCD') {
        const picture = document.createElement('img');
        picture.src = `data:image/png;base64,${letter.repeat(1_600_000)}`;
        document.body.append(picture);
      }
    });
    const have: string[] = [];
    // Two pictures make about 3.2 million characters, and a third would pass the 4,194,304 allowed
    // at once. Each round reports the tokens received so far, so the other two follow and then
    // none.
    for (const count of [2, 2, 0]) {
      const tokens = Object.keys((await snapshot('here', have)).inline);
      expect(tokens).toHaveLength(count);
      have.push(...tokens);
    }
  });

  test('tell only what has changed, and begin anew when much has while nobody looked', async () => {
    const { page, snapshot, told } = await open();
    await page.evaluate(() => {
      for (let group = 0; group < 60; group++) {
        const element = document.createElement('ul');
        for (let at = 0; at < 50; at++) element.append(document.createElement('li'), String(at));
        document.body.append(element);
      }
    });
    await snapshot();
    await page.evaluate(() => document.querySelector('li')?.append('!'));
    await snapshot();
    expect(told()).toBeLessThan(10_000);
    // Changes all 3000 items without a look in between. The awaited promise lets waiting
    // microtasks run, mutation callbacks among them, while the item is out of the page, so it gets
    // its new children when nothing in the document shows them.
    await page.evaluate(async () => {
      for (const element of document.querySelectorAll('li')) {
        const { parentElement } = element;
        element.remove();
        await Promise.resolve();
        element.append(document.createElement('b'), document.createElement('i'));
        parentElement?.append(element);
      }
    });
    expect(plain((await snapshot()).tree)).toEqual(plain(await fromScratch(page)));
  });
});

describe('what the user does', () => {
  test('reaches the page as an event of its own, with the text first', async () => {
    const { page, host, act, snapshot, idOf } = await open();
    await page.evaluate(() => {
      const seen: unknown[] = [];
      Object.assign(window, { seen });
      document.querySelector('#form')?.addEventListener('submit', (event) => {
        event.preventDefault();
        seen.push(['submit', (document.querySelector('#name') as HTMLInputElement).value]);
      });
      document.querySelector('#words')?.addEventListener('keydown', (event) => {
        if ((event as KeyboardEvent).key !== 'Enter') return;
        event.preventDefault();
        const field = event.target as HTMLTextAreaElement;
        seen.push(['sent', field.value]);
        field.value = '';
      });
      document.body.addEventListener('click', ({ detail }) => seen.push(['click', detail]));
    });
    // The line break is dropped by the single-line field, which is why the submit below sees `Eva
    // ñ`.
    await act('name', 'input', { value: 'Eva ñ\n', selectionStart: 1, selectionEnd: 2 });
    await act('name', 'keydown', { key: 'Enter', code: 'Enter' });
    await act('words', 'input', { value: 'hola' });
    // The text is still as the user typed it, so `mark` has nothing to tell. Once the page has
    // emptied the field on Enter, it tells the empty value.
    expect(await host.mark('here')).not.toHaveProperty('edited.value');
    expect(await act('words', 'keydown', { key: 'Enter', code: 'Enter' })).toMatchObject({ prevented: true });
    expect(await host.mark('here')).toMatchObject({ edited: { node: await idOf('words'), value: '' } });
    await act('send', 'mousedown', { button: 0, detail: 1 });
    await act('send', 'click', { button: 0, detail: 1 });
    // The first submit comes from Enter and has no click before it. The button's click reaches the
    // body first and submits the form after that.
    expect(await page.evaluate(() => Reflect.get(window, 'seen'))).toEqual([
      ['submit', 'Eva ñ'],
      ['sent', 'hola'],
      ['click', 1],
      ['submit', 'Eva ñ'],
    ]);
    expect((await snapshot()).focus).toMatchObject({ id: await idOf('send') });
  });

  // Each row gives the expected message, the target, the event with its data, and what happens to
  // the page first. A removed button is a stale node; one that is disabled, inert or has another
  // action key still stands there but is refused as a stale action.
  test.each<[string, string, string, object, (page: Page) => Promise<unknown>]>([
    ['stale node', 'send', 'click', {}, (page) => page.evaluate(() => document.querySelector('#send')?.remove())],
    [
      'stale action',
      'send',
      'click',
      {},
      (page) => page.evaluate(() => document.querySelector('#send')?.setAttribute('data-zuv-action-key', 'stop')),
    ],
    [
      'stale action',
      'send',
      'click',
      {},
      (page) => page.evaluate(() => document.querySelector('#send')?.setAttribute('disabled', '')),
    ],
    ['stale action', 'send', 'click', {}, (page) => page.evaluate(() => document.body.setAttribute('inert', ''))],
    ['drag session missing', 'list', 'drop', {}, async () => {}],
    ['invalid drag source', 'list', 'dragstart', {}, async () => {}],
    ['target is not a form field', 'list', 'input', { value: 'x' }, async () => {}],
    ['editor changed', 'editor', 'input', { html: 'x', editorVersion: 7 }, async () => {}],
  ])('is refused with "%s" where the page has changed or cannot take it', async (message, id, event, data, change) => {
    const { page, act, idOf } = await open();
    // Must come before the change: asked for afterwards, the button would be missing or have a new
    // id, and nothing would be stale.
    const node = await idOf(id);
    await change(page);
    await expect(act(node, event, data)).rejects.toThrow(message);
  });

  test('a press goes on in what it has changed itself, and a click of another view is refused', async () => {
    const { page, host, act, idOf } = await open();
    await page.evaluate(() => {
      const seen: string[] = [];
      Object.assign(window, { seen });
      for (const type of ['click', 'mouseup']) document.addEventListener(type, () => seen.push(type));
    });
    const [send, list] = [await idOf('send'), await idOf('list')];
    const input = { id: '', seq: 1, epoch: '', data: {}, context: 'menu' };
    // Dispatched while `menu` is still the present view. The events after it name that view too,
    // but arrive when the page is at `here`.
    await host.dispatch({ ...input, node: send, event: 'pointerdown' }, 'menu');
    // The menu has closed by that.
    for (const event of ['mousedown', 'pointerup', 'mouseup', 'click']) await act(send, event, {}, 'menu');
    // The press ended with its click, so a second click from the closed view has nothing left to
    // belong to.
    await expect(act(send, 'click', {}, 'menu')).rejects.toThrow('stale context');
    // Text was marked, so no click has followed.
    await host.dispatch({ ...input, node: send, event: 'pointerdown' }, 'menu');
    // The new `pointerdown` from the closed view is let through, but the click after it no longer
    // profits from the earlier press.
    for (const event of ['pointerdown', 'mousedown']) await act(send, event, {}, 'menu');
    await expect(act(send, 'click', {}, 'menu')).rejects.toThrow('stale context');

    await act(list, 'mousedown');
    await page.evaluate(() => document.querySelector('#list')?.remove());
    await act(list, 'mouseup');
    await expect(act(list, 'click', { detail: 1 })).rejects.toThrow('stale node');
    // The second click of a double click on a target that is gone counts as done instead of
    // failing, and the page hears nothing of it.
    expect(await act(list, 'click', { detail: 2 })).toMatchObject({ released: true });
    expect(await page.evaluate(() => Reflect.get(window, 'seen'))).toEqual(['mouseup', 'click', 'mouseup']);
  });

  test('a shortcut to another view counts, though the view in which it was pressed is gone by now', async () => {
    const { act } = await open();
    // Both presses have the same code and Ctrl, so it is the key that decides: `3` is let through
    // and `-` is refused.
    const press = (key: string) => act('words', 'keydown', { key, code: 'Digit3', ctrlKey: true }, 'gone');
    expect(await press('3')).toMatchObject({ dispatched: true });
    await expect(press('-')).rejects.toThrow('stale context');
  });

  test('letters and Backspace for the page as a whole change the text that has the focus', async () => {
    const { page, snapshot, act } = await open();
    // Puts the caret behind `Ana`. Two Backspaces leave `A`, and the letter makes it `An`, though
    // the keys are addressed to the root of the tree.
    await act('name', 'focusin', { selectionStart: 3, selectionEnd: 3 });
    const { id } = (await snapshot()).tree;
    for (const key of ['Backspace', 'Backspace', 'n']) await act(id, 'keydown', { key });
    expect(await page.locator('#name').inputValue()).toBe('An');
  });

  test('a click into a text takes the focus back there, wherever the page has moved it since', async () => {
    const { page, act } = await open();
    await act('name', 'focusin');
    await page.locator('#send').focus();
    await act('name', 'click', { detail: 1 });
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('name');
  });

  test('what stands where a click leads is told once, and again when the page changes it', async () => {
    const { page, host, act, idOf } = await open();
    // Asking is part of the test: what one `mark` has told, the next does not repeat unless the
    // page changes the text again.
    const edited = async () => (await host.mark('here')).edited?.value;
    await act('name', 'click', { detail: 1 });
    expect(await edited()).toBe('Ana');
    await act('name', 'keydown', { key: 'Escape' });
    expect(await edited()).toBeUndefined();
    await page.fill('#name', 'Eva');
    expect(await host.mark('here')).toMatchObject({ edited: { node: await idOf('name'), value: 'Eva' } });
  });

  test('text stays where it was typed, and the page hears that it is meant to', async () => {
    const { page, host, act, idOf } = await open();
    await page.evaluate(() => {
      const heard: string[] = [];
      Object.assign(window, { heard });
      document.addEventListener('change', ({ target }) => heard.push((target as HTMLInputElement).value));
      // The field gives up the focus within the key's own event, and the page must still hear of
      // the change once.
      document.querySelector('#words')?.addEventListener('keydown', ({ target }) => (target as HTMLElement).blur());
    });
    await act('words', 'focusin');
    await act('words', 'input', { value: 'un nombre' });
    await act('words', 'keydown', { key: 'Enter' });
    await act('name', 'input', { value: 'Eva' });
    await act('name', 'keydown', { key: 'Enter' });
    // The same value again, followed by leaving the field, must not add a second `change`.
    await act('name', 'input', { value: 'Eva' });
    await act('name', 'focusout');
    expect(await page.evaluate(() => Reflect.get(window, 'heard'))).toEqual(['un nombre', 'Eva']);

    await page.evaluate(() => document.querySelector('#view')?.append(document.querySelector('#words') as Element));
    // An inert field still takes text, whereas a click on an inert button is refused.
    await page.evaluate(() => document.querySelector('#view')?.setAttribute('inert', ''));
    await act('words', 'input', { value: 'más' });
    expect(await page.inputValue('#words')).toBe('más');

    await act('secret', 'input', { value: 'una clave' });
    // What the page itself writes into a password field is not told to the server; that it was
    // emptied is.
    await page.evaluate(() => Reflect.set(document.querySelector('#secret') as Element, 'value', 'otra clave'));
    expect(await host.mark('here')).not.toHaveProperty('edited.value');
    await page.evaluate(() => Reflect.set(document.querySelector('#secret') as Element, 'value', ''));
    expect(await host.mark('here')).toMatchObject({ edited: { node: await idOf('secret'), value: '' } });
  });

  test('a key that goes up in a view that is gone only hides the zoom badge', async () => {
    const { page, host, act } = await open();
    await page.evaluate(() => {
      Object.assign(window, { ups: [] });
      window.addEventListener('keyup', ({ key }) => Reflect.get(window, 'ups').push(key));
    });
    const flags = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false, isComposing: false };
    // The node id was never given out and the view is gone, so nothing here can be found by its
    // target.
    const up = (key: string, code: string) => act('n99999', 'keyup', { key, code, ...flags }, 'gone');
    expect(await up(' ', 'Space')).toMatchObject({ released: true });
    expect(await up('Control', 'KeyT')).toMatchObject({ released: true });
    expect(await up('Meta', 'MetaLeft')).toMatchObject({ released: true });
    // Space is answered but not passed on, and neither is Control with a code that does not match
    // it. Only the real modifier reaches the page.
    expect(await page.evaluate(() => Reflect.get(window, 'ups'))).toEqual(['Meta']);
    // One property more than a plain key event has, and the same key is refused as stale. The host
    // stays ready after that.
    await expect(act('n99999', 'keyup', { key: ' ', code: 'Space', ...flags, value: 'x' })).rejects.toThrow('stale');
    expect(host.ready).toBe(true);
  });

  test('a rich field keeps its own pictures and takes no others, nor anything that could run', async () => {
    const { page, act, idOf, snapshot } = await open();
    // Names the field's own picture twice, of which one is kept. The foreign picture, the script,
    // the link's address and the background go, and the section leaves its content behind.
    const html = `<section><b style="color: red; background-image: url(x)">Adiós</b></section><img src="file:///etc/x" onerror="alert(1)">
      <img data-zuv-node="${await idOf('pic')}"><img data-zuv-node="${await idOf('pic')}"><a href="javascript:x">l</a><script>x</script>`;
    const answer = await act('editor', 'input', { html, editorVersion: 1 });
    expect(answer.editorVersion).toBe(2);
    expect(await page.evaluate(() => document.querySelector('#editor')?.innerHTML.replace(/\s+/g, ' '))).toBe(
      '<b style="color: red;">Adiós</b> <img id="pic" src="data:image/gif;base64,AAAA"><a>l</a>',
    );

    // Taken while the picture is in the field, since the undo below can name it by nothing else.
    // An id belongs to one node, so getting the same one back shows that it is the same picture.
    const pic = await idOf('pic');
    await act('editor', 'input', { html: 'sin nada', editorVersion: 2 });
    expect(JSON.stringify((await snapshot()).tree)).not.toContain('"pic"');
    // By the user's undo.
    await act('editor', 'input', { html: `<img data-zuv-node="${pic}">`, editorVersion: 3 });
    expect(await idOf('pic')).toBe(pic);
  });

  test('a mark of a file may stand in several fields, a picture only in its own, and a long text keeps its portions', async () => {
    const { page, act, idOf } = await open(`<div id="one" contenteditable="true"></div>
      <div id="two" contenteditable="true"><span id="file" class="kb-file" data-path="/a.pdf">a</span><img id="pic"></div>`);
    const named = async (id: string) => `class="kb-file" data-zuv-node="${await idOf(id)}"`;
    const html = `<div class="kb-portion otra"><span ${await named('file')}>x</span><img ${await named('pic')}></div>
      <span class="kb-file">b.pdf</span>`;
    await act('one', 'input', { html, editorVersion: 1 });
    // The file mark is a copy with its own text `a`, not the `x` that was sent. The second class,
    // the picture of the other field and the mark that names no node are dropped.
    expect(await page.evaluate(() => document.querySelector('#one')?.innerHTML.trim())).toBe(
      '<div class="kb-portion"><span id="file" class="kb-file" data-path="/a.pdf">a</span></div>',
    );
    expect(await page.locator('#two img').count()).toBe(1);
  });

  test('a file finds its chat when that comes back from another view, and no longer when it shows another', async () => {
    const { page, host, idOf } = await open(`<div id="host"><div class="panel" data-zuv-action-key="1">
      <textarea id="words"></textarea></div></div><input id="name">`);
    const place = { node: await idOf('words'), context: '' };
    const ticket = 'a'.repeat(43);
    await host.validateFiles(place, 'here');
    // The handle keeps the panel within reach once it has left the document, where a selector
    // would no longer find it.
    const panel = await page.evaluateHandle(() => document.querySelector('.panel') as HTMLElement);
    await panel.evaluate((element) => element.remove());
    // A look while the panel is away: the id of its text field has to outlast it.
    await host.snapshot('here', []);
    await host.prepareFiles({ ...place, ticket });
    expect(await panel.evaluate((element) => element.querySelector('textarea')?.dataset.zuvUploadTicket)).toBe(ticket);
    await panel.evaluate((element) => {
      document.getElementById('host')?.append(element);
      // The field's id was given under action key 1, so under 2 the panel counts as another chat,
      // although the elements are the same.
      element.dataset.zuvActionKey = '2';
    });
    await expect(host.prepareFiles({ ...place, ticket })).rejects.toThrow('stale action');
  });

  test('a file that goes into a text leaves the focus where the user has it', async () => {
    const { page, host, idOf } = await open(`<div id="kbEdContent" contenteditable="true">uno</div><input id="name">`);
    await page.focus('#name');
    await host.prepareFiles({ node: await idOf('kbEdContent'), context: '', ticket: 'a'.repeat(43) });
    // As the page does to put it in.
    await page.focus('#kbEdContent');
    // `mark` is the call that gives the focus back, so it has to follow the page's own move into
    // the text.
    await host.mark('here');
    expect(await page.evaluate(() => document.activeElement?.id)).toBe('name');
  });

  test('a picture that the page shows only later takes no edit from the user', async () => {
    const { page, act, snapshot } = await open();
    // Lets the bridge see the picture as it was, so that the new address, note and class reach it
    // as later changes.
    await snapshot();
    await page.evaluate(() => {
      const picture = document.querySelector('#pic') as HTMLImageElement;
      picture.dataset.zuvSrc = picture.src;
      picture.src = 'data:image/gif;base64,BBBB';
      picture.classList.add('kb-img-sel');
    });
    await snapshot();
    // Accepted with version 1, which shows that the changes to the picture did not count as an
    // edit of the text.
    expect((await act('editor', 'input', { html: 'más', editorVersion: 1 })).editorVersion).toBe(2);
  });

  test('a drag carries its data from start to drop, and a change of the view ends it', async () => {
    const { page, act, host } = await open();
    await page.evaluate(() => {
      const seen: unknown[] = [];
      Object.assign(window, { seen });
      document.addEventListener('dragstart', (event) => event.dataTransfer?.setData('text/plain', 'chip'));
      document.addEventListener('drop', (event) => seen.push(event.dataTransfer?.getData('text/plain')));
      for (const type of ['zuv:web-drag-cancel', 'dragend']) document.addEventListener(type, () => seen.push(type));
    });
    await act('chip', 'dragstart');
    await act('list', 'drop');
    // Naming another view is enough to end the drag: the page first hears the cancel event and
    // then `dragend`.
    await host.mark('elsewhere');
    expect(await page.evaluate(() => Reflect.get(window, 'seen'))).toEqual(['chip', 'zuv:web-drag-cancel', 'dragend']);
  });
});
