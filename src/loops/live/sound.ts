// A loops file may come from an older version, a newer one or an editor. Whatever it holds, a loop has the fields that
// the code reads, and keeps those that it does not know.
import { _sinOpenCode } from '../../accounts/catalog/retired.ts';
import type { ModelId } from '../../accounts/records.ts';
import { type Fields, isRecord, numberOf, recordsOf, textOf } from '../../base/json.ts';
import type { AgentPlan, Loop, LoopEdit, LoopRun, LoopSettings, LoopTypeId, StoredLoop } from '../records.ts';
import { DEFAULT_INTERVAL } from '../times.ts';

type Readers<Record> = { [Field in keyof Record]-?: (value: unknown) => Record[Field] };

const SETTINGS: Readers<LoopSettings> = {
  name: (value) => textOf(value) || 'Loop',
  task: textOf,
  gate: textOf,
  stopWhen: textOf,
  mode: (value) => (value === 'inf' ? 'inf' : 'every'),
  intervalMin: (value) => Math.max(1, numberOf(value) || DEFAULT_INTERVAL),
  // One that is not known stays: a newer version may know it.
  type: (value) => (textOf(value) || 'stateless') as LoopTypeId,
  skills: (value) => (Array.isArray(value) ? value.filter((skill) => typeof skill === 'string') : []),
  ctxConv: textOf,
  model: (value) => (value === null ? null : _sinOpenCode(textOf(value) as ModelId | '')),
};

const within = (value: unknown, most: number) => Math.min(most, Math.max(1, Math.round(numberOf(value))));

const counted = (value: unknown) => Math.max(0, numberOf(value));

const soundPlan = (value: unknown): AgentPlan | null =>
  isRecord(value)
    ? { ...value, workers: within(value.workers, 4), reviewers: within(value.reviewers, 3), why: textOf(value.why) }
    : null;

const soundRun = (run: Fields): LoopRun => ({
  ...run,
  at: numberOf(run.at),
  ms: counted(run.ms),
  state: (textOf(run.state) || 'interrumpida') as LoopRun['state'],
  note: textOf(run.note),
});

const soundEdit = (value: unknown): LoopEdit | null =>
  isRecord(value) ? { ...given(SETTINGS, value), _prevType: SETTINGS.type(value._prevType) } : null;

const STATE: Readers<Omit<StoredLoop, keyof LoopSettings | keyof typeof MAY_LACK>> = {
  id: textOf,
  folder: (value) => textOf(value) || null,
  enabled: (value) => value === true,
  createdAt: numberOf,
  lastRunAt: numberOf,
  lastResult: textOf,
  lastError: textOf,
};

const MAY_LACK = {
  lastReview: textOf,
  runs: (value: unknown) => recordsOf(value).map(soundRun),
  agentPlan: soundPlan,
  _pendingEdit: soundEdit,
  _fails: counted,
  _dry: counted,
  _lastFind: numberOf,
};

function all<Record extends object>(readers: Readers<Record>, fields: Fields, names = Object.keys(readers)): Record {
  const reader = readers as { [name: string]: (value: unknown) => unknown };
  return Object.fromEntries(names.map((name) => [name, reader[name]?.(fields[name])])) as Record;
}

const given = <Record extends object>(readers: Readers<Record>, fields: Fields): Partial<Record> =>
  all(
    readers,
    fields,
    Object.keys(readers).filter((name) => fields[name] !== undefined),
  );

export const isSetting = (field: string): boolean => Object.hasOwn(SETTINGS, field);

/** The settings in these fields, with the default for each that is missing or means nothing. */
export const soundSettings = (fields: object): LoopSettings => all(SETTINGS, fields as Fields);

/** The loop without what only this page knows of it. */
export const storedOf = ({ _running, _paused, _killed, reqId, ...loop }: Loop): StoredLoop => loop;

export const soundLoop = (fields: object): StoredLoop => {
  const { _running, _paused, _killed, reqId, ...stored } = fields as Fields;
  return { ...stored, ...soundSettings(stored), ...all(STATE, stored), ...given(MAY_LACK, stored) };
};
