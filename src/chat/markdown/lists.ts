/** The indentation that makes a line part of the item above it. Agents use two to four blanks, whatever the marker. */
const INNER = 2;
/** A browser nests elements only so far, and no reader follows further. */
const DEEPEST = 12;
/** The first number that is wider than a list's indentation. */
const LONG_NUMBER = 100;

/** The width of a line's blanks, or of all that stands before its text. */
export const indentOf = (margin: string) => margin.replaceAll('\t', '    ').length;

interface List {
  tag: 'ul' | 'ol';
  indent: number;
  /** The number of the newest item, as written and as shown. */
  written: number;
  shown: number;
}

/** The lists that are open at some line of a reply, each inside the newest item of the one before it. */
export function openLists() {
  const lists: List[] = [];

  function endWhile(isOver: (list: List) => boolean): string {
    let markup = '';
    for (let list = lists.at(-1); list && isOver(list); list = lists.at(-1)) {
      markup += `</li></${list.tag}>`;
      lists.pop();
    }
    return markup;
  }

  return {
    isInside: () => lists.length > 0,

    /** Whether a line with this indentation is no part of the newest item. */
    isPast: (indent: number) => indent < (lists.at(-1)?.indent ?? -INNER) + INNER,

    endAt: (indent: number) => endWhile((list) => indent < list.indent + INNER),

    /** Begins an item: a number is shown as written, or counts on where all are written alike. */
    begin(indent: number, number?: string): string {
      const tag = number === undefined ? 'ul' : 'ol';
      const isBeside = (list: List) => indent < list.indent + INNER || lists.length === DEEPEST;
      // One blank less, as before "10." under " 9.", makes no other level.
      let markup = endWhile((list) => indent + INNER <= list.indent || (isBeside(list) && list.tag !== tag));
      let list = lists.at(-1);
      if (list && isBeside(list)) {
        markup += '</li>';
      } else {
        markup += `<${tag}>`;
        list = { tag, indent, written: Number.NaN, shown: 0 };
        lists.push(list);
      }
      const written = Number(number ?? 0);
      const next = list.shown + 1;
      const shown = number === undefined || written === list.written ? next : written;
      Object.assign(list, { written, shown });
      const value = shown === next ? '' : ` value="${shown}"`;
      return `${markup}<li${value}${tag === 'ol' && shown >= LONG_NUMBER ? ' class="long-number"' : ''}>`;
    },
  };
}
