// Lets a turn that was cut, by a restart of the engine or a rotation of its credential, go on in its own session.
import type { ModelId } from '../../../accounts/records.ts';
import { isRecord } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { RunEffects, RunFailureDetails } from '../../records.ts';
import { joinedActions } from '../../unfinished.ts';
import { rolloutCodexConPeticion } from './codex-rollouts.ts';
import type { RequestFingerprint } from './fingerprints.ts';
import { NOTA_REINICIO, repeatsCutTurn } from './notes.ts';
import { createTurnSessions } from './turn-sessions.ts';

/** What a request resumes: each of its Claude runs then goes on in `sid`, with the note as its whole prompt. */
export interface ClaudeResumeEntry {
  sid: string;
  /** What was done before the cut; empty after a restart, when it is not known. */
  acciones: string[];
  skills: string[];
  codexRan: boolean;
  /** Display names of the models involved so far; only after a rotation. */
  implicados?: string[];
  /** Absent means `NOTA_REANUDA`. */
  nota?: string;
}

export type MotivoReinCodex = 'sin-registro' | 'otra-cuenta' | 'otra-huella' | 'peticion-no-en-el-hilo';

export interface CutThread {
  /** The thread to continue; empty when there is none. */
  threadId: string;
  /** Why a repeated turn has none, for the diagnosis log. Absent for a turn that repeats nothing. */
  motivo?: MotivoReinCodex;
}

export interface RestartMemory {
  /**
   * Notes a Claude run's session, at any event of the driver that names one. Only a new one is written. Never throws.
   */
  apuntaSesionTurno(reqId: string | undefined, sid: unknown): void;
  /** Notes the thread that a Codex request has reached. Does nothing before `noteCodexTurn`. Never throws. */
  apuntaHiloTurno(
    reqId: string | undefined,
    threadId: string,
    cuenta: number | string | undefined,
    request: RequestFingerprint,
  ): void;
  /** Notes that a Codex turn begins, with this restart fingerprint: model, folder and system text. */
  noteCodexTurn(reqId: string | undefined, fp: string): void;

  resumeEntry(reqId: string | undefined): ClaudeResumeEntry | undefined;
  /** Has the request's next Claude runs go on from this entry, after a rotation. */
  setResumeEntry(reqId: string, entry: ClaudeResumeEntry): void;
  /** The session that a rotated turn can resume; empty when there is none. */
  reanudaT1Posible(error: RunFailureDetails | null | undefined, model: ModelId): Promise<string>;

  /** Whether a repeated Claude turn resumes its session. It then has a resume entry. */
  reanudaTrasReinicio(reqId: string | undefined, ctxTail: string | undefined, model: ModelId): Promise<boolean>;
  /** The account that a repeated Codex turn was running on; else 0. */
  cuentaTrasReinicioCodex(provider: string, reqId: string | undefined, ctxTail: string | undefined): number;
  hiloTrasReinicioCodex(
    reqId: string | undefined,
    ctxTail: string | undefined,
    cuenta: number | string | undefined,
    fp: string,
  ): Promise<CutThread>;

  /** Forgets the request's session. What it asks has changed since a restart cut it, so it must begin anew. */
  forgetSession(reqId: string): void;
  /** Drops the request's resume entry, fingerprint and Codex record, at the end of a turn, whatever its outcome. */
  forgetRequest(reqId: string | undefined): void;
}

export interface RestartPorts {
  casaCompat(model: ModelId): unknown;
  sesionClaudeEnDisco(sid: string): Promise<boolean>;
}

const codexKey = (reqId: string) => `cx:${reqId}`;

/** Adds what a resumed turn did before its cut. It has acted, so its failure is never one that can be replayed. */
export function conLoHechoT1<Failure>(error: Failure, entry: ClaudeResumeEntry | undefined): Failure {
  if (!entry || !isRecord(error)) return error;
  const actions = joinedActions(entry.acciones, Array.isArray(error.actions) ? error.actions : []);
  return Object.assign(error, { actions, hadAction: true, safeToReplay: false } satisfies RunEffects);
}

/** The end of a request, with what its turn had done before it was cut. */
export const withEarlierWork = <Ending>(
  { resumeEntry }: Pick<RestartMemory, 'resumeEntry'>,
  reqId: string | undefined,
  ending: Ending,
): Ending => conLoHechoT1(ending, resumeEntry(reqId));

export function createRestartMemory(context: MainContext, ports: RestartPorts): RestartMemory {
  const { sesionTurno, apuntaSesionTurno, olvidaSesionTurno } = createTurnSessions(context);
  const _reanudaClaude = new Map<string, ClaudeResumeEntry>();
  const _fpTurnoCodex = new Map<string, string>();

  async function resumable(sid: string | undefined, model: ModelId): Promise<string> {
    return sid && !ports.casaCompat(model) && (await ports.sesionClaudeEnDisco(sid)) ? sid : '';
  }

  return {
    apuntaSesionTurno,

    apuntaHiloTurno(reqId, threadId, cuenta, { ph, pl }) {
      if (!reqId || !_fpTurnoCodex.has(reqId)) return;
      const fp = _fpTurnoCodex.get(reqId);
      apuntaSesionTurno(codexKey(reqId), threadId, { cuenta: Number(cuenta) || 0, fp, ph, pl });
    },

    noteCodexTurn(reqId, fp) {
      if (reqId) _fpTurnoCodex.set(reqId, fp);
    },

    resumeEntry: (reqId) => (reqId ? _reanudaClaude.get(reqId) : undefined),

    setResumeEntry(reqId, entry) {
      _reanudaClaude.set(reqId, entry);
    },

    reanudaT1Posible: (error, model) => resumable(error?.claudeSesion, model),

    async reanudaTrasReinicio(reqId, ctxTail, model) {
      if (!reqId || !repeatsCutTurn(ctxTail) || !model.startsWith('claude')) return false;
      const sid = await resumable(sesionTurno(reqId)?.sid, model);
      if (sid) _reanudaClaude.set(reqId, { sid, acciones: [], skills: [], codexRan: false, nota: NOTA_REINICIO });
      return sid !== '';
    },

    cuentaTrasReinicioCodex(provider, reqId, ctxTail) {
      if (provider !== 'codex' || !reqId || !repeatsCutTurn(ctxTail)) return 0;
      return Number(sesionTurno(codexKey(reqId))?.cuenta) || 0;
    },

    async hiloTrasReinicioCodex(reqId, ctxTail, cuenta, fp) {
      if (!reqId || !repeatsCutTurn(ctxTail)) return { threadId: '' };
      const record = sesionTurno(codexKey(reqId));
      if (!record) return { threadId: '', motivo: 'sin-registro' };
      const recorded = Number(record.cuenta);
      if (!recorded || recorded !== Number(cuenta)) return { threadId: '', motivo: 'otra-cuenta' };
      if (!record.fp || record.fp !== fp) return { threadId: '', motivo: 'otra-huella' };
      const isCut = await rolloutCodexConPeticion(context, recorded, record.sid, record);
      return isCut ? { threadId: record.sid } : { threadId: '', motivo: 'peticion-no-en-el-hilo' };
    },

    forgetSession(reqId) {
      for (const key of [reqId, codexKey(reqId)]) olvidaSesionTurno(key);
    },

    forgetRequest(reqId) {
      if (!reqId) return;
      _reanudaClaude.delete(reqId);
      _fpTurnoCodex.delete(reqId);
      olvidaSesionTurno(codexKey(reqId));
    },
  };
}
