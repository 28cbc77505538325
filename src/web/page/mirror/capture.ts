// The page as records, taken again and again at the price of what has changed.
import { SCROLLED_TO_END } from '../../protocol/scrolled.ts';
import type { ElementRecord, FocusRecord, PageCapture, TextRecord } from '../../records.ts';
import { followChanges } from './changes.ts';
import type { Editors } from './editors.ts';
import { ACTION_KEY, type Identity } from './identity.ts';
import { createPictures } from './pictures.ts';

/** An element as it is told: what is in it goes by ids. */
type Told = Omit<ElementRecord, 'children'> & { children: string[] };

/** Some of the records that are new to the server. All of a large view at once would hold it up. */
export interface Portion {
  /** The records, each after those in it. */
  records: (Told | TextRecord)[];
  /** How many are still to come. */
  left: number;
}

export interface CaptureRequest {
  /** True when the server holds no record. */
  full?: boolean;
  /** The pictures that the server holds. */
  have?: unknown[];
}

export interface CaptureAnswer extends Omit<PageCapture, 'tree'>, Portion {
  root: string;
  /** Ids that mean nothing any more. */
  retired: string[];
}

const SKIPPED = new Set(['script', 'style', 'link', 'meta', 'iframe', 'object', 'embed', 'template']);
const LIVE_PROPERTIES = ['value', 'checked', 'selectedIndex', 'open'] as const;
/** Elements whose properties are attributes, of which the browser tells. */
const TOLD = 'button, li';
const OFFSETS = ['scrollTop', 'scrollLeft'] as const;
const ROOT_ATTRIBUTES = ['class', 'style', 'dir', 'lang'];
const PORTION = 1000;
const SCROLLS = /auto|scroll|hidden|overlay/;

/** An element whose content is captured anew. */
interface Around {
  isSeen: boolean;
  /** True when the browser tells of it as the content comes into view. */
  isTold?: boolean;
}

type Properties = ElementRecord['props'];

export const isPassword = (element: Element) => element instanceof HTMLInputElement && element.type === 'password';

/** The live properties of each element, by its name: most have none of these. */
const liveNames = new Map<string, readonly string[]>();

function livePropertiesOf(element: Element): Properties {
  let names = liveNames.get(element.localName);
  if (!names) {
    names = LIVE_PROPERTIES.filter((name) => name in element);
    liveNames.set(element.localName, names);
  }
  const props: Properties = {};
  for (const name of names) {
    const value: unknown = Reflect.get(element, name);
    const isPlain = typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean';
    if (isPlain && !(name === 'value' && isPassword(element))) props[name] = value;
  }
  return props;
}

function isScroller(element: Element): boolean {
  const { overflowX, overflowY } = getComputedStyle(element);
  return SCROLLS.test(overflowX) || SCROLLS.test(overflowY);
}

/** Whether the element is drawn. Measuring one that is not would lay it out. */
const isDrawn = (element: Element) => element.checkVisibility({ contentVisibilityAuto: true });

/** How far a box has scrolled; nothing for one without more in it than it shows. */
function offsetsOf(element: Element): Properties {
  if (!isDrawn(element)) return {};
  const { scrollHeight, clientHeight, scrollWidth, clientWidth, scrollTop, scrollLeft } = element;
  if (scrollHeight <= clientHeight && scrollWidth <= clientWidth) return {};
  const isAtEnd = scrollTop > 0 && scrollTop >= scrollHeight - clientHeight - 1;
  return { scrollTop: isAtEnd ? scrollTop + SCROLLED_TO_END : scrollTop, scrollLeft };
}

/** Whether JSON cannot write a value as it is. */
const isOdd = (value: unknown) => typeof value === 'number' && (!Number.isFinite(value) || Object.is(value, -0));

const isSkipped = (node: Node) => !(node instanceof Element) || SKIPPED.has(node.localName);

