import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const MODELS = [
  { slug: 'gpt-5.5', display_name: 'GPT-5.5', visibility: 'list' },
  { slug: 'gpt-5.4-mini', display_name: 'GPT-5.4-Mini', visibility: 'list' },
  { slug: 'codex-auto-review', display_name: 'Codex Auto Review', visibility: 'hide' },
];

/** Folders and name tell the local time of the start. */
export function newRollout(codexHome: string, thread: string): string {
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString();
  const start = local.slice(0, 19).replaceAll(':', '-');
  return join(codexHome, 'sessions', ...local.slice(0, 10).split('-'), `rollout-${start}-${thread}.jsonl`);
}

export function findRollout(codexHome: string, thread: string): string | undefined {
  const sessions = join(codexHome, 'sessions');
  const names = existsSync(sessions) ? readdirSync(sessions, { recursive: true, encoding: 'utf8' }) : [];
  const found = names.find((name) => name.endsWith(`-${thread}.jsonl`));
  return found && join(sessions, found);
}

/** A thread goes on in the folder in which it began. */
export function folderOfThread(rollout: string): string | undefined {
  const [opening = ''] = readFileSync(rollout, 'utf8').split('\n', 1);
  return JSON.parse(opening).payload.cwd;
}

/** What the thread has used so far: every turn reports it with its own on top. */
export function tokensOfThread(rollout: string) {
  const lines = existsSync(rollout) ? readFileSync(rollout, 'utf8').split('\n') : [];
  const last = lines.findLast((line) => line.includes('"total_token_usage"'));
  const none = { input_tokens: 0, cached_input_tokens: 0, output_tokens: 0 };
  return last ? (JSON.parse(last).payload.info.total_token_usage as typeof none) : none;
}

/** A list that a test put there stays. */
export function cacheModels(codexHome: string): void {
  const file = join(codexHome, 'models_cache.json');
  if (existsSync(file)) return;
  mkdirSync(codexHome, { recursive: true });
  writeFileSync(file, JSON.stringify({ fetched_at: new Date().toISOString(), models: MODELS }));
}
