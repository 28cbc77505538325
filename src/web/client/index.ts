// The entry of client.js, which the server hands to every browser.
import { createAhead } from './ahead.ts';
import { createAuthView } from './auth-view.ts';
import { createConnection, syncVisibility } from './connection.ts';
import { createControl } from './control.ts';
import { createDelivery, type ReceiptAnswer, tabReceipts } from './delivery.ts';
import { createDrafts } from './drafts.ts';
import { createEdits } from './edits.ts';
import { forwardKeys } from './input/keys.ts';
import { tellLongPress } from './input/long-press.ts';
import { forwardPointer } from './input/pointer.ts';
import { forwardText } from './input/text.ts';
import { forwardTransfers } from './input/transfers.ts';
import { createNative } from './native/index.ts';
import type { Parts } from './parts.ts';
import { copySelectedImage } from './pictures.ts';
import { createQueue } from './queue.ts';
import { createRequest, fetchJSON } from './requests.ts';
import { showSignIn } from './sign-in.ts';
import { createState, marksOf } from './state.ts';
import { createTools } from './tools.ts';
import { createUploads } from './uploads.ts';
import { createView } from './view.ts';

const EXPIRED = 'Tu sesión ha caducado. Vuelve a entrar.';
const NOT_LEFT = 'No se pudo confirmar la salida del servidor. Recupera la conexión y vuelve a intentarlo.';

function start(host: HTMLElement): void {
  const state = createState();
  const parts = { state, host, view: createView(host, syncVisibility) } as Parts;
  parts.request = createRequest(state, () => showSignIn(parts, EXPIRED, true));
  parts.delivery = createDelivery(tabReceipts, async ({ client, id }) => {
    const { generation } = state;
    const answer = await parts.request<ReceiptAnswer>('/receipt', { client, id });
    if (state.generation === generation) {
      state.fence = answer.fence;
      state.controlVersion = Math.max(state.controlVersion, answer.controlVersion);
    }
    return answer;
  });

  async function signOut(): Promise<void> {
    const leaving = parts.request('/logout', {}).then(
      () => '',
      // A session that has ended by itself is left too.
      (error) => (marksOf(error).status === 401 ? '' : NOT_LEFT),
    );
    parts.connection.teardown();
    parts.drafts.signOut();
    const { generation } = state;
    parts.tools.notice('Cerrando sesión…');
    const message = await leaving;
    if (state.generation === generation) showSignIn(parts, message);
  }

  parts.native = createNative(parts);
  parts.tools = createTools(parts, () => void signOut());
  parts.queue = createQueue(parts);
  parts.edits = createEdits(parts);
  parts.drafts = createDrafts(parts);
  parts.ahead = createAhead(parts);
  parts.uploads = createUploads(parts);
  parts.control = createControl(parts);
  parts.connection = createConnection(parts);
  parts.gestures = forwardPointer(parts);
  tellLongPress(host);
  forwardText(parts);
  forwardKeys(parts);
  forwardTransfers(parts);
  parts.drafts.start(() => showSignIn(parts));
  parts.control.start();
  host.setAttribute('aria-busy', 'true');
  for (const type of ['focus', 'blur'] as const) window.addEventListener(type, syncVisibility);
  document.addEventListener('visibilitychange', syncVisibility);
  syncVisibility();

  parts.connection.connect().catch((error) => marksOf(error).isStale || showSignIn(parts));
}

const ZUVWebClient = { createView, createDelivery, createAuthView, copySelectedImage, fetchJSON };
Object.assign(globalThis, { ZUVWebClient });

const host = document.getElementById('web-root');
if (host && /^https?:$/.test(location.protocol)) start(host);
