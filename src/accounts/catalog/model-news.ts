// What the user is told when the main model changes without him.
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { ModelId } from '../records.ts';
import { type Catalog, modelName, providerOf } from './catalog.ts';
import type { ModelChoice } from './choice.ts';

/** The model that the agents last ran on, and what the user has not read yet of how they came to it. */
const KEYS = { model: 'lastMainModel', text: 'mainModelNews' } as const;

export interface ModelNews {
  /** Empty when there is nothing to tell. It outlives the page until it is read. */
  readonly text: string;
  /** Compares the main model with the last one. */
  follow(choice: Pick<ModelChoice, 'selectedModel' | 'replacedModel'>): void;
  /** The user has read the text, or has picked that model himself. */
  settle(picked?: ModelId): void;
}

/** Must come before the choice is loaded, which may change the stored model. */
export function loadModelNews(catalog: Catalog, storage: KeyValueStorage): ModelNews {
  let model = readStored(storage, KEYS.model) ?? readStored(storage, 'selectedModel');
  let text = readStored(storage, KEYS.text) ?? '';

  function note(nextModel: ModelId | null, nextText: string): void {
    if (nextModel !== model) writeStored(storage, KEYS.model, nextModel);
    if (nextText !== text) writeStored(storage, KEYS.text, nextText || null);
    [model, text] = [nextModel, nextText];
  }

  function sentence(before: ModelId, { selectedModel, replacedModel }: Parameters<ModelNews['follow']>[0]): string {
    const [from, to] = [before, selectedModel].map((id) => modelName(catalog, id));
    const houseOf = (id: ModelId) => {
      const house = providerOf(id) ?? 'claude';
      return house === 'openai' ? 'ChatGPT' : catalog[house].name;
    };
    if (replacedModel) {
      const chosen = modelName(catalog, replacedModel);
      return `${houseOf(replacedModel)} no tiene sesión: el modelo principal es ahora ${to}, y volverá a ser ${chosen} cuando la tenga.`;
    }
    const hasReturned = providerOf(before) && providerOf(before) !== providerOf(selectedModel);
    const why = hasReturned ? `${houseOf(selectedModel)} vuelve a estar disponible: el` : 'El';
    return `${why} modelo principal pasa de ${from} a ${to}.`;
  }

  return {
    get text() {
      return text;
    },
    follow(choice) {
      if (choice.selectedModel === model) return;
      // At the first start there is no model yet that could change.
      note(choice.selectedModel, model === null ? '' : sentence(model, choice));
    },
    settle: (picked) => note(picked ?? model, ''),
  };
}
