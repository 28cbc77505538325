const MOST_UNITS = 3800;

/** The pieces in which a reply reaches the phone. None splits a surrogate pair. */
export function tgChunks(text: string): string[] {
  const chunks: string[] = [];
  for (let start = 0; start < text.length; ) {
    const cut = start + MOST_UNITS;
    const splitsAPair = cut < text.length && /[\ud800-\udbff]/.test(text.charAt(cut - 1));
    const end = splitsAPair ? cut - 1 : cut;
    chunks.push(text.slice(start, end));
    start = end;
  }
  return chunks;
}

export const tgOutChunkCount = (text: string): number => tgChunks(text).length;
