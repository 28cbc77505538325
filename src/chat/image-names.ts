const TYPES = new Map(
  Object.entries({
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    bmp: 'image/bmp',
    svg: 'image/svg+xml',
    heic: 'image/heic',
    heif: 'image/heif',
    tif: 'image/tiff',
    tiff: 'image/tiff',
    avif: 'image/avif',
  }),
);

/** The media type, by the name's extension; nothing for a file that is no image. */
export function imageTypeOf(name: string): string | undefined {
  const dot = name.lastIndexOf('.');
  return dot < 0 ? undefined : TYPES.get(name.slice(dot + 1).toLowerCase());
}

export const isImageName = (name: string) => imageTypeOf(name) !== undefined;
