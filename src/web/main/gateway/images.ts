// Large pictures of the page. Each crosses to the browser once, and is then known by its address.
import { sha256Hex } from '../../../base/main/hash.ts';
import { MiB } from '../../../base/sizes.ts';
import { randomToken } from './sessions.ts';

const INLINE_LENGTH_MAX = 8192;
const IMAGE_LENGTH_MAX = 8_000_000;
const IMAGES_MAX = 512;
const BYTES_MAX = 128 * MiB;

/** A picture that says why another one does not come. */
const saying = (why: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="40">
<rect width="300" height="40" fill="#888"/>
<text x="150" y="25" font-family="sans-serif" font-size="14" text-anchor="middle" fill="#fff">${why}</text>
</svg>`,
  )}`;

const LEFT_OUT = saying('Hay demasiadas imágenes para mostrarla');
const TOO_LARGE = saying('La imagen es demasiado grande');

const TOKEN = /^zuv-inline:/;
const IMAGE = /^data:image\/(png|jpeg|webp|gif);base64,([A-Za-z\d+/=]+)$/;

interface StoredImage {
  key: string;
  type: string;
  bytes: Buffer;
  /** The last view that showed it. */
  view: number;
}

function decoded(base64: string): Buffer | undefined {
  const rest = base64.length % 4;
  const isWhole = rest !== 1 && !(rest > 1 && base64.includes('=')) && /^[^=]+={0,2}$/.test(base64);
  return isWhole ? Buffer.from(base64, 'base64') : undefined;
}

export function createImages() {
  /** The pictures by the ids in their addresses; the one shown longest ago is the first. */
  const images = new Map<string, StoredImage>();
  /** Their ids, by what stands for them in the page. */
  const ids = new Map<string, string>();
  /** Pictures that are not kept, with the room that they would need: there is none for a damaged one. */
  const refused = new Map<string, number>();
  let size = 0;
  let view = 0;
  let inline: Record<string, unknown> = {};
  /** What stands for each address of this view. */
  let keys = new Map<string, string>();

  function keyOf(address: string): string {
    if (TOKEN.test(address)) return address;
    const key = keys.get(address) ?? sha256Hex(address);
    keys.set(address, key);
    return key;
  }

  function show(key: string): string | undefined {
    const id = ids.get(key);
    const image = id && images.get(id);
    if (!image) return undefined;
    image.view = view;
    images.delete(id);
    images.set(id, image);
    return `/blob/${id}`;
  }

  /** Lets old pictures go. False when all that is left belongs to this view. */
  function makeRoom(bytes: number): boolean {
    while (images.size >= IMAGES_MAX || size + bytes > BYTES_MAX) {
      const [oldest] = images;
      if (!oldest || oldest[1].view === view) return false;
      const [id, { key, bytes: freed }] = oldest;
      images.delete(id);
      ids.delete(key);
      size -= freed.length;
    }
    return true;
  }

  /** How many bytes there are for one more picture, beside all that the view shows. */
  function room(): number {
    const shown = [...images.values()].filter((image) => image.view === view);
    return shown.length < IMAGES_MAX ? shown.reduce((left, { bytes }) => left - bytes.length, BYTES_MAX) : -1;
  }

  /** The address of a picture that the page has sent before. */
  const known = (key: string) => show(key) ?? (Number.isFinite(refused.get(key)) ? LEFT_OUT : undefined);

  function keep(key: string, address: string): string | undefined {
    if (ids.has(key) || refused.has(key)) return known(key);
    const [, subtype = '', base64 = ''] = IMAGE.exec(address) ?? [];
    const bytes = decoded(base64);
    if (!subtype || !bytes || !makeRoom(bytes.length)) {
      refused.set(key, bytes?.length ?? Number.POSITIVE_INFINITY);
      return known(key);
    }
    const id = randomToken();
    images.set(id, { key, type: `image/${subtype}`, bytes, view });
    ids.set(key, id);
    size += bytes.length;
    return `/blob/${id}`;
  }

  return {
    /** The tokens of the pictures that the page need not send. */
    held(): string[] {
      const free = refused.size > 0 ? room() : 0;
      for (const [key, bytes] of refused) if (bytes <= free) refused.delete(key);
      return [...ids.keys(), ...refused.keys()].filter((key) => TOKEN.test(key));
    },

    /** Begins a new view. None of its pictures that are here already gives way to one that comes with it. */
    beginView(addresses: readonly string[], images: unknown): void {
      view++;
      keys = new Map();
      inline = typeof images === 'object' && images !== null ? (images as Record<string, unknown>) : {};
      for (const address of addresses) {
        const isLarge = address.length > INLINE_LENGTH_MAX && address.length < IMAGE_LENGTH_MAX;
        if (TOKEN.test(address) || (isLarge && IMAGE.test(address))) show(keyOf(address));
      }
    },

    endView(): void {
      keys = new Map();
      inline = {};
    },

    /** What a picture's address becomes for the browser; nothing for what is no picture. */
    addressFor(address: string): string | undefined {
      if (TOKEN.test(address)) {
        const image = Object.hasOwn(inline, address) ? inline[address] : undefined;
        return isSendable(image) ? keep(address, image) : known(address);
      }
      if (address.length >= IMAGE_LENGTH_MAX) return address.startsWith('data:image/') ? TOO_LARGE : undefined;
      if (!IMAGE.test(address)) return undefined;
      return address.length <= INLINE_LENGTH_MAX ? address : keep(keyOf(address), address);
    },

    get: (id: string): Pick<StoredImage, 'type' | 'bytes'> | undefined => images.get(id),

    clear(): void {
      images.clear();
      ids.clear();
      size = 0;
    },
  };
}

const isSendable = (image: unknown): image is string => typeof image === 'string' && image.length < IMAGE_LENGTH_MAX;

export type Images = ReturnType<typeof createImages>;
