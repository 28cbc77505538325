// A git repository's index: the list of every file that it tracks, in any folder of it.
const ENTRY_HEAD = 60;
const EXTENDED = 0x4000;
const PATH_LENGTH = 0x0fff;
const CHECKSUM = 20;

/** Folders that a sparse checkout leaves out stand in the list as one entry. Their path ends with a slash. */
const SPARSE = 'sdir';

function requireIndex(isIndex: boolean): void {
  if (!isIndex) throw new Error('This git index cannot be read');
}

/** The number at `at`, and where the next byte after it is. */
function numberAt(index: Buffer, at: number): [number, number] {
  let byte = index.readUInt8(at++);
  let value = byte & 0x7f;
  while (byte & 0x80) {
    byte = index.readUInt8(at++);
    value = (value + 1) * 0x80 + (byte & 0x7f);
  }
  return [value, at];
}

/** The name of an extension that changes what the entries mean begins with a small letter. */
function requireKnownExtensions(index: Buffer, start: number): void {
  const end = index.length - CHECKSUM;
  let at = start;
  while (at < end) {
    const name = index.toString('latin1', at, at + 4);
    requireIndex(/^[A-Z]/.test(name) || name === SPARSE);
    at += 8 + index.readUInt32BE(at + 4);
  }
  requireIndex(at === end);
}

/** The tracked paths, one character a byte. It throws, at the latest at its end, when it cannot tell them all. */
export function* trackedPaths(index: Buffer): Generator<string, void, void> {
  const version = index.readUInt32BE(4);
  requireIndex(index.toString('latin1', 0, 4) === 'DIRC' && version >= 2 && version <= 4);
  let at = 12;
  let path = '';
  for (let left = index.readUInt32BE(8); left > 0; left--) {
    const flags = index.readUInt16BE(at + ENTRY_HEAD);
    let start = at + ENTRY_HEAD + (flags & EXTENDED ? 4 : 2);
    let kept = '';
    if (version === 4) {
      const [dropped, next] = numberAt(index, start);
      kept = path.slice(0, path.length - dropped);
      start = next;
    }
    const end = index.indexOf(0, start);
    path = kept + index.toString('latin1', start, end);
    // A repository with longer checksums has all of this in other places.
    requireIndex(end >= 0 && Math.min(path.length, PATH_LENGTH) === (flags & PATH_LENGTH));
    yield path;
    at = version === 4 ? end + 1 : at + (Math.floor((end - at) / 8) + 1) * 8;
  }
  requireKnownExtensions(index, at);
}
