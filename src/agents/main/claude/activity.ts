// What a run has really done so far, what was refused to it, and the models that took part.
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import type { House } from '../../../accounts/houses.ts';
import { type Fields, recordOf, textOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { KiB } from '../../../base/sizes.ts';
import { cmdInvokes } from '../../commands.ts';
import { isNewModel, modeloDeSubagente } from '../../model-names.ts';
import type { RunProgress, RunResult } from '../../records.ts';
import { toolSummary } from '../../tool-summary.ts';
import { asUnfinished, joinedActions } from '../../unfinished.ts';
import type { ClaudeResumeEntry } from '../continuation/index.ts';
import { retryLabel, THINKING } from './retry.ts';

// Limits far above any real run. They keep a stream that has gone wrong from filling the memory and the stored chat.
export const ACTIONS_MAX = 10_000;
const NAMES_MAX = 200;
const TEXT_MAX = 300;
/** The most that is read of one field of a call. Millions of matches in one text freeze the process, or end it. */
const FIELD_MAX = 256 * KiB;

/** Stands for all calls beyond those. */
const UNLISTED = '';

const SKILL_TOOL = /skill/i;
const SKILL_FOLDER = /\.(?:zuv|claude)\/skills\/([^/\s'"]+)/i;
const PLACES = ['file_path', 'path', 'notebook_path', 'command'];
/** The fields that tell what a call does: two calls that agree in these do the same. */
const DEED = [...PLACES, 'name', 'skill', 'url', 'query'];
const FIELDS_READ = [...DEED, 'model'];

/** The same call, however often it is made. */
interface Deed {
  summary: string;
  skills: string[];
  runsCodex: boolean;
  /** How many of its calls count as made. */
  times: number;
  /** The last one was refused. */
  refused: boolean;
}

export interface Activity {
  noteToolCall(block: Fields): void;
  /** What a call has started goes on, whatever its own result says. */
  noteTask(id: unknown, task: unknown): void;
  /** A call has its result, or its `task` has ended. */
  noteEnd(id: unknown, failed: boolean, task?: unknown): void;
  /** Takes back a call that did nothing. One that was `refused` is told, unless it is made after all. */
  noteUnused(id: unknown, refused: boolean): void;
  noteRetry(event: Fields): void;
  /** Lets the user's side know that the agent works, where there is nothing new to show. */
  noteLife(): void;
  /** Ends what a retry shows. */
  noteReply(): void;
  addModels(names: string[]): void;
  /** What was done so far, in copies that nothing changes later. `isCut`: whatever still runs ends here. */
  snapshot(
    isCut: boolean,
  ): Required<Pick<RunResult, 'actions' | 'notDone' | 'refusedLast' | 'skills' | 'codexRan'>> & { models: string[] };
}

/** The text cut short: a copy, because a slice would keep the whole of a huge text alive. */
const shortened = (text: string): string =>
  text.length > TEXT_MAX ? Buffer.from(text.slice(0, TEXT_MAX)).toString() : text;

function skillFolderIn(input: Fields): string {
  for (const place of PLACES) {
    const text = input[place];
    const folder = typeof text === 'string' && SKILL_FOLDER.exec(text)?.[1];
    if (folder) return folder;
  }
  return '';
}

/** Follows what a run does; `before` is what a resumed turn did ahead of its cut. */
export function createActivity(
  house: House,
  shownName: string | undefined,
  before: ClaudeResumeEntry | undefined,
  hideCredentials: (text: string) => string,
  report: (news: Omit<RunProgress, 'tokens'>) => void,
): Activity {
  /** The deeds, in the order in which they were first made. */
  const deeds = new Map<string, Deed>();
  const calls = new Map<unknown, Deed>();
  /** The calls that go on: each with the tasks that it has started, and itself until it has its result. */
  const open = new Map<unknown, Set<unknown>>();
  /**
   * Ends that were told as failures and that the agent has not answered. A CLI that is told to exit kills its commands,
   * and gives them such a result.
   */
  let unanswered: (() => void)[] = [];
  const room = ACTIONS_MAX - (before?.acciones.length ?? 0);
  const models = [shownName || 'Claude'];
  let lastSummary = '';
  let lastCall: unknown;
  let refusedLast = false;
  let isRetrying = false;

  function running(): Set<string> {
    const summaries = Array.from(open.keys(), (id) => calls.get(id)?.summary ?? ACCIONES_INCOMPLETAS);
    return new Set(summaries.filter((summary) => summary !== ACCIONES_INCOMPLETAS));
  }

  function show(summary: string): void {
    if (summary === lastSummary) return;
    lastSummary = summary;
    const beside = [...running()].filter((other) => other !== summary).slice(-NAMES_MAX);
    report({ summary, ...(beside.length > 0 && { beside }) });
  }

  function addModels(names: string[]): void {
    const known = models.length;
    for (const name of names.map(shortened)) {
      if (models.length < NAMES_MAX && isNewModel(name, models)) models.push(name);
    }
    if (models.length > known) report({ models: [...models] });
  }

  function deedOf(key: string, summary: string): Deed {
    const deed = deeds.get(key) ?? { summary, skills: [], runsCodex: false, times: 0, refused: false };
    // One that was only refused so far happens now.
    if (deed.times === 0) deeds.delete(key);
    deeds.set(key, deed);
    return deed;
  }

  function forgetOldest(): void {
    const [oldest] = calls.keys();
    calls.delete(oldest);
    open.delete(oldest);
  }

  function end(id: unknown, what: unknown): void {
    open.get(id)?.delete(what);
    if (open.get(id)?.size === 0) open.delete(id);
  }

  /** A field without the run's credentials, ahead of all else: one that a label has cut can no longer be found. */
  const readable = (value: unknown) => (typeof value === 'string' ? hideCredentials(value.slice(0, FIELD_MAX)) : '');

  function noteToolCall(block: Fields): void {
    const tool = readable(block.name);
    const given = recordOf(block.input);
    const input: Fields = {};
    for (const field of FIELDS_READ) input[field] = readable(given[field]);
    const summary = shortened(toolSummary(tool, input));
    const call = sha256Hex([tool, ...DEED.map((field) => input[field])].join('\n'));
    const isListed = deeds.size < room || deeds.has(call);
    const deed = deedOf(isListed ? call : UNLISTED, isListed ? summary : ACCIONES_INCOMPLETAS);
    deed.times++;
    deed.refused = false;
    deed.runsCodex ||= cmdInvokes(input.command, 'codex');
    const used = [SKILL_TOOL.test(tool) ? textOf(input.skill || input.name).trim() : '', skillFolderIn(input)];
    deed.skills = used.filter(Boolean).map(shortened);
    if (calls.size >= ACTIONS_MAX) forgetOldest();
    calls.set(block.id, deed);
    open.set(block.id, new Set([block.id]));
    lastCall = block.id;
    refusedLast = false;
    // Reported last: a listener may stop the run, and its record must hold this call.
    show(summary);
    // Whatever it asks for, another house's sub-agent gets the turn's own model.
    const model = house === 'claude' && modeloDeSubagente(tool, input);
    if (model) addModels([model]);
  }

  return {
    noteToolCall,
    noteTask(id, task) {
      if (calls.has(id)) open.set(id, (open.get(id) ?? new Set()).add(task));
    },
    noteEnd(id, failed, task = id) {
      if (!open.has(id)) return;
      if (failed) unanswered.push(() => end(id, task));
      else end(id, task);
    },
    noteUnused(id, refused) {
      const deed = calls.get(id);
      if (!deed) return;
      calls.delete(id);
      open.delete(id);
      deed.times--;
      deed.refused = refused;
      if (id === lastCall) refusedLast = refused;
    },
    noteRetry(event) {
      isRetrying = true;
      show(retryLabel(event, house));
    },
    noteLife: () => report({}),
    noteReply() {
      if (isRetrying) show(THINKING);
      isRetrying = false;
      for (const endIt of unanswered) endIt();
      unanswered = [];
    },
    addModels,
    snapshot(isCut) {
      const cut = isCut ? running() : new Set<string>();
      const made = [...deeds.values()].filter(({ times }) => times > 0);
      const refused = [...deeds.values()].filter((deed) => deed.refused);
      const skills = new Set([...(before?.skills ?? []), ...made.flatMap((deed) => deed.skills)]);
      return {
        actions: joinedActions(
          before?.acciones ?? [],
          made.map(({ summary }) => (cut.has(summary) ? asUnfinished(summary) : summary)),
        ),
        notDone: [...new Set(refused.map(({ summary }) => summary))],
        refusedLast,
        skills: [...skills].slice(0, NAMES_MAX),
        codexRan: before?.codexRan === true || made.some(({ runsCodex }) => runsCodex),
        models: [...models],
      };
    },
  };
}
