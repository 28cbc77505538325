// The models that Anthropic serves to the Claude CLI's sign-in.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { HOUR } from '../../../base/durations.ts';
import { firstText, parseJson, recordOf, recordsOf } from '../../../base/json.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ModelEntry } from '../../records.ts';
import { waits } from '../../waits.ts';
import { askAnthropic } from '../usage/anthropic.ts';

export interface ClaudeModelsCache {
  /** The last list that was not empty. */
  models: ModelEntry[];
  fetchedAt: number;
}

export interface ClaudeList {
  /** Asks the API and keeps nothing. `completo`: there is no further page. Null without a token or an answer. */
  fetchClaudeModels(): Promise<{ models: ModelEntry[]; completo: boolean } | null>;
  /** Asks at most once in six hours. An older list is better than none. */
  claudeModels(): Promise<ModelEntry[]>;
  loadClaudeModelsCache(): ClaudeModelsCache;
}

interface ClaudeListPorts {
  claudeOAuthToken(): Promise<string | null | undefined>;
  onFetched(models: ModelEntry[]): void;
}

const FRESH_FOR = 6 * HOUR;
const FILE_CAP = 8 * MiB;

function entriesOf(list: unknown, nameField: string): Required<Pick<ModelEntry, 'id' | 'name'>>[] {
  return recordsOf(list).flatMap(({ id, [nameField]: name }) => {
    if (typeof id !== 'string' || !/^claude/i.test(id)) return [];
    return { id, name: firstText(name, id) };
  });
}

export function createClaudeList({ services, profile }: MainContext, ports: ClaudeListPorts): ClaudeList {
  const { fs, clock } = services;
  const claudeModelsFile = join(profile, 'claude-models.json');
  let _claudeModels: ClaudeModelsCache | undefined;
  let refreshing: Promise<void> | undefined;

  function loadClaudeModelsCache(): ClaudeModelsCache {
    if (_claudeModels) return _claudeModels;
    const read = readFileBounded(fs, claudeModelsFile, FILE_CAP);
    if (!read.ok) return { models: [], fetchedAt: 0 };
    const { models, fetchedAt } = recordOf(parseJson(read.text));
    _claudeModels = { models: entriesOf(models, 'name'), fetchedAt: typeof fetchedAt === 'number' ? fetchedAt : 0 };
    return _claudeModels;
  }

  async function fetchClaudeModels() {
    const answer = await askAnthropic(services, {
      path: '/v1/models?limit=100',
      token: (await attemptAsync(ports.claudeOAuthToken)) ?? '',
      timeoutMs: waits.modelList,
      headers: { 'anthropic-version': '2023-06-01' },
    });
    if (!answer) return null;
    const named = entriesOf(answer.data, 'display_name');
    const models = named.map(({ id, name }) => ({ id, name: name.replace(/^claude /i, '') }));
    return { models, completo: !answer.has_more };
  }

  async function refresh(): Promise<void> {
    const models = (await fetchClaudeModels())?.models;
    refreshing = undefined;
    if (!models?.length) return;
    ports.onFetched(models);
    _claudeModels = { models, fetchedAt: clock.now() };
    writeCache(fs, claudeModelsFile, _claudeModels);
  }

  async function claudeModels(): Promise<ModelEntry[]> {
    const { models, fetchedAt } = loadClaudeModelsCache();
    if (models.length > 0 && clock.now() - fetchedAt < FRESH_FOR) return models;
    refreshing ??= refresh();
    await refreshing;
    return _claudeModels?.models ?? models;
  }

  return { fetchClaudeModels, claudeModels, loadClaudeModelsCache };
}
