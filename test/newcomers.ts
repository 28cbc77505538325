// Workspaces that come to an installation. The main process's decisions lie in memory, and the test plays the user.
import type { Brought } from '../src/workspaces/channels.ts';
import { createNewcomers } from '../src/workspaces/newcomers/index.ts';
import type { NewcomerPorts } from '../src/workspaces/newcomers/records.ts';
import type { Workspace } from '../src/workspaces/records.ts';
import { type ManualClock, manualClock } from './clock.ts';
import { memoryStorage } from './runner.ts';

export const space = (id: string, folder = `/data/${id}`): Workspace => ({ id, name: id, folder, panels: [] });

interface Asked {
  /** Each workspace with what it brings. */
  about: string[];
  text: string;
  answer(word: 'yes' | 'no' | 'later' | undefined): Promise<void>;
}

/** `own`: the ids that it knows already, the data root's "" among them. It outlives its pages. */
export function openInstallation(...own: string[]) {
  const may = new Map(own.map((id) => [id, true]));
  /** Those that brought nothing; false once what has reached them since was refused. */
  const clean = new Map<string, boolean>();
  const state = {
    workspaces: [] as Workspace[],
    /** What each workspace has brought, by its id; null while its folder is away. Others bring nothing. */
    brought: {} as Record<string, Partial<Brought> | null>,
    /** The ids of those that were decided about before their data root was copied. */
    copied: [] as string[],
    isScreenFree: true,
    /** The profile takes what it is given. */
    isWritable: true,
  };
  const storage = memoryStorage();

  function start(clock: ManualClock = manualClock()) {
    const isRootKnown = may.get('') === true;
    /** What happened, in its order. */
    const log: string[] = [];
    const questions: Asked[] = [];
    const toasts: string[] = [];
    const ports: NewcomerPorts = {
      clock,
      storage,
      api: {
        async wsMeet(met, knownBefore) {
          if (knownBefore) log.push(`known before: ${knownBefore}`);
          const newcomers = [{ id: '' }, ...met.filter(({ folder }) => folder)].filter(({ id }) => !may.has(id));
          const refused = [...may, ...clean].flatMap(([id, word]) => (word ? [] : id));
          return [
            ...met.flatMap(({ id }) => (may.get(id) === false ? { id, isRefused: true as const } : [])),
            ...newcomers.map(({ id }) => {
              const brought = state.brought[id];
              return {
                id,
                ...(clean.has(id) && !state.copied.includes(id) && { isClean: true as const }),
                ...(state.copied.includes(id) && { isCopied: true as const }),
                ...(refused.includes(id) && { isRefused: true as const }),
                ...(brought !== null && { brought: { commands: [], servers: [], skills: [], places: [], ...brought } }),
              };
            }),
          ];
        },
        async wsDecide(ids, word) {
          log.push(`${word === null ? 'clean' : word ? 'let in' : 'refused'}: ${ids}`);
          if (!state.isWritable) return { ok: false, error: 'read only' };
          const copied = state.copied.filter((id) => ids.includes(id));
          state.copied = state.copied.filter((id) => !ids.includes(id));
          for (const id of ids) {
            // Their folders were decided about before.
            if (copied.includes(id)) clean.set(id, true);
            else if (word === null || (!word && clean.has(id))) clean.set(id, word === null);
            else may.set(id, word);
          }
          return { ok: true };
        },
        async linkProjects(folders) {
          log.push(`linked: ${folders}`);
          return { ok: true };
        },
      },
      workspaces: () => state.workspaces,
      isRootKnown: () => isRootKnown,
      canAsk: () => state.isScreenFree,
      ask: ({ about, text }) =>
        new Promise((resolve) => {
          const answer: Asked['answer'] = (word) => {
            resolve(word);
            return clock.advance(0);
          };
          questions.push({ about: about.map(({ name, lines }) => `${name}: ${lines.join(' | ')}`), text, answer });
        }),
      toast: (text) => void toasts.push(text),
    };
    return { newcomers: createNewcomers(ports), clock, log, questions, toasts };
  }

  return { may, clean, state, storage, start };
}
