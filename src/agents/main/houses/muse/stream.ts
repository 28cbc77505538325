// What Meta's CLI tells of one run, event by event.
import { type Fields, numberOf, recordOf, recordsOf, textOf } from '../../../../base/json.ts';
import { MiB } from '../../../../base/sizes.ts';
import { createEventReader } from '../../event-lines.ts';
import { createReadDirectives } from '../../read-directives.ts';

interface Run {
  final: boolean;
  terminal: string;
  text: string;
  reason: string;
  deltas: string;
}

export interface MuseReport {
  /** The answer, only of a run that completed: what was merely streamed is none. */
  text: string;
  final: boolean;
  terminal: string;
  reason: string;
  /** What the latest run had streamed. */
  partial: string;
  model: string;
  tokens: number;
  eventos: number;
  /** The tools that succeeded and can change things. */
  actions: string[];
  /** The same tools, whether they succeeded or not. "?" for one that has no name, or whose line could not be read. */
  vistas: string[];
  hadAction: boolean;
}

const LINE_MAX = 16 * MiB;
const DELTAS_MAX = MiB;
const TOOL_NAME_MAX = 80;
const REASON_MAX = 400;
const TERMINAL = 'run.terminal.';
const UNKNOWN_TOOL = '?';

const MUSE_LECTURA = new Set([
  ...['read_file', 'search', 'read_memory', 'read_skill', 'web_fetch', 'web_search', 'write_todos'],
  ...['work_list', 'work_status', 'work_stop', 'workflow', 'monitor', 'snooze_reminder'],
  ...['subagent_spawn', 'subagent_status', 'subagent_send_message', 'subagent_wait', 'subagent_read_result'],
  'subagent_cancel',
]);
/** The tools that set sub-agents to work. What those do is not told in this stream. */
const MUSE_DELEGA = new Set(['subagent_spawn', 'subagent_send_message', 'workflow']);

const noRun = (): Run => ({ final: false, terminal: '', text: '', reason: '', deltas: '' });

function reasonText(reason: unknown): string {
  const text = typeof reason === 'string' ? reason : JSON.stringify(reason ?? '');
  return (reason === null || reason === undefined ? '' : text).slice(0, REASON_MAX);
}

export interface MuseReader {
  feed(chunk: Buffer): void;
  /** Whether every run has told its end. */
  isOver(): boolean;
  fin(): MuseReport;
}

/** `tellQuoted` hears the hashes of directives that the agent has only read. */
export function lectorMuse(maxLinea = LINE_MAX, tellQuoted: (hashes: string[]) => void = () => {}): MuseReader {
  const directives = createReadDirectives(tellQuoted);
  /** The runs, in the order of their creation. */
  const runs = new Map<string, Run>();
  const acciones = new Set<string>();
  const vistas = new Set<string>();
  let latest = '';
  let model = '';
  let tokens = 0;
  let eventos = 0;

  function runOf({ command_id }: Fields): Run {
    const key = command_id === undefined || command_id === null ? latest : String(command_id);
    const run = runs.get(key) ?? noRun();
    if (!runs.has(key)) latest = key;
    runs.set(key, run);
    return run;
  }

  function noteTool({ correlation_facts }: Fields): void {
    const { tool_name, outcome } = recordOf(correlation_facts);
    const name = textOf(tool_name).slice(0, TOOL_NAME_MAX) || UNKNOWN_TOOL;
    const succeeded = outcome === 'success';
    if (succeeded && (MUSE_DELEGA.has(name) || !MUSE_LECTURA.has(name))) acciones.add(name);
    if (!MUSE_LECTURA.has(name)) vistas.add(name);
  }

  function end(run: Run, type: string, { terminal, text, reason }: Fields): void {
    run.final = true;
    run.terminal = textOf(terminal) || type.slice(TERMINAL.length);
    run.text = textOf(text).trimEnd();
    run.reason = reasonText(reason);
  }

  function read(event: Fields, line: string): void {
    eventos++;
    const type = textOf(event.payload_type);
    if (type === 'tool.result') directives.read(line);
    else if (type.startsWith('tool.')) directives.said(line);
    const payload = recordOf(event.payload);
    if (type === 'run.lifecycle.started') runOf(payload);
    else if (type === 'run.model.configured') {
      runOf(payload);
      model = textOf(payload.model_id) || model;
    } else if (type === 'run.output.delta') {
      const run = runOf(payload);
      if (run.deltas.length < DELTAS_MAX) run.deltas += textOf(payload.text);
    } else if (type === 'tool.result') noteTool(payload);
    else if (type === 'run.usage') {
      for (const used of recordsOf(payload.models))
        tokens += numberOf(used.input_tokens) + numberOf(used.output_tokens);
    } else if (type.startsWith(TERMINAL)) end(runOf(payload), type, payload);
  }

  const reader = createEventReader(
    maxLinea,
    read,
    () => {
      eventos++;
      vistas.add(UNKNOWN_TOOL);
    },
    (piece) => directives.readOn(piece.toString('latin1')),
  );

  /** The answer of the last run. It may complete without a word when the earlier one has said it all. */
  function answer(last: Run): string {
    const isDone = (run: Run) => run.final && run.terminal === 'completed';
    if (!isDone(last)) return '';
    return last.text || ([...runs.values()].reverse().find((run) => isDone(run) && run.text)?.text ?? '');
  }

  return {
    feed: reader.push,
    isOver: () => runs.size > 0 && [...runs.values()].every(({ final }) => final),
    fin() {
      reader.end();
      const last = runs.get(latest) ?? noRun();
      const { final, terminal, reason } = last;
      const outcome = { text: answer(last), final, terminal, reason, partial: last.deltas.trimEnd() };
      const actions = [...acciones];
      return {
        ...outcome,
        model,
        tokens,
        eventos,
        actions,
        vistas: [...vistas],
        hadAction: actions.length > 0,
      };
    },
  };
}
