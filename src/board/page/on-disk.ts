// For whoever goes on only once the disk has the board.
import { session } from './outside.ts';

/** True when the disk has the board as it stands. Costs nothing while nothing waits to be written. */
export function isBoardOnDisk(): boolean {
  const { _kbWriteT, _kbDiskT, _kbDiscoT, _kbEnVueloN } = session.state;
  if (!_kbWriteT && !_kbDiskT && !_kbDiscoT && _kbEnVueloN === 0) return true;
  const isWritten = () => session.kbWriteNow(null, true).ok;
  // By the second time, what another program has written meanwhile is merged in.
  return isWritten() || isWritten();
}
