// The agent and the model of what is open.

import { entryOf, houseListing, housesOf } from '../../../accounts/catalog/catalog.ts';
import { MODEL_CATALOG, refreshModelCatalog } from '../../../accounts/page/index.ts';
import type { Cancel } from '../../../base/clock.ts';
import { convOf } from '../../../conversations/page/index.ts';
import { $, create, isShown, t } from '../../../ui/page/index.ts';
import { outside } from '../outside.ts';
import { agentChoice, findAgents, kbAgentLabel } from './agents.ts';
import { type Choice, drawList, type Picker, showList, startPicker } from './picker.ts';

const AGENT_MS = 180;

const kbModelDefaultLabel = () => 'Modelo: por defecto';

/** How the field names a model. One that the catalog does not hold is told by its id. */
function kbModelLabel(id: string): string {
  const house = houseListing(MODEL_CATALOG, id);
  return house ? `${house.name} · ${entryOf(house, id)?.name}` : id || kbModelDefaultLabel();
}

export const chosenAgent = () => $('kbAgentPick').dataset.agentId ?? '';

export const chosenModel = () => $<HTMLInputElement>('kbEdModel').value;

export function setKbAgent(id: string): void {
  $('kbAgentPick').dataset.agentId = id;
  const chat = convOf(id);
  const { title, ws } = chat ? kbAgentLabel(chat) : { title: '', ws: '' };
  $<HTMLInputElement>('kbAgentSearch').value = ws ? `${title}  —  ${ws}` : title;
}

export function setKbModel(id: string): void {
  $<HTMLInputElement>('kbEdModel').value = id;
  Object.assign($<HTMLInputElement>('kbModelSearch'), { value: kbModelLabel(id), placeholder: kbModelDefaultLabel() });
}

const agentChoices = (search: string): Choice[] => [
  { id: '', title: t('kbAgentOpt') },
  ...findAgents(search).map(agentChoice),
];

function modelChoices(search: string): Choice[] {
  const wanted = search.trim().toLowerCase();
  const ids = housesOf(MODEL_CATALOG).flatMap(({ models }) => models.map(({ id }) => id));
  return ['', ...ids]
    .map((id) => ({ id, title: kbModelLabel(id) }))
    .filter(({ id, title }) => title.toLowerCase().includes(wanted) || id.toLowerCase().includes(wanted));
}

/** Starts both fields. `save` follows each choice at once. */
export function startPickers(save: () => void): void {
  const agent: Picker = {
    field: $<HTMLInputElement>('kbAgentSearch'),
    list: $('kbAgentResults'),
    choices: agentChoices,
    chosen: chosenAgent,
    set: setKbAgent,
    save,
  };
  let drawing: Cancel | undefined;
  startPicker(agent, () => {
    drawing?.();
    showList(agent, create('div', { className: 'kb-agent-spin' }));
    drawing = outside.clock.after(AGENT_MS, () => isShown(agent.list) && drawList(agent, agent.field.value));
  });

  const model: Picker = {
    field: $<HTMLInputElement>('kbModelSearch'),
    list: $('kbModelResults'),
    choices: modelChoices,
    chosen: chosenModel,
    set: setKbModel,
    save,
    emptyText: t('noResults'),
  };
  startPicker(model, () => drawList(model, model.field.value));
  void refreshModelCatalog().then(({ changed }) => changed && followCatalog(model));
}

/** Shows the models anew when they have other names, or there are others. */
function followCatalog(model: Picker): void {
  if (!model.field.isConnected) return;
  if (isShown(model.list)) drawList(model, model.search ?? '');
  else setKbModel(chosenModel());
}
