// A large picture stands in the page's records as a short token. Its bytes cross once, and those of a very large one not
// at all: the server reads its file.
const LENGTH_MIN = 8192;
const LENGTH_MAX = 8_000_000;
const KEPT_MAX = 64 * 2 ** 20;
const AT_ONCE = 4 * 2 ** 20;

const PICTURE = /^data:image\/(png|jpeg|webp|gif);base64,[A-Za-z\d+/=]+$/;

/** The attribute in which the page notes the file that a picture is shown from. */
const FILE = 'data-zuv-src';

export function createPictures() {
  /** The pictures by their tokens, in the order in which they came. */
  const byToken = new Map<string, string>();
  const byAddress = new Map<string, string>();
  /** The tokens that each element shows. */
  const shown = new Map<Element, string[]>();
  let size = 0;
  let serial = 0;

  function makeRoom(length: number): void {
    if (size + length <= KEPT_MAX) return;
    const used = new Set([...shown.values()].flat());
    for (const [token, address] of byToken) {
      if (size + length <= KEPT_MAX) return;
      if (used.has(token)) continue;
      byToken.delete(token);
      byAddress.delete(address);
      size -= address.length;
    }
  }

  function tokenOf(address: string): string | undefined {
    if (address.length <= LENGTH_MIN || address.length >= LENGTH_MAX) return undefined;
    const known = byAddress.get(address);
    if (known || !PICTURE.test(address)) return known;
    makeRoom(address.length);
    const token = `zuv-inline:${++serial}`;
    byToken.set(token, address);
    byAddress.set(address, token);
    size += address.length;
    return token;
  }

  return {
    /** Puts tokens in the place of large pictures among an element's attributes. */
    withTokens(element: Element, attrs: Record<string, string>): void {
      const tokens: string[] = [];
      for (const name of ['src', 'poster']) {
        const address = attrs[name] ?? '';
        if (address.length >= LENGTH_MAX) attrs[name] = attrs[FILE] ?? address;
        const token = tokenOf(address);
        if (!token) continue;
        attrs[name] = token;
        tokens.push(token);
      }
      if (tokens.length > 0) shown.set(element, tokens);
      else shown.delete(element);
    },

    /** The pictures that the page shows and the server lacks: as many as it takes at once. */
    missing(have: ReadonlySet<unknown>): Record<string, string> {
      for (const element of shown.keys()) if (!element.isConnected) shown.delete(element);
      const missing: Record<string, string> = {};
      let length = 0;
      for (const token of [...shown.values()].flat()) {
        const address = byToken.get(token) ?? '';
        if (have.has(token) || token in missing) continue;
        length += address.length;
        if (length > AT_ONCE && length > address.length) break;
        missing[token] = address;
      }
      return missing;
    },
  };
}
