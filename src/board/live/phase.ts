import type { CardPhase, KanbanCard } from '../records.ts';

const twoDigits = (number: number) => String(number).padStart(2, '0');

/** Says when the next try comes. Empty for a moment that has passed: it is never promised. */
function retryAt(until: number, now: number): string {
  if (!(until > now)) return '';
  const at = new Date(until);
  const time = `${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
  const isToday = at.toDateString() === new Date(now).toDateString();
  const day = isToday ? '' : `${twoDigits(at.getDate())}/${twoDigits(at.getMonth() + 1)} `;
  return `reintento hacia las ${day}${time}`;
}

function reasonOf({ motivo, hasta }: CardPhase, now: number): string {
  const retry = retryAt(hasta, now);
  const also = retry && ` · ${retry}`;
  switch (motivo) {
    case 'turno':
      return 'su agente espera su turno';
    case 'parado':
      return `el agente se detuvo${also}`;
    case 'sinagente':
      return `su agente no está abierto${also}`;
    case 'descanso':
      return retry || 'reintento más tarde';
    case 'nueva':
      return 'vino con la carpeta de datos y aún no la has permitido; con ▶ empieza solo esta';
    case 'tuya':
      return 'esperando tu respuesta';
    default:
      return 'nadie la está empujando';
  }
}

/** What a card's run indicator says. */
export function kbFaseTitulo(phase: CardPhase | null | undefined, now: number): string {
  if (!phase || phase.fase === 'trabaja') return 'Trabajando…';
  return phase.fase === 'espera' ? `En espera: ${reasonOf(phase, now)}` : 'En cola';
}

/** Whether the card waits for the user's answer, and not since an earlier execution. */
export function kbTeEspera({ waitingForUser: wait, executionId }: KanbanCard): boolean {
  if (!wait) return false;
  return !Object.hasOwn(wait, 'executionId') || (wait.executionId ?? null) === (executionId ?? null);
}
