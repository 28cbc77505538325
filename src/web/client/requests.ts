import { failure, marksOf, type State } from './state.ts';

const PATIENCE = 45_000;

const UNREACHABLE = 'Error de conexión';

interface Options {
  method?: string;
  headers?: Record<string, string>;
  body?: BodyInit;
  keepalive?: boolean;
}

async function contentOf(response: Response): Promise<unknown> {
  try {
    return await response.json();
  } catch {
    throw failure('Respuesta incompleta', response.ok ? {} : { status: response.status });
  }
}

/** Asks the server, and answers what it says. The limit holds until the last byte. */
export async function fetchJSON<Answer>(url: string, options: Options = {}, limit = PATIENCE): Promise<Answer> {
  const cancel = new AbortController();
  let isLate = false;
  const timer = setTimeout(() => {
    isLate = true;
    cancel.abort();
  }, limit);
  try {
    const given = { credentials: 'same-origin', ...options, signal: cancel.signal } as const;
    const response = await fetch(url, given).catch(() => {
      // Each browser has words of its own for this.
      throw failure(UNREACHABLE);
    });
    const answer = await contentOf(response);
    if (response.ok) return answer as Answer;
    const { error } = (answer ?? {}) as { error?: string };
    throw failure(error || UNREACHABLE, { status: response.status });
  } catch (error) {
    throw isLate ? failure('Se agotó el tiempo de respuesta; comprobando el recibo.') : error;
  } finally {
    clearTimeout(timer);
  }
}

interface Terms {
  limit?: number;
  headers?: Record<string, string>;
  /** True for a word on leaving, which has to outlive the page. */
  keepalive?: boolean;
}

/** Asks the server within the session. `body` goes as JSON, but bytes as they are. */
export type Request = <Answer = unknown>(url: string, body?: object, terms?: Terms) => Promise<Answer>;

/** Makes what asks the server. `onSignedOut`: the session that the request was made in has ended. */
export function createRequest(state: State, onSignedOut: () => void): Request {
  return async (url, body, { limit, keepalive, headers: more } = {}) => {
    const { generation, session, fence } = state;
    const bytes = body instanceof ArrayBuffer ? body : undefined;
    const type = bytes ? 'application/octet-stream' : 'application/json';
    const headers = { 'Content-Type': type, 'X-CSRF-Token': session?.csrf ?? '', 'X-ZUV-Fence': fence, ...more };
    const options = body && { method: 'POST', headers, body: bytes ?? JSON.stringify(body), keepalive };
    try {
      return await fetchJSON(url, options, limit);
    } catch (error) {
      const isCurrent = session !== undefined && state.session === session && state.generation === generation;
      if (isCurrent && marksOf(error).status === 401) onSignedOut();
      throw state.generation === generation ? error : Object.assign(error as Error, { isStale: true });
    }
  };
}
