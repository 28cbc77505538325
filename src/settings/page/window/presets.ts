import { type Fields, parseJson, recordOf } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { $, create } from '../../../ui/page/index.ts';
import { appearanceOf, DEF } from '../../look/values.ts';
import { outside } from '../outside.ts';
import { currentAppearance, previewAppearance, reportRefusal, saveAppearanceNow } from './draft.ts';

const choice = () => $<HTMLSelectElement>('profileSelect');

const readProfiles = () => recordOf(parseJson(readStored(outside.storage, 'profiles')));

export function startPresets(): void {
  choice().addEventListener('change', () => {
    const name = choice().value;
    if (name) previewAppearance(appearanceOf(readProfiles()[name]));
  });
  $('saveProfile').addEventListener('click', saveProfile);
  $('delProfile').addEventListener('click', deleteProfile);
  $('resetDefault').addEventListener('click', () => {
    previewAppearance(DEF);
    choice().value = '';
  });
  refreshProfiles();
}

function refreshProfiles(selected = ''): void {
  const options = Object.keys(readProfiles()).map((name) => create('option', { value: name }, name));
  choice().replaceChildren(create('option', { value: '' }, '—'), ...options);
  choice().value = selected;
}

function storeProfiles(profiles: Fields): boolean {
  const stored = writeStored(outside.storage, 'profiles', JSON.stringify(profiles));
  if (!stored) reportRefusal('No se pudieron guardar los perfiles.');
  return stored;
}

function saveProfile(): void {
  const field = $<HTMLInputElement>('profileName');
  const name = field.value.trim();
  const { accent: _, ...preset } = currentAppearance();
  if (!name || !storeProfiles({ ...readProfiles(), [name]: preset })) return;
  saveAppearanceNow();
  field.value = '';
  refreshProfiles(name);
}

function deleteProfile(): void {
  const name = choice().value;
  const others = Object.entries(readProfiles()).filter(([other]) => other !== name);
  if (name && storeProfiles(Object.fromEntries(others))) refreshProfiles();
}
