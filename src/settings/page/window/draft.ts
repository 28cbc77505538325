// The editor's values. They are kept and stored, but the look that the page applies is fixed.
import { applyAppearance, showToast } from '../../../ui/page/index.ts';
import { type LookHistory, readHistory, storeHistory } from '../../look/history.ts';
import {
  type Appearance,
  DEF,
  type Editable,
  readAppearance,
  repairBlueText,
  storeAppearance,
} from '../../look/values.ts';
import { outside } from '../outside.ts';

const REFUSAL_MS = 4000;

/** Writes the values into the window's controls. Given once those are there. */
let showValues = () => {};

export function showValuesBy(show: typeof showValues): void {
  showValues = show;
}

let values: Appearance = DEF;
let history: LookHistory = { apUndo: [], apRedo: [] };
/** The values when the window opened, or at the last save since. */
let apSaved: Appearance | null = null;
let apDirty = false;

export const currentAppearance = () => values;

export function loadAppearance(): void {
  repairBlueText(outside.storage);
  values = readAppearance(outside.storage);
  history = readHistory(outside.storage);
}

export function openAppearanceEditing(): void {
  apSaved = values;
  apDirty = false;
}

function markAppearancePreview(): void {
  apDirty = true;
  applyAppearance();
}

function setAppearanceVars(snapshot: Appearance): void {
  values = snapshot;
  applyAppearance();
  showValues();
}

/** Tries out one value. The controls are not written: the one that changed may hold a half-typed text. */
export function previewValue(key: Editable, value: string): void {
  values = { ...values, [key]: value || DEF[key] };
  markAppearancePreview();
}

export function previewAppearance(snapshot: Appearance): void {
  setAppearanceVars(snapshot);
  apDirty = true;
}

export function revertAppearanceDraft(): void {
  if (apDirty && apSaved) setAppearanceVars(apSaved);
  apDirty = false;
}

export const reportRefusal = (text: string) => showToast(text, REFUSAL_MS);

/** Stores a look. Says so when the storage refuses, and puts back what was stored before. */
function store(snapshot: Appearance): boolean {
  const before = readAppearance(outside.storage);
  if (storeAppearance(outside.storage, snapshot)) return true;
  storeAppearance(outside.storage, before);
  reportRefusal('No se pudo guardar la apariencia.');
  return false;
}

export function saveAppearanceNow(): void {
  if (!store(values)) return;
  if (apSaved) {
    history = { apUndo: [...history.apUndo, apSaved], apRedo: [] };
    storeHistory(outside.storage, history);
  }
  openAppearanceEditing();
  showToast('Apariencia guardada');
}

export function saveAppearanceDraft(): void {
  if (apDirty) saveAppearanceNow();
}

function travel(from: Appearance[], to: Appearance[], whenEmpty: string): boolean {
  const snapshot = from.at(-1);
  if (!snapshot) showToast(whenEmpty);
  if (!snapshot || !store(snapshot)) return false;
  from.pop();
  to.push(values);
  setAppearanceVars(snapshot);
  storeHistory(outside.storage, history);
  return true;
}

export function undoLook(): void {
  if (travel(history.apUndo, history.apRedo, 'Nothing to undo')) showToast('Appearance reverted (⌘Z)');
}

export function redoLook(): void {
  travel(history.apRedo, history.apUndo, 'Nothing to redo');
}
