// The page's side of every layout save: one timer, and sends that land only on the generation they were built on.
import { attempt, messageOf } from '../../base/answer.ts';
import type { LayoutSaveRequest } from '../stored.ts';
import { waits } from '../waits.ts';
import { readAnswer } from './answers.ts';
import type { Send, SendAnswer, SendMode, Writer } from './context.ts';
import { composeSend, textKeys } from './keys.ts';
import { isUntouchedDefault, keepPhoto } from './merge.ts';
import { knownGen, knownHash } from './mirror.ts';

function cancelTimer({ state }: Writer): void {
  state._kbUiT?.();
  state._kbUiT = null;
}

function armTimer({ clock, state }: Writer, ms: number, run: () => void): void {
  state._kbUiT = clock.after(ms, () => {
    state._kbUiT = null;
    run();
  });
}

/** Takes the disk's own layout for confirmed, when the page starts on it: nothing is written until it changes. */
function seedConfirmed({ start, state }: Writer): void {
  if (!start._kbUiElegidaEnDisco || !start._kbUiElegida) return;
  const { workspaces, activeWorkspace } = start._kbUiElegida;
  state._kbUiUltimo ??= JSON.stringify(textKeys({ workspaces, activeWorkspace }));
  start._kbUiElegidaEnDisco = false;
}

function requestOf(writer: Writer, { keys, docId }: Send): LayoutSaveRequest & { baseGen: number } {
  const { state } = writer;
  const baseGen = knownGen(writer);
  state._kbUiGenMax = Math.max(state._kbUiGenMax, baseGen);
  return { keys, baseGen, docId, minGen: state._kbUiGenMax, baseHash: knownHash(writer, baseGen) };
}

function followAnswer(writer: Writer, send: Send, base: number, answer: SendAnswer): SendAnswer {
  const next = readAnswer(writer, send, base, answer);
  if (next === 'repeat' || next === 'send-union') {
    const desdeCache = send.desdeCache && next === 'repeat';
    return sendLayout(writer, { sync: send.sync, desdeCache, _kbUiReintento: true });
  }
  if (next === 'retry') kbUiReintentoTarde(writer);
  return next === 'taken-back' ? { ...answer, sinCambios: true } : answer;
}

async function travel(writer: Writer, send: Send): Promise<void> {
  const request = requestOf(writer, send);
  let answer: SendAnswer | undefined;
  writer.state._kbUiEnVuelo++;
  try {
    answer = await writer.api.uiSave?.(request);
  } catch (failure) {
    answer = { ok: false, error: messageOf(failure) };
  }
  writer.state._kbUiEnVuelo--;
  followAnswer(writer, send, request.baseGen, answer ?? { ok: false });
}

/**
 * Looks at the disk in place of a save, while the page has no more than the default workspace because it could not read the
 * layout: that may yet be mended. Undefined when there is something to save, or to meet.
 */
function lookInstead(writer: Writer): SendAnswer | undefined {
  const { api, live, start } = writer;
  const { WORKSPACES } = live;
  if (!start._kbUiLecturaFallida || WORKSPACES.length === 0 || !WORKSPACES.every(isUntouchedDefault)) return undefined;
  const read = attempt(() => api.uiLoadSync?.());
  if (!read || (read.ok && read.value)) return undefined;
  if (read.ok) return { ok: true, sinCambios: true };
  kbUiReintentoTarde(writer);
  return { ok: false, pendiente: true };
}

function sendLayout(writer: Writer, mode: SendMode): SendAnswer {
  const { api, state } = writer;
  if (!api.uiSave) return { ok: true, sinApi: true };
  const found = mode.desdeCache ? undefined : lookInstead(writer);
  if (found) return found;
  seedConfirmed(writer);
  const send = composeSend(writer, mode);
  cancelTimer(writer);
  if (!mode.desdeCache && state._kbUiEnVuelo === 0 && JSON.stringify(send.keys) === state._kbUiUltimo) {
    return { ok: true, sinCambios: true };
  }
  if (mode.sync && api.uiSaveSync) {
    const request = requestOf(writer, send);
    return followAnswer(writer, send, request.baseGen, api.uiSaveSync(request));
  }
  armTimer(writer, waits.layoutDebounce, () => void travel(writer, send));
  return { ok: false, pendiente: true };
}

/** Has the layout written. With `sync` the page stands still until the store has answered. */
export function kbUiEnviaADisco(writer: Writer, sync = false, desdeCache = false): SendAnswer {
  return sendLayout(writer, { sync, desdeCache, _kbUiReintento: false });
}

export function kbUiReintentoTarde(writer: Writer): void {
  if (!writer.state._kbUiT) armTimer(writer, waits.layoutRetry, () => kbUiEnviaADisco(writer));
}

/** Takes to the disk what the choice of the layout left for it: the loser's photo, and a layout that is ahead. */
export function sendAtStart(writer: Writer): void {
  const { start } = writer;
  const { _kbUiDescartada: loser, _kbUiMigrar: ahead } = start;
  Object.assign(start, { _kbUiDescartada: null, _kbUiMigrar: false });
  if (loser) keepPhoto(writer, loser);
  if (ahead) kbUiEnviaADisco(writer, true, true);
}
