// The layout writer, tied to this page.
import { startState, workspaceState } from '../../../conversations/page/index.ts';
import { holdNews, showSentence } from '../../../ui/page/index.ts';
import { waits } from '../../waits.ts';
import type { SendAnswer, Writer } from '../../writer/context.ts';
import * as send from '../../writer/send.ts';
import { createWriterState } from '../../writer-state.ts';
import { outside } from '../outside.ts';

const writerState = createWriterState();

/** Shows a list that came from the disk. Given at the start, because it lays the screen out anew. */
let listReplaced: Writer['listReplaced'];

export function followReplacements(follow: typeof listReplaced): void {
  listReplaced = follow;
}

export function pageWriter(): Writer {
  const { api, storage, clock } = outside;
  const states = { state: writerState, start: startState, live: workspaceState };
  const showNews = (text: string) => void holdNews(clock, text, waits.copyNotice, () => {});
  return { api, storage, clock, ...states, showToast: showSentence, showNews, listReplaced };
}

/** Has the layout written. With `sync`, it is safe when the answer has `ok` or `sinCambios`. */
export const kbUiEnviaADisco = (sync = false): SendAnswer => send.kbUiEnviaADisco(pageWriter(), sync);
