// What a run has really done so far: its actions, skills and the models that took part.
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import type { House } from '../../../accounts/houses.ts';
import { type Fields, recordOf, textOf } from '../../../base/json.ts';
import { KiB } from '../../../base/sizes.ts';
import { cmdInvokes } from '../../commands.ts';
import { isNewModel, modeloDeSubagente } from '../../model-names.ts';
import type { RunProgress } from '../../records.ts';
import { toolSummary } from '../../tool-summary.ts';
import type { ClaudeResumeEntry } from '../continuation/index.ts';
import { retryLabel, THINKING } from './retry.ts';

// Far above any real run. They keep a stream that has gone wrong from filling the memory and the stored chat.
export const ACTIONS_MAX = 10_000;
const NAMES_MAX = 200;
const TEXT_MAX = 300;
/** The most that is read of one field of a call. Millions of matches in one text freeze the process, or end it. */
const FIELD_MAX = 256 * KiB;

const SKILL_TOOL = /skill/i;
const SKILL_FOLDER = /\.(?:zuv|claude)\/skills\/([^/\s'"]+)/i;
const PLACES = ['file_path', 'path', 'notebook_path', 'command'];
const FIELDS_READ = [...PLACES, 'name', 'model'];

export interface Activity {
  noteToolCall(block: Fields): void;
  noteRetry(event: Fields): void;
  /** Ends what a retry shows. */
  noteReply(): void;
  addModels(names: string[]): void;
  /** Copies, which nothing changes later. */
  snapshot(): { actions: string[]; skills: string[]; codexRan: boolean; models: string[] };
}

/** A copy, because a slice would keep the whole of a huge text alive. */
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

/** `before` is what a resumed turn did ahead of its cut. */
export function createActivity(
  house: House,
  shownName: string | undefined,
  before: ClaudeResumeEntry | undefined,
  hideCredentials: (text: string) => string,
  report: (news: Omit<RunProgress, 'tokens'>) => void,
): Activity {
  const actions = new Set(before?.acciones);
  const skills = new Set(before?.skills);
  const models = [shownName || 'Claude'];
  let codexRan = before?.codexRan ?? false;
  let lastSummary = '';
  let isRetrying = false;

  function show(summary: string): void {
    if (summary === lastSummary) return;
    lastSummary = summary;
    report({ summary });
  }

  function addModels(names: string[]): void {
    const known = models.length;
    for (const name of names.map(shortened)) {
      if (models.length < NAMES_MAX && isNewModel(name, models)) models.push(name);
    }
    if (models.length > known) report({ models: [...models] });
  }

  function addSkill(name: string): void {
    if (name && skills.size < NAMES_MAX) skills.add(shortened(name));
  }

  /** Ahead of all else: a credential that a label has cut or reshaped can no longer be found. */
  const readable = (value: unknown) => (typeof value === 'string' ? hideCredentials(value.slice(0, FIELD_MAX)) : '');

  function noteToolCall(block: Fields): void {
    const tool = readable(block.name);
    const given = recordOf(block.input);
    const input: Fields = {};
    for (const field of FIELDS_READ) input[field] = readable(given[field]);
    const summary = shortened(toolSummary(tool, input));
    actions.add(actions.size < ACTIONS_MAX || actions.has(summary) ? summary : ACCIONES_INCOMPLETAS);
    if (SKILL_TOOL.test(tool)) addSkill(textOf(input.name).trim());
    addSkill(skillFolderIn(input));
    codexRan ||= cmdInvokes(input.command, 'codex');
    // Reported last: a listener may stop the run, and its record must hold this call.
    show(summary);
    // Whatever it asks for, another house's sub-agent gets the turn's own model.
    const model = house === 'claude' && modeloDeSubagente(tool, input);
    if (model) addModels([model]);
  }

  return {
    noteToolCall,
    noteRetry(event) {
      isRetrying = true;
      show(retryLabel(event, house));
    },
    noteReply() {
      if (isRetrying) show(THINKING);
      isRetrying = false;
    },
    addModels,
    snapshot: () => ({ actions: [...actions], skills: [...skills], codexRan, models: [...models] }),
  };
}
