import { session } from './outside.ts';

/**
 * Writes what is still to be written, and answers whether the disk has the board as it stands. Costs nothing while
 * nothing waits.
 */
export function isBoardOnDisk(): boolean {
  const { _kbWriteT, _kbDiskT, _kbDiscoT, _kbEnVueloN } = session.state;
  if (!_kbWriteT && !_kbDiskT && !_kbDiscoT && _kbEnVueloN === 0) return true;
  const isWritten = () => session.kbWriteNow(null, true).ok;
  // By the second time, what another program has written meanwhile is merged in.
  return isWritten() || isWritten();
}
