import * as rules from '../../catalog/catalog.ts';
import type { ModelChoice } from '../../catalog/choice.ts';
import type { CatalogPass } from '../../catalog/live-lists.ts';
import type { ModelNews } from '../../catalog/model-news.ts';
import { availableHouses, type SignIns } from '../../catalog/signed-in.ts';
import { ESFUERZO_FIJO } from '../../effort-levels.ts';
import type { ModelId, SubscriptionsSafeState } from '../../records.ts';

export const MODEL_CATALOG = rules.createCatalog();

/** Filled by `startModels`. */
export const modelState = {} as {
  choice: ModelChoice;
  news: ModelNews;
  catalogPass: CatalogPass;
  /** The last answer that said anything. */
  zuvAuth: SignIns;
  /** The settings of the accounts service. Absent until the first answer, or its failure. */
  service?: Pick<SubscriptionsSafeState, 'enabled' | 'configured'>;
  /** Whether a house that `zuvAuth` shows signed out cannot run: not after a failed answer, nor with leased accounts. */
  signInsDecide: boolean;
};

/** Whether the accounts service is in use. Then every house runs on leased accounts, whoever is signed in here. */
export const isServiceInUse = () => Boolean(modelState.service?.enabled && modelState.service.configured);

/** The houses whose models can be chosen. The accounts service has accounts of every house but Gemini. */
export function houseChoices(): rules.CatalogHouse[] {
  if (!isServiceInUse()) return availableHouses(MODEL_CATALOG, modelState.zuvAuth);
  return rules.housesOf(MODEL_CATALOG).filter(({ id }) => id !== 'gemini');
}

/** The model of every turn that has none of its own. */
export const appModel = (): ModelId => modelState.choice.selectedModel;

export const claudeSelectedModel = () => modelState.choice.houseModel('claude');
export const codexSelectedModel = () => modelState.choice.houseModel('openai');
export const grokSelectedModel = () => modelState.choice.houseModel('grok');

/** What every turn asks for. The main process uses the owner's level instead. */
export const effortOf = () => ESFUERZO_FIJO;

export const opusPorDefecto = () => rules.opusPorDefecto(MODEL_CATALOG);

/** The model's name, such as "Opus 5". */
export const modelName = (id: ModelId | null | undefined) => rules.modelName(MODEL_CATALOG, id);

/** The model's name with its house, such as "Claude Opus 5". */
export const modelDisplayName = (id: ModelId | null | undefined) => rules.modelDisplayName(MODEL_CATALOG, id);
