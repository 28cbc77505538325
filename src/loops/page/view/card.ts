// One loop on screen. Its detail is made when it is first unfolded. What has not changed is not touched.
import { modelDisplayName } from '../../../accounts/page/index.ts';
import { pulsePhase } from '../../../board/page/index.ts';
import { create, fromTemplate, setShown, setText } from '../../../ui/page/index.ts';
import type { Loop, LoopRun } from '../../records.ts';
import { fmtSched } from '../../times.ts';
import { outside } from '../outside.ts';
import { followBackstage, refreshBackstage } from './backstage.ts';
import { hasFailed, lightOf, plainBeginning, resultOf, runTimes, signOf, stateOf } from './facts.ts';
import { paintFindings } from './findings.ts';
import { part } from './parts.ts';

const PULSE = 1800;
const ON = 'Active';
const NO_WORKSPACE = 'en pausa — su espacio de trabajo ya no existe';
const NOT_LET_IN = 'en espera — aún no has permitido lo que trajo su carpeta';
const OFF = 'Paused';

/**
 * Null until the first unfolding, as only fold appends the detail. Callers have to check for it.
 */
const detailOf = (card: HTMLElement) => card.querySelector<HTMLElement>('.loop-detail');

/**
 * The title's aria-expanded holds whether the card is unfolded. fold writes it, and paintAge and
 * paintCard read it back, so there is no second flag to keep in step.
 */
const isUnfolded = (card: HTMLElement) => part(card, '.loop-title').ariaExpanded === 'true';

function runElement(run: LoopRun): HTMLElement {
  const { sign, icon } = signOf(run);
  return create(
    'li',
    {},
    create('span', { className: 'loop-run' }, create('span', { className: `glyph ${icon}` }, sign), runTimes(run)),
    create('span', { className: 'loop-note' }, plainBeginning(run.note)),
  );
}

/** What each list shows. A pass makes a new record of the last ones, and to write out their dates takes long. */
const shownRuns = new WeakMap<HTMLElement, readonly LoopRun[]>();

function paintRuns(place: HTMLElement, runs: readonly LoopRun[]): void {
  // Compares the array itself, not its contents. A loop without runs gets a new empty array at
  // each paint, so it passes this check and is left to the comparison of nodes below.
  if (shownRuns.get(place) === runs) return;
  shownRuns.set(place, runs);
  setShown(place, runs.length > 0);
  const lines = create('ul', {}, ...runs.map(runElement));
  const shown = part(place, 'ul');
  if (!shown.isEqualNode(lines)) shown.replaceWith(lines);
}

/**
 * Why a loop rests for reasons outside itself. A workspace that is gone comes first, even for a
 * loop that is switched off. The wait for permission counts only for an enabled one. Undefined
 * leaves the word to stateOf.
 */
function restOf(loop: Loop): string | undefined {
  const { list } = outside.loops;
  if (!list.hasWorkspace(loop)) return NO_WORKSPACE;
  return loop.enabled && list.mustWait(loop) ? NOT_LET_IN : undefined;
}

/** Paints what only time changes, while the section is in view. */
export function paintAge(card: HTMLElement, loop: Loop): void {
  // A card that was never unfolded has no detail to paint into.
  if (!isUnfolded(card)) return;
  const { agents, memories } = outside.loops;
  const { pass } = memories.of(loop.id);
  // stateOf is asked only when restOf has nothing to say. Without a pass in memory the rest is
  // undefined, and stateOf then names no time for a retry.
  const state = restOf(loop) ?? stateOf(loop, outside.clock.now(), agents.reasonToWait(loop), pass?.wait);
  setText(part(card, '.loop-state'), state);
}

/**
 * Paints the button that starts a pass. One that would not begin is not offered. The button keeps the focus, as
 * `disabled` would not let it.
 */
function paintRun(button: HTMLElement, { enabled, _running }: Loop): void {
  // There are two reasons to disable the button, but only a loop that is switched off gets a
  // title.
  button.ariaDisabled = String(!enabled || _running === true);
  button.title = enabled ? '' : OFF;
}

function paintDetail(card: HTMLElement, loop: Loop): void {
  const detail = detailOf(card);
  if (!detail) return;
  setText(part(detail, '.loop-task'), loop.task);
  // The findings go along so that resultOf can answer "Última pasada" when the newest one, painted
  // further below, already holds the result.
  setText(part(detail, '.loop-result'), resultOf(loop, outside.loops.memories.of(loop.id).findings));
  paintAge(card, loop);
  paintFindings(part(detail, '.loop-findings'), loop);
  paintRuns(part(detail, '.loop-runs'), loop.runs ?? []);
  refreshBackstage(part(detail, '.loop-backstage'), loop);
  paintRun(part(detail, '[data-act="run"]'), loop);
}

function paintLight(dot: HTMLElement, loop: Loop): void {
  const className = `loop-dot ${lightOf(loop)}`;
  // With the same light neither the class nor the phase is written again. A new phase is taken
  // from the clock only when the light changes.
  if (dot.className === className) return;
  dot.className = className;
  dot.style.setProperty('--phase', pulsePhase(PULSE, outside.clock.now()));
}

function paintSwitch(button: HTMLInputElement, { enabled, name }: Loop): void {
  button.checked = enabled;
  button.title = enabled ? ON : OFF;
  button.ariaLabel = name;
}

export function paintCard(card: HTMLElement, loop: Loop): void {
  const { name, model } = loop;
  paintLight(part(card, '.loop-dot'), loop);
  card.classList.toggle('failed', hasFailed(loop));
  // The title keeps lastError also while hasFailed is false, for instance during a new pass. The
  // class "failed" is decided apart from it.
  part(card, '.loop-alarm').title = loop.lastError;
  const label = part(card, '.loop-name');
  setText(label, name);
  label.title = name;
  const chip = part(card, '.loop-model');
  setShown(chip, Boolean(model));
  setText(chip, model ? modelDisplayName(model) : '');
  setText(part(card, '.loop-sched'), fmtSched(loop));
  paintSwitch(part<HTMLInputElement>(card, '.switch'), loop);
  // A folded card keeps an outdated detail, or none. That is fine because fold paints the detail
  // again whenever it unfolds.
  if (isUnfolded(card)) paintDetail(card, loop);
}

/**
 * Turns a card over between folded and unfolded. The attribute is set before anything is painted,
 * because paintDetail calls paintAge, which returns early on a card that still reads as folded.
 * The detail is made once and then only hidden, so the toggle listener of its backstage is added
 * once too.
 */
export function fold(card: HTMLElement, loop: Loop): void {
  const unfolds = !isUnfolded(card);
  part(card, '.loop-title').ariaExpanded = String(unfolds);
  if (unfolds && !detailOf(card)) {
    const detail = fromTemplate('loopDetail');
    followBackstage(part(detail, '.loop-backstage'), loop);
    card.append(detail);
  }
  // Looked up again, since it may have been appended just now.
  const detail = detailOf(card);
  if (detail) setShown(detail, unfolds);
  if (unfolds) paintDetail(card, loop);
}

export const newCard = () => fromTemplate('loopCard');
