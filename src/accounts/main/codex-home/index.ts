// What the application keeps in the Codex CLI's folders: the model and effort of `config.toml`, and the sessions.
import type { MainContext } from '../../../bridge/main/context.ts';
import type { EffortLevel } from '../../effort-levels.ts';
import type { ModelId } from '../../records.ts';
import type { Effort } from '../effort/index.ts';
import type { Models } from '../models/index.ts';
import { createConfigFile } from './config-file.ts';
import { type CodexSessions, createCodexSessions } from './sessions.ts';

export interface CodexHomePorts {
  effort: Pick<Effort, 'esfuerzoDe' | 'alCambiarEsfuerzo'>;
  models: Pick<Models, 'selection' | 'selectCodexModel' | 'codexConfigModelId'>;
}

/** Nothing here throws or rejects. */
export interface CodexHome extends CodexSessions {
  /** The selected Codex model while it is served, else the first that is. */
  codexConfigModelId(): ModelId | null;
  /** The level of one run. Without a model the run follows `config.toml`, which may name a mini model. */
  clampCodexEffort(model?: string | null): EffortLevel;
  /** The model and level of a leased account's `config.toml`. The model may come from the page, and must be escaped. */
  leasedCodexModel(): { model: ModelId; effort: EffortLevel };
  /**
   * Pins model and level in the application's `config.toml`, for every `codex` that is started without options.
   * A file that says so already, or that is not fully understood, is left alone.
   */
  writeCodexConfigModel(): void;
  /** Registers `codex:model` and `effort:set`. From then on `config.toml` also follows the owner's level. */
  register(): void;
}

const LEASED_FALLBACK_MODEL = 'gpt-5.6-sol';

export function createCodexHome(context: MainContext, ports: CodexHomePorts): CodexHome {
  const config = createConfigFile(context);
  let _mac3EnEscritor = false;

  const codexConfigModelId = () => ports.models.codexConfigModelId();
  const levelOf = (model: ModelId | null) => ports.effort.esfuerzoDe('codex', model);

  function writeCodexConfigModel(): void {
    const model = codexConfigModelId();
    // Asking for the level may be what notices its change, and this write already carries the new one.
    _mac3EnEscritor = true;
    const level = levelOf(model);
    _mac3EnEscritor = false;
    config.pin(model, level);
  }

  return {
    ...createCodexSessions(context),
    codexConfigModelId,
    clampCodexEffort: (model) => levelOf(model || (config.namesMini() ? 'codex-mini' : null)),
    leasedCodexModel() {
      const model = ports.models.selection.selectedCodexModel ?? codexConfigModelId() ?? LEASED_FALLBACK_MODEL;
      return { model, effort: levelOf(model) };
    },
    writeCodexConfigModel,
    register() {
      context.registry.on('codex:model', (id) => {
        ports.models.selectCodexModel(id);
        writeCodexConfigModel();
      });
      context.registry.on('effort:set', writeCodexConfigModel);
      ports.effort.alCambiarEsfuerzo(() => {
        if (!_mac3EnEscritor && config.isOrdinary()) writeCodexConfigModel();
      });
    },
  };
}
