// What of the page reaches a browser: elements, texts and looks, never anything that could run there or lead it
// elsewhere. The lists hold what the application's own interface uses.
import { attempt } from '../../base/answer.ts';
import { isRecord } from '../../base/json.ts';
import type { ElementRecord, PageRecord } from '../records.ts';
import { createJoiner, type Pieces, type Written } from './pieces.ts';

const words = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));

const TAGS = words(
  `html head body div span p main nav section article aside header footer dialog details summary
   a b strong i em s del u small sub sup font mark br hr pre code blockquote h1 h2 h3 h4 h5 h6 ul ol li dl dt dd
   button input textarea select option optgroup label form fieldset legend progress meter
   table thead tbody tfoot tr th td img picture source canvas audio video
   svg path circle rect line polyline polygon ellipse g defs lineargradient radialgradient stop mask clippath
   animatetransform`,
);

const ATTRIBUTES = words(
  `id class title role data-p data-ph tabindex dir lang hidden inert draggable contenteditable spellcheck
   type name placeholder disabled readonly multiple rows cols min max step for open checked selected accept
   autocomplete inputmode wrap maxlength controls loop muted preload width height colspan rowspan alt
   d fill stroke stroke-width stroke-linecap stroke-linejoin viewbox cx cy r rx ry x y x1 x2 y1 y2 points transform
   opacity fill-rule clip-rule offset stop-color stop-opacity gradientunits gradienttransform spreadmethod`,
);

const FONT_ATTRIBUTES = words('color face size');
const MEDIA = words('img audio video source');
const PROPERTIES = words('value checked selectedIndex open scrollTop scrollLeft editorVersion');

/** The attributes that SVG knows only in this spelling. */
const SPELLED: Record<string, string> = {
  viewbox: 'viewBox',
  gradientunits: 'gradientUnits',
  gradienttransform: 'gradientTransform',
  spreadmethod: 'spreadMethod',
};

