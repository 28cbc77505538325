// The line of a chat whose task rests between two tries, or whose turn has not begun. It stands still but for the minutes.
import type { Cancel } from '../../../base/clock.ts';
import { type ChatPanel, followEnd } from '../../../conversations/page/panels/index.ts';
import { esperaPropia } from '../../../conversations/unanswered.ts';
import { create } from '../../../ui/page/index.ts';
import { nextTryHolds, nextTryText } from '../../progress/next-try.ts';
import { antesDeLaCola } from '../messages/placement.ts';
import { outside } from '../outside.ts';
import { clearStatus, isResting } from './line.ts';
import { writePart } from './markup.ts';
import { refreshOverview } from './routing.ts';

const WAITS_ITS_TURN = 'Espera su turno';

export interface Rest {
  reason: string;
  /** When the next try comes; empty while that is not known. A turn that has not begun comes when it can. */
  next: string;
}

const updates = new WeakMap<HTMLElement, Cancel>();

function msToNextTry({ _nextTry, _waitingTokens, _tokenResetAt = 0 }: ChatPanel): number | undefined {
  const { clock } = outside;
  if (_nextTry?.due !== undefined) return _nextTry.due - clock.monotonic();
  return _waitingTokens ? _tokenResetAt - clock.now() : undefined;
}

/** Why a chat rests. Undefined for one that works, and for one that does nothing until the user acts. */
export function restOf(panel: ChatPanel): Rest | undefined {
  const { busy, _nextTry, _cliIntento, _waits } = panel;
  if (busy && _waits) return { reason: _waits, next: WAITS_ITS_TURN };
  const goesOn = esperaPropia(panel) || _cliIntento?.enCurso || _nextTry?.awaitsUser;
  if (busy || !goesOn || !_nextTry) return undefined;
  const ms = msToNextTry(panel);
  return { reason: _nextTry.reason, next: ms === undefined ? '' : nextTryText(ms, outside.clock.now()) };
}

function newLine(panel: ChatPanel): HTMLElement {
  clearStatus(panel);
  const next = create('div', { className: 'status-next' });
  const reason = create('div', { className: 'status-meta status-why' });
  panel.statusEl = create('div', { className: 'status-line resting' }, next, reason);
  return panel.statusEl;
}

/** Shows why the chat rests, keeps that up to date, and takes it away once the wait is over. */
export function showRest(panel: ChatPanel): void {
  refreshOverview();
  const rest = restOf(panel);
  const shown = isResting(panel) ? panel.statusEl : null;
  if (!rest) {
    if (shown) clearStatus(panel);
    return;
  }
  const line = shown ?? newLine(panel);
  writePart(line.querySelector('.status-why'), rest.reason);
  writePart(line.querySelector('.status-next'), rest.next);
  if (line.parentElement !== panel.messages) antesDeLaCola(panel.messages, line);
  followEnd(panel);
  updates.get(line)?.();
  const update = () => panel.statusEl === line && showRest(panel);
  updates.set(line, outside.clock.after(nextTryHolds(msToNextTry(panel) ?? 0), update));
}
