// What every run of a turn tells its driver, whatever its prompt.
import { credencialDeProveedor } from '../../../accounts/main/turn-scope.ts';
import type { CliHouse } from '../../../accounts/records.ts';
import type { ClaudeRun } from '../../../agents/main/claude/index.ts';
import type { CodexRun } from '../../../agents/main/codex/index.ts';
import type { Turn, TurnPrompt } from '../turn.ts';

/** The leased account; 0 without a leased credential. */
export const accountOf = (house: CliHouse): number => Number(credencialDeProveedor(house)?.account_id) || 0;

/**
 * Binds a session of a chat that others read. One from before that may hold the whole vault, and is not continued there.
 */
export const sharedMark = ({ isShared }: Turn): string[] => (isShared ? ['shared'] : []);

export function claudeRunOf(turn: Turn, prompt: TurnPrompt): Omit<ClaudeRun, 'prompt'> {
  const { reqId, mode, model = '', onProgress, readOnly } = turn;
  const { folder, shownName, lang, carpetaDocs } = prompt;
  return {
    reqId,
    mode,
    model,
    onProgress,
    cwd: folder,
    shownName,
    langOv: lang,
    noTools: readOnly ? 'read' : false,
    carpetaDocs,
  };
}

/** What every Codex run is told. "chatgpt" names no model: the account chooses the one that it is entitled to. */
export function codexRunOf({ reqId, model, onProgress, readOnly }: Turn, prompt: TurnPrompt): Omit<CodexRun, 'prompt'> {
  return { reqId, model: model === 'chatgpt' ? null : model, onProgress, dir: prompt.folder, readOnly: !!readOnly };
}
