import { $ } from '../../../ui/page/index.ts';
import { hexColour } from '../../look/values.ts';
import { currentAppearance, previewValue, saveAppearanceNow, showValuesBy } from './draft.ts';
import { showUiFont } from './font-picker.ts';

const NUMBERS = [
  ['size', 'sizeInput'],
  ['leading', 'leadingInput'],
] as const;

const COLOURS = [
  ['textColor', 'textInput', 'textHex'],
  ['accent', 'accentInput', 'accentHex'],
] as const;

const input = (id: string) => $<HTMLInputElement>(id);

export function startControls(): void {
  for (const [key, id] of NUMBERS) input(id).addEventListener('input', () => previewValue(key, input(id).value));
  for (const [key, swatch, box] of COLOURS) wireHex(input(swatch), input(box), (colour) => previewValue(key, colour));
  $('saveAppearance').addEventListener('click', saveAppearanceNow);
  showValuesBy(showValues);
  showValues();
}

function showValues(): void {
  const values = currentAppearance();
  for (const [key, id] of NUMBERS) input(id).value = values[key];
  for (const [key, swatch, box] of COLOURS) {
    input(swatch).value = values[key];
    input(box).value = input(swatch).value;
  }
  showUiFont();
}

function wireHex(swatch: HTMLInputElement, box: HTMLInputElement, preview: (colour: string) => void): void {
  swatch.addEventListener('input', () => {
    box.value = swatch.value;
    preview(swatch.value);
  });
  box.addEventListener('input', () => {
    const colour = hexColour(box.value);
    if (!colour) return;
    swatch.value = colour;
    preview(colour);
  });
  box.addEventListener('blur', () => {
    box.value = swatch.value;
  });
}