/** What loads or runs something. A backslash could spell any of it. */
const UNSAFE_STYLE = /url\s*\(|image-set\s*\(|expression\s*\(|@import|behavior\s*:|-moz-binding|\\/i;

/** Where a picture or a sound can be had, for its address in the page; nothing when it may not be shown. */
export type MapAddress = (address: string) => string | undefined;

type Attributes = Record<string, string>;

/** A picture or a sound. Where the browser gets it may change while its record stays. */
interface Media {
  id: string;
  tag: string;
  attrs: Attributes;
  props: ElementRecord['props'];
  sources: [name: string, address: string][];
}

function safeLink(address: string): string | undefined {
  if (!/^https?:\/\//i.test(address)) return undefined;
  const url = attempt(() => new URL(address));
  return url && !url.username && !url.password ? url.href : undefined;
}

const NUMBERS = /^\s*-?\d+(\.\d+)?([\s,]+-?\d+(\.\d+)?)*\s*$/;

/** The one animation that the interface has: a gradient that moves. */
function movingGradient(attrs: Attributes): Attributes | undefined {
  const { attributename, type, from = '', to = '', dur = '', repeatcount } = attrs;
  const isIt =
    attributename === 'gradientTransform' &&
    type === 'translate' &&
    NUMBERS.test(from) &&
    NUMBERS.test(to) &&
    /^\d+(\.\d+)?m?s$/.test(dur) &&
    repeatcount === 'indefinite';
  return isIt ? { attributeName: attributename, type, from, to, dur, repeatCount: repeatcount } : undefined;
}

function keptAttributes(tag: string, given: object): Attributes {
  const kept: Attributes = {};
  for (const [spelled, plain] of Object.entries(given)) {
    const [name, value] = [spelled.toLowerCase(), String(plain)];
    if (ATTRIBUTES.has(name) || /^aria-[a-z-]+$/.test(name)) kept[SPELLED[name] ?? name] = value;
    else if (tag === 'font' && FONT_ATTRIBUTES.has(name)) kept[name] = value;
    else if (name === 'style' && !UNSAFE_STYLE.test(value)) kept.style = value;
    else if (name === 'href' && tag === 'a') {
      const link = safeLink(value);
      if (link) kept.href = link;
    }
  }
  return kept;
}

function keptProperties(given: Record<string, unknown>): ElementRecord['props'] {
  const kept: ElementRecord['props'] = {};
  for (const name of PROPERTIES) {
    const value = Object.hasOwn(given, name) ? given[name] : undefined;
    if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') kept[name] = value;
  }
  return kept;
}

const lowerCased = (attrs: object): Attributes =>
  Object.fromEntries(Object.entries(attrs).map(([name, value]) => [name.toLowerCase(), String(value)]));

const mediaIn = (attrs: object): [name: string, address: string][] =>
  Object.entries(lowerCased(attrs)).filter(([name]) => name === 'src' || name === 'poster');

const childrenOf = (record: PageRecord): PageRecord[] =>
  'children' in record && Array.isArray(record.children) ? record.children.filter(isRecord) : [];

const isMedia = (piece: Uint8Array | Media): piece is Media => 'sources' in piece;

/** How many records are worked out at once. */
const SLICE = 200;

/** The JSON of an element up to its children. */
const opening = (own: Omit<ElementRecord, 'children'>) => `${JSON.stringify(own).slice(0, -1)},"children":[`;

/**
 * Makes what cleans the page's records. It remembers what it has made of each, so its cost follows what has changed
 * since the last time.
 */
export function createSanitizer(encode: (text: string) => Uint8Array) {
  const known = new WeakMap<object, Written<Media> | null>();
  const join = createJoiner<Media>(encode);

  function make(record: PageRecord): Written<Media> | null {
    const { id } = record;
    if ('text' in record) return JSON.stringify({ id, text: String(record.text) });
    const tag = String(record.tag).toLowerCase();
    if (!TAGS.has(tag)) return null;
    const given = record.attrs ?? {};
    if (tag === 'animatetransform') {
      const attrs = movingGradient(lowerCased(given));
      return attrs ? `${opening({ id, tag, attrs, props: {} })}]}` : null;
    }
    const attrs = keptAttributes(tag, given);
    const props = keptProperties(record.props ?? {});
    if (tag === 'input' && /^password$/i.test(attrs.type ?? '')) delete props.value;
    const sources = MEDIA.has(tag) ? mediaIn(given) : [];
    const own = { id, tag, attrs, props };
    const children = childrenOf(record).flatMap((child) => {
      const text = clean(child);
      return text === null ? [] : [{ of: child, text }];
    });
    const made = join(sources.length > 0 ? { ...own, sources } : opening(own), children, ']}');
    // A short text holds those of its children.
    if (typeof made === 'string') for (const { of } of children) known.delete(of);
    return made;
  }

  function clean(record: PageRecord): Written<Media> | null {
    if (!isRecord(record)) return null;
    let made = known.get(record);
    if (made === undefined) {
      made = make(record);
      known.set(record, made);
    }
    return made;
  }

  function piecesOf(record: PageRecord): Pieces<Media> {
    const tree = clean(record) ?? 'null';
    return typeof tree === 'string' ? [encode(tree)] : tree;
  }

  return {
    /** Works out what is new, and lets others go on in between: a large view comes with thousands of records. */
    async prepare(tree: PageRecord, rest: () => Promise<void>): Promise<void> {
      const news = [tree];
      for (const [at, record] of news.entries()) {
        news.push(...childrenOf(record).filter((child) => !known.has(child)));
        if (at % SLICE === SLICE - 1) await rest();
      }
      // What is in a record comes behind it, and has to be ready first.
      for (const [at, record] of news.reverse().entries()) {
        clean(record);
        if (at % SLICE === SLICE - 1) await rest();
      }
    },

    /** The pictures and sounds that a browser will ask for. */
    addressesIn(record: PageRecord): string[] {
      const media = piecesOf(record).filter(isMedia);
      return [...new Set(media.flatMap(({ sources }) => sources.map(([, address]) => address)))];
    },

    /** The JSON of what may leave, in pieces; "null" when nothing of it may. */
    sanitizeTree(record: PageRecord, mapAddress: MapAddress): Uint8Array[] {
      return piecesOf(record).map((piece) => {
        if (!isMedia(piece)) return piece;
        const { sources, ...own } = piece;
        const attrs = { ...own.attrs };
        for (const [name, address] of sources) {
          const url = mapAddress(address);
          if (url !== undefined) attrs[name] = url;
        }
        return encode(opening({ ...own, attrs }));
      });
    },
  };
}

/** The attributes of the document's root element that may leave. */
export const sanitizeAttributes = (attrs: Attributes): Attributes => keptAttributes('html', attrs);
