// Signs in to a provider for a user whose browser is elsewhere. The provider's own program runs here, and opens no
// browser: he gets its link, and it gets his code. Neither is ever stored or logged.
import type { WebAuthProvider, WebAuthSpec, WebAuthSteps, WebSignIn } from '../../../accounts/main/ports.ts';
import type { Processes } from '../../../agents/main/processes/index.ts';
import { type Answer, messageOf, type Refusal } from '../../../base/answer.ts';
import type { Services } from '../../../base/main/services.ts';
import type { AuthBroker } from '../ports.ts';
import { waits } from '../waits.ts';
import { type SignInProgram, startProgram } from './program.ts';

const BUSY = 'Termina la conexión pendiente primero';
const CANCELLED = 'Conexión cancelada.';
const TOO_LATE = 'Han pasado cinco minutos';
/** Told when the provider may have moved its pages. */
const NO_LINK = 'Su programa no ha dado ningún enlace a una página conocida';
const NOT_COMPLETED = 'No se completó la conexión con el proveedor.';
const NOT_PREPARED = 'No se pudo preparar la conexión con el proveedor.';
const OUTDATED = 'Conexión obsoleta';
/** The browser knows this refusal by its words: nothing has happened, and its user may try another code. */
const INVALID_CODE = 'Código inválido';

const CODE_LENGTH_MAX = 4096;

const isCode = (code: unknown) =>
  typeof code === 'string' && code.trim() !== '' && code.length <= CODE_LENGTH_MAX && !/[\r\n\0]/.test(code);

const refusal = (error: string, reason = ''): Refusal => ({
  ok: false,
  error: reason ? `${error} (${reason})` : error,
});

interface Attempt {
  provider: WebAuthProvider;
  answer: Promise<Answer>;
  isCancelled: boolean;
  /** Why it was cancelled, where it was not by the user. */
  reason?: string;
  program?: SignInProgram;
}

export function createAuthBroker(
  { clock, webServer }: Pick<Services, 'clock' | 'webServer'>,
  { spawn, segadoInmediato }: Pick<Processes, 'spawn' | 'segadoInmediato'>,
): AuthBroker & WebSignIn {
  /** The sign-in under way, until its answer is known. */
  let current: Attempt | undefined;

  function end(attempt: Attempt | undefined, reason?: string): void {
    if (!attempt || attempt.isCancelled) return;
    Object.assign(attempt, { isCancelled: true, reason });
    if (attempt.program) segadoInmediato(attempt.program.child);
  }

  async function run(attempt: Attempt, spec: WebAuthSpec): Promise<Answer> {
    const { provider } = attempt;
    const program = startProgram(spawn, spec, provider, webServer.authorizationRoutes[provider]);
    attempt.program = program;
    const stopWaiting = clock.after(waits.providerSignIn, () => end(attempt, program.shown.url ? TOO_LATE : NO_LINK));
    const hasWorked = await program.hasWorked;
    stopWaiting();
    attempt.program = undefined;
    if (attempt.isCancelled) return refusal(CANCELLED, attempt.reason);
    if (!hasWorked) return refusal(NOT_COMPLETED, program.complaint());
    return spec.verify() ? { ok: true } : refusal(NOT_COMPLETED);
  }

  async function connect(attempt: Attempt, { prepare, complete }: WebAuthSteps): Promise<Answer> {
    try {
      const spec = await prepare();
      if (attempt.isCancelled) return refusal(CANCELLED);
      const answer = await run(attempt, spec);
      if (answer.ok) await complete();
      return answer;
    } catch (failure) {
      return refusal(NOT_PREPARED, messageOf(failure));
    } finally {
      current = undefined;
    }
  }

  /** The program at work. None for a sign-in that has just been cancelled, though its program may still be ending. */
  const running = () => (current?.isCancelled ? undefined : current?.program);

  function find(id: unknown, code?: unknown): SignInProgram {
    const program = running();
    if (program?.shown.id !== id || !program) throw new Error(OUTDATED);
    if (code !== undefined && !(program.shown.needsCode && isCode(code))) throw new Error(INVALID_CODE);
    return program;
  }

  return {
    state: () => running()?.shown ?? null,
    validate: (id, code) => void find(id, code),
    input: async (id, code) => find(id, code).giveCode(code),
    async cancel(id) {
      find(id);
      end(current);
    },
    close: () => end(current),

    async start(provider, steps) {
      // Whoever begins anew does not mean the sign-in that was cancelled.
      while (current?.isCancelled) await current.answer;
      if (current) return current.provider === provider ? current.answer : refusal(BUSY);
      const attempt = { provider, isCancelled: false } as Attempt;
      current = attempt;
      attempt.answer = connect(attempt, steps);
      return attempt.answer;
    },
    stop(provider) {
      if (current?.provider === provider) end(current);
    },
  };
}
