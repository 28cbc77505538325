// Which models each house serves today, and which of them the page has chosen.
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { mejorOpus, OPUS_RESPALDO } from '../../mejor-opus.ts';
import type { CliHouse, ModelEntry, ModelId } from '../../records.ts';
import type { AgentClis, GrokAccount } from '../ports.ts';
import { type ClaudeList, createClaudeList } from './claude-list.ts';
import { createCodexList } from './codex-list.ts';

/** What the page has chosen. It is never stored: the page sends all three again after every start. */
export interface ModelSelection {
  /** The model of every turn that has none of its own. */
  selectedModelMain: ModelId | null;
  selectedCodexModel: ModelId | null;
  /** Always a Claude id. */
  selectedClaudeModelMain: ModelId | null;
}

export interface ModelPorts {
  /** The access token of the Claude CLI's own sign-in. */
  claudeOAuthToken(): Promise<string | null | undefined>;
  clis: Pick<AgentClis, 'updatedAt' | 'vigilaIdsNuevos'>;
  grok: Pick<GrokAccount, 'models' | 'subscriptionModels'>;
  updateTrayUsage(): void;
}

/** Nothing here throws or rejects. */
export interface Models extends ClaudeList {
  /** Changed in place. */
  readonly selection: Readonly<ModelSelection>;
  /** Notes the chosen model; anything but an id forgets it. The Codex home calls it: its configuration must follow. */
  selectCodexModel(id: unknown): void;
  /**
   * The models in the CLI's cache: the active home's, else the application's, else the user's. Read once per change.
   */
  codexModels(): ModelEntry[];
  /** The selected Codex model while it is served, else the first that is. */
  codexConfigModelId(): ModelId | null;
  /** How a turn's OpenAI model is named to the user. */
  gptModelName(): string;
  /** The highest Opus of the last live list. */
  mejorOpusDeLaApp(): ModelId;
  /** The model of the direct loop, when the turn's own is not Claude's. */
  anthropicModel(): ModelId;
  /** Registers `claude:models`, `codex:models`, `models:fresh`, `model:select` and `claude:model`. */
  register(): void;
}

const OPENAI_ID = /^(?:gpt|codex|chatgpt|o\d)/i;

const idOrNull = (id: unknown): ModelId | null => (typeof id === 'string' && id ? id : null);

export function createModels(context: MainContext, ports: ModelPorts): Models {
  const selection: ModelSelection = {
    selectedModelMain: null,
    selectedCodexModel: null,
    selectedClaudeModelMain: null,
  };
  const claude = createClaudeList(context, {
    claudeOAuthToken: () => ports.claudeOAuthToken(),
    onFetched: (models) => reportIds('claude', models),
  });
  const { codexModels, writtenAfter } = createCodexList(context);

  function reportIds(house: CliHouse, models: ModelEntry[]): void {
    try {
      ports.clis.vigilaIdsNuevos(house, models);
    } catch (failure) {
      console.error(`[${house}] vigía de ids nuevos:`, messageOf(failure));
    }
  }

  function firstServed(candidates: (ModelId | null)[]): ModelEntry | undefined {
    const served = codexModels();
    return candidates.map((id) => served.find((model) => model.id === id)).find(Boolean) ?? served[0];
  }

  function gptModelName(): string {
    const { selectedModelMain, selectedCodexModel } = selection;
    const main = OPENAI_ID.test(selectedModelMain ?? '') ? selectedModelMain : null;
    const model = firstServed([main, selectedCodexModel]);
    return model ? (model.name ?? model.id.replace(/^gpt-/, 'GPT-')) : 'GPT';
  }

  /** The house's list, where a model that is missing from it can be taken for withdrawn; else empty. */
  async function completeList(house: CliHouse): Promise<ModelEntry[]> {
    if (house === 'claude') {
      const fetched = await claude.fetchClaudeModels();
      return fetched?.completo ? fetched.models : [];
    }
    if (house === 'codex') {
      // What an older CLI cached says nothing about the models of the updated one.
      const updatedAt = ports.clis.updatedAt('codex');
      return updatedAt > 0 && writtenAfter(updatedAt) ? codexModels() : [];
    }
    if (house !== 'grok') return [];
    const lists = await Promise.all([ports.grok.subscriptionModels(), ports.grok.models()]);
    return lists.every((list) => list.length > 0) ? lists.flat() : [];
  }

  function register(): void {
    const { registry } = context;
    registry.handle('claude:models', claude.claudeModels);
    registry.handle('codex:models', () => {
      const models = codexModels();
      reportIds('codex', models);
      return models;
    });
    registry.handle('models:fresh', async (house) => {
      const ids = await attemptAsync(async () => (await completeList(house)).map(({ id }) => id));
      return ids?.length ? { ok: true, ids } : { ok: false };
    });
    registry.on('model:select', (id) => {
      if (!idOrNull(id)) return;
      selection.selectedModelMain = id;
      ports.updateTrayUsage();
    });
    registry.on('claude:model', (id) => {
      selection.selectedClaudeModelMain = idOrNull(id)?.startsWith('claude') ? id : null;
    });
  }

  const mejorOpusDeLaApp = () => mejorOpus(claude.loadClaudeModelsCache().models, OPUS_RESPALDO);

  return {
    ...claude,
    selection,
    selectCodexModel(id) {
      selection.selectedCodexModel = idOrNull(id);
    },
    codexModels,
    codexConfigModelId: () => firstServed([selection.selectedCodexModel])?.id ?? null,
    gptModelName,
    mejorOpusDeLaApp,
    anthropicModel: mejorOpusDeLaApp,
    register,
  };
}
