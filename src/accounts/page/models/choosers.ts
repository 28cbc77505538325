import { type MenuItem, showToast } from '../../../ui/page/index.ts';
import { houseListing } from '../../catalog/catalog.ts';
import type { ModelId } from '../../records.ts';
import { showModelMenu, tick } from './menu.ts';
import { settleNews } from './news.ts';
import { outside } from './outside.ts';
import { redrawModels, refreshModels } from './refresh.ts';
import { appModel, houseChoices, MODEL_CATALOG, modelDisplayName, modelState } from './state.ts';

const SIGN_IN_FIRST = 'Inicia sesión en una casa de IA primero';

/** Makes it the main model. Agents on the application's model take it from their next turn. */
export function selectMainModel(id: ModelId): void {
  if (!id) return;
  modelState.choice.pickMainModel(id);
  settleNews(id);
  redrawModels();
  void refreshModels();
  outside.updateAllPills();
  outside.turns.resumeTokenWaiters(true);
}

/** Picks a model in a house's own list. The main model changes only when that is of this house. */
export function selectHouseModel(houseId: string, id: ModelId): void {
  if (houseListing(MODEL_CATALOG, appModel())?.id === houseId) {
    selectMainModel(id);
    return;
  }
  modelState.choice.pickInHouse(id);
  redrawModels();
  void refreshModels();
}

export function openMainModelChooser(x: number, y: number, about?: HTMLElement): void {
  const houses = houseChoices();
  if (houses.length === 0) {
    showToast(SIGN_IN_FIRST);
    return;
  }
  const noteOf = (id: ModelId) => (outside.turns.isModelExhausted(id) ? ' · límite' : '');
  showModelMenu(x, y, { houses, current: appModel(), openaiLabel: 'Codex', noteOf, about, pick: selectMainModel });
}

/** Opens the chooser for whatever may have its own model, an agent or a loop. Null is the application's model. */
export function openLoopModelChooser(
  x: number,
  y: number,
  current: ModelId | null,
  pick: (id: ModelId | null) => void,
): void {
  const houses = houseChoices();
  const head: MenuItem[] = [
    { label: `Modelo de la app (${modelDisplayName(appModel())})${tick(!current)}`, fn: () => pick(null) },
    { sep: true },
  ];
  showModelMenu(x, y, { houses, current, head, openaiLabel: 'GPT', namesHouse: true, pick });
}
