// In the browser version a turn that may have acted stays in the ledger of its server until all that came of it is
// stored. One that is never confirmed waits there for the user.
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { Web } from './parts.ts';
import type { RunnerPorts } from './ports.ts';

const UNPROVEN = 'No se pudo confirmar el resultado';
const BOARD_UNSAVED = 'No se pudo guardar el tablero';
const QUEUE_UNSAVED = 'No se pudo guardar la cola';
const UNCONFIRMED = 'El intento sigue sin confirmar';

export function createWeb({ api, chats, isWeb, isBoardOnDisk }: RunnerPorts): Web {
  async function webCompleteOutcome(host: ChatHost, reqId: string, message: ChatMessage | undefined): Promise<void> {
    if (!isWeb || message?._webExecutionId !== reqId) return;
    message._qid ??= `web-outcome:${reqId}`;
    if (!(await host.saveProven({ messages: [message] }))) throw new Error(UNPROVEN);
    if (!isBoardOnDisk()) throw new Error(BOARD_UNSAVED);
    if (![host, ...chats.all()].every((chat) => chat.saveQueue())) throw new Error(QUEUE_UNSAVED);
    if (!(await api.webExecutionComplete(reqId)).ok) throw new Error(UNCONFIRMED);
  }
  return { webExecutionBlocked: () => api.webExecutionBlocked(), webCompleteOutcome };
}
