import { createQueue } from '../../../base/queue.ts';
import type { BoxView } from '../../surface-messages.ts';
import type { Dialogs, FolderOptions, MessageOptions } from '../../surfaces.ts';
import type { SurfaceHost } from '../host.ts';
import { createStage } from './dialog-stage.ts';
import { pickFromList } from './folder-list.ts';
import { remember } from './history.ts';
import type { Worlds } from './worlds.ts';

export type AskedDialog =
  | ({ kind: 'message' } & MessageOptions)
  | { kind: 'error'; title: string; message: string }
  | ({ kind: 'folder' } & FolderOptions);

/** A button's index, a folder's path, or null to dismiss. */
export type DialogAnswer = number | string | null;

export interface DialogControl {
  /** Each call answers one dialog that is asked later, error boxes included; that dialog shows nothing. */
  answerNextDialog(answer: DialogAnswer): void;
  dialogs(): AskedDialog[];
}

const LONGEST_TEXT = 20_000;

export function createDialogs(host: SurfaceHost, worlds: Worlds): { dialogs: Dialogs; control: DialogControl } {
  const stage = createStage(host, worlds);
  const history: AskedDialog[] = [];
  const scripted: DialogAnswer[] = [];
  const inTurn = createQueue();

  async function ask(asked: AskedDialog, show: () => Promise<DialogAnswer>): Promise<DialogAnswer> {
    remember(history, asked);
    if (scripted.length > 0) return scripted.shift() ?? null;
    if (!host.hasDisplay) return null;
    return inTurn(show);
  }

  function showBox(box: BoxView): Promise<number | null> {
    const view = { ...box, message: box.message.slice(0, LONGEST_TEXT), detail: box.detail.slice(0, LONGEST_TEXT) };
    return new Promise((answer) => {
      const dialog = stage(view, (reply) => {
        dialog.close();
        answer(reply.step === 'button' ? reply.index : null);
      });
    });
  }

  return {
    dialogs: {
      async message(options) {
        const { title, message, detail = '', buttons, defaultId = 0, cancelId } = options;
        const show = () => showBox({ type: 'message', title, message, detail, buttons, defaultId });
        const answer = await ask({ kind: 'message', ...options }, show);
        return typeof answer === 'number' ? answer : cancelId;
      },
      async error(title, message) {
        const show = () => showBox({ type: 'error', title, message, detail: '', buttons: ['OK'], defaultId: 0 });
        // Without a press of its button nobody may have seen it: no display, or no browser to draw it.
        if ((await ask({ kind: 'error', title, message }, show)) === null) console.error(`${title}: ${message}`);
      },
      async pickFolder(options) {
        const answer = await ask({ kind: 'folder', ...options }, () => pickFromList(host.services, stage, options));
        return typeof answer === 'string' ? answer : null;
      },
    },
    control: {
      answerNextDialog: (answer) => void scripted.push(answer),
      dialogs: () => [...history],
    },
  };
}