export function createCapture(identity: Identity, editors: Editors) {
  const pictures = createPictures();
  /** The last record of each node: the server has it, or is about to be told. */
  let records = new WeakMap<Node, Told | TextRecord>();
  let untold: (Told | TextRecord)[] = [];
  /** Elements whose properties change without a word, so these are compared. */
  const fields = new Set<Element>();
  const scrollers = new Set<Element>();
  /** Elements that were not drawn when they were captured, so nobody knows yet what scrolls in them. */
  const hidden = new Set<Element>();
  let revision = 0;
  let context = '';
  let seenContext = '';
  let isPlain = true;

  const step = () => ++revision;
  const changes = followChanges(step);
  const markShown = ({ target }: Event) => target instanceof Element && changes.mark(target, 'all');
  document.addEventListener('contentvisibilityautostatechange', markShown, true);

  function compare(watched: Set<Element>, read: (element: Element) => Properties, names: readonly string[]): void {
    for (const element of watched) {
      const { props } = (records.get(element) ?? {}) as Partial<Told>;
      const now = read(element);
      if (!element.isConnected) watched.delete(element);
      else if (names.some((name) => !Object.is(props?.[name], now[name]))) changes.mark(element, 'own');
    }
  }

  function lookAtHidden(): void {
    for (const element of hidden) {
      if (element.isConnected && !isDrawn(element)) continue;
      hidden.delete(element);
      if (element.isConnected) changes.mark(element, 'all');
    }
  }

  /**
   * Notes an element that is not drawn. When it only waits out of view in a long list, the browser tells as it comes
   * into view.
   */
  function noteHidden(element: Element, around: Around | undefined): void {
    const { parentElement } = element;
    if (!parentElement) return;
    const isTold = around?.isTold ?? getComputedStyle(parentElement).contentVisibility === 'auto';
    if (around) around.isTold = isTold;
    if (!isTold) hidden.add(element);
  }

  function keep(node: Node, record: Told | TextRecord): string {
    records.set(node, record);
    untold.push(record);
    if ('props' in record && Object.values(record.props).some(isOdd)) isPlain = false;
    return record.id;
  }

  function captureText(node: Text, binding: string): string {
    const id = identity.idOf(node, binding);
    const last = records.get(node) as TextRecord | undefined;
    return last?.id === id && last.text === node.data ? id : keep(node, { id, text: node.data });
  }

  /** Describes an element without what is in it. */
  function describe(element: Element, id: string, isSeen: boolean): Omit<ElementRecord, 'children'> {
    const attrs: Record<string, string> = {};
    for (const name of element.getAttributeNames()) {
      if (name !== '__proto__') attrs[name] = element.getAttribute(name) ?? '';
    }
    pictures.withTokens(element, attrs);
    if (isPassword(element)) delete attrs.value;
    const props = livePropertiesOf(element);
    if (Object.keys(props).length > 0 && !element.matches(TOLD)) fields.add(element);
    if (isSeen && isScroller(element)) {
      scrollers.add(element);
      Object.assign(props, offsetsOf(element));
    } else if (isSeen) {
      // A hidden element is measured again when it comes back.
      scrollers.delete(element);
    }
    const editorVersion = editors.versionOf(element);
    if (editorVersion !== null) props.editorVersion = editorVersion;
    return { id, tag: element.localName, attrs, props };
  }

  /** Describes an element again when something in it has changed, and with that the content of a rich field. */
  function renew({ tag, attrs, props }: Told, element: Element, id: string): Omit<ElementRecord, 'children'> {
    const editorVersion = 'editorVersion' in props ? editors.versionOf(element) : null;
    return { id, tag, attrs, props: editorVersion === null ? props : { ...props, editorVersion } };
  }

  /**
   * Captures an element. `around`: the binding of what it is in. `within`: that is captured anew, with all in it, and
   * is drawn.
   */
  function capture(element: Element, around: string, within?: Around): string {
    const last = records.get(element) as Told | undefined;
    const extent = within || !last ? 'all' : changes.extentOf(element);
    if (last && !extent) return last.id;
    const binding = element.getAttribute(ACTION_KEY) ?? around;
    const id = identity.idOf(element, binding);
    const isSeen = within?.isSeen !== false && extent !== 'inside' && isDrawn(element);
    if (extent === 'all' && !isSeen && within?.isSeen !== false) noteHidden(element, within);
    const inner = extent === 'all' ? { isSeen } : undefined;
    const children: string[] = [];
    for (let child = element.firstChild; child; child = child.nextSibling) {
      if (child instanceof Text) children.push(captureText(child, binding));
      else if (!isSkipped(child)) children.push(capture(child as Element, binding, inner));
    }
    const own = last && extent === 'inside' ? renew(last, element, id) : describe(element, id, isSeen);
    return keep(element, { ...own, children });
  }

  function captureBody(): string {
    let isCaptured = false;
    try {
      const root = capture(document.body, document.documentElement.getAttribute(ACTION_KEY) ?? '');
      isCaptured = true;
      return root;
    } finally {
      changes.settle(isCaptured);
    }
  }

  function more(): Portion {
    const records = untold.splice(0, PORTION);
    return { records, left: untold.length };
  }

  function focusNow(): FocusRecord | null {
    const element = document.activeElement;
    if (!element || element === document.body || !document.body.contains(element)) return null;
    const { selectionStart = null, selectionEnd = null } = element as Partial<HTMLInputElement>;
    return { id: identity.idOf(element), start: selectionStart, end: selectionEnd };
  }

  function followContext(): void {
    if (context === seenContext) return;
    seenContext = context;
    step();
  }

  function rootAttributes(): Record<string, string> {
    const root = document.documentElement;
    const names = ROOT_ATTRIBUTES.filter((name) => root.hasAttribute(name));
    return Object.fromEntries(names.map((name) => [name, root.getAttribute(name) ?? '']));
  }

  return {
    snapshot({ full = false, have = [] }: CaptureRequest): CaptureAnswer {
      followContext();
      changes.catchUp();
      lookAtHidden();
      compare(fields, livePropertiesOf, LIVE_PROPERTIES);
      compare(scrollers, offsetsOf, OFFSETS);
      if (full) records = new WeakMap();
      untold = [];
      isPlain = true;
      const root = captureBody();
      return {
        revision,
        context,
        focus: focusNow(),
        inline: pictures.missing(new Set(have)),
        document: { attrs: rootAttributes() },
        root,
        retired: identity.retireGone(),
        ...more(),
      };
    },

    more,

    mark(): number {
      followContext();
      return revision;
    },

    /** Whether JSON tells the last snapshot as it is. */
    isPlain: () => isPlain,

    /** Notes that something was done in the page. Answers what the next snapshot has at least. */
    step,

    context: () => context,

    setContext(next: string): void {
      context = next;
    },
  };
}

export type Capture = ReturnType<typeof createCapture>;
