// The question whether a command may run. Questions take turns, and only a deliberate act answers one.
import type { Cancel } from '../../base/clock.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { $, closeModal, create, onBackdropClick, openModal, setShown } from '../../ui/page/index.ts';
import type { RunDecision, RunQuestion } from '../records.ts';
import { waits } from '../waits.ts';
import { shownCommand } from './shown-command.ts';

const BUTTONS: [id: string, decision: RunDecision][] = [
  ['runDeny', 'deny'],
  ['runSession', 'session'],
  ['runOnce', 'once'],
];

/** Notes past this many pieces stay plain text: an element for each would hold the page up. */
const STYLED_PIECES_MAX = 2000;

function nodesOf(text: string): (Node | string)[] {
  const pieces = shownCommand(text);
  const rest = pieces.splice(STYLED_PIECES_MAX).map((piece) => piece.text);
  return [...pieces.map((piece) => (piece.isNote ? create('mark', {}, piece.text) : piece.text)), rest.join('')];
}

function paint({ command, cwd }: RunQuestion): void {
  const folder = cwd ? ['\n', create('span', { className: 'run-folder' }, '# in ', ...nodesOf(cwd))] : [];
  $('runCommand').replaceChildren(...nodesOf(command), ...folder);
}

function hintAtMore(): void {
  const { scrollTop, clientHeight, scrollHeight } = $('runCommand');
  setShown($('runMore'), scrollHeight - scrollTop - clientHeight > 2);
}

export function startRunApproval({ api, clock }: PageContext): void {
  const layer = $('runApprove');
  /** The open questions. The first one is on screen. */
  const questions: RunQuestion[] = [];
  /** The question on screen, once it has been there for long enough to be seen. */
  let seen: RunQuestion | undefined;
  /** What was seen when the mouse button went down; nothing for the second press of a double click. */
  let pressedOn: RunQuestion | undefined;
  let cancelWait: Cancel | undefined;

  function setSeen(question: RunQuestion | undefined): void {
    seen = question;
    // Not `disabled`: such a button cannot hold the focus.
    for (const [id] of BUTTONS) $(id).ariaDisabled = String(!question);
  }

  function showFirst(): void {
    const [question] = questions;
    cancelWait?.();
    setSeen(undefined);
    if (!question) {
      closeModal(layer);
      $('runCommand').replaceChildren();
      return;
    }
    paint(question);
    openModal(layer, { focus: $('runDeny'), onEscape: () => answer('deny') });
    $('runCommand').scrollTop = 0;
    hintAtMore();
    cancelWait = clock.after(waits.commandUnseen, () => setSeen(question));
  }

  function drop(id: string): void {
    const at = questions.findIndex((question) => question.id === id);
    if (at >= 0) questions.splice(at, 1);
    if (at === 0) showFirst();
  }

  function answer(decision: RunDecision): void {
    if (!seen) return;
    api.runDecision(seen.id, decision);
    drop(seen.id);
  }

  function notePress({ detail }: MouseEvent): void {
    pressedOn = detail > 1 ? undefined : seen;
  }

  /**
   * Refuses a click that was not begun on the question. One without a count comes from the keyboard or from an
   * assistive tool.
   */
  function refuseStrayClick(event: MouseEvent): void {
    if (event.detail > 0 && pressedOn !== seen) event.stopImmediatePropagation();
  }

  function refuseStrayKey(event: KeyboardEvent): void {
    const pressesButton = event.target instanceof HTMLButtonElement && (event.key === 'Enter' || event.key === ' ');
    if (pressesButton && (event.repeat || !seen)) event.preventDefault();
  }

  layer.addEventListener('mousedown', notePress, true);
  layer.addEventListener('click', refuseStrayClick, true);
  layer.addEventListener('keydown', refuseStrayKey);
  onBackdropClick(layer, () => answer('deny'));
  for (const [id, decision] of BUTTONS) $(id).addEventListener('click', () => answer(decision));
  $('runCommand').addEventListener('scroll', hintAtMore);
  new ResizeObserver(hintAtMore).observe($('runCommand'));

  api.onRunAsk((question) => {
    if (questions.push(question) === 1) showFirst();
  });
  api.onRunWithdrawn(({ id }) => drop(id));
}
