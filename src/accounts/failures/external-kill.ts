// A run that the system ended, and the markers with which drivers describe what a run left undone.

/** The flag, and the text, that marks the failure of a process killed from outside. */
export const ZUV_PROCESO_CORTADO = 'ZUV_PROCESO_CORTADO';

/** Ends a list of actions that lacks some, so that a continuation never takes it as complete. */
export const ACCIONES_INCOMPLETAS = '…y más acciones que no se apuntaron (lista incompleta)';

export interface ExternalKillFailure extends Error {
  [ZUV_PROCESO_CORTADO]: true;
  externalKill: true;
  actions: string[];
  safeToReplay: boolean;
}

const EXPLAINS_THE_EXIT = /error|failed|exception|denied|invalid|unauthor|not found|quota|limit/i;

/** The signal that ended a process. The sandbox wrapper exits with 128 plus the number of its child's signal. */
export function senalDeSalida(code: number | null, signal: string | null, sandboxed: boolean): string | null {
  if (signal) return signal;
  if (sandboxed && code === 137) return 'SIGKILL';
  return sandboxed && code === 143 ? 'SIGTERM' : null;
}

/** Whether the process neither exited by itself nor left an explanation. */
export function cortadoDesdeFuera(code: number | null, signal: string | null, stderr = ''): boolean {
  return (!!signal || code === null) && !EXPLAINS_THE_EXIT.test(stderr);
}

/** The failure of a run that the system ended. One that could have changed files is resumed, never replayed. */
export function errorDeCorteExterno(
  signal: string | null,
  actions: string[] = [],
  readOnly = false,
): ExternalKillFailure {
  const named = signal ? ` (${signal})` : '';
  const message = `El sistema cortó el proceso del agente${named}, probablemente por falta de memoria. La tarea no falló: se quedó a medias.`;
  const flags = { [ZUV_PROCESO_CORTADO]: true, externalKill: true } as const;
  return Object.assign(new Error(message), flags, { actions, safeToReplay: readOnly });
}
