import { attempt } from '../../../base/answer.ts';
import { writeStored } from '../../../base/storage.ts';
import { kbNormalize } from '../../live/normalize.ts';
import type { SendResult, WriteIntent } from '../answer.ts';
import type { Saves, SendOptions, SessionCore } from '../ports.ts';

export function createSaves(core: SessionCore): Saves {
  const { api, clock, live, state, storage } = core;
  const textNow = () => JSON.stringify(live.KB);

  function take(text: string, answer: SendResult): SendResult {
    if (!answer.ok || answer.gen === undefined) return answer;
    state._kbUltimoEnviado = text;
    Object.assign(live.KB, { rev: answer.gen, docId: answer.docId });
    return answer;
  }

  function kbEnviaADisco(text: string, { intent, sync }: SendOptions = {}): SendResult {
    const request = {
      baseGen: live.KB.rev ?? 0,
      value: text,
      intent: intent === 'tick' ? ('' as const) : (intent ?? ''),
    };
    if (sync && api.kbSaveSync) return take(text, api.kbSaveSync(request) as SendResult);
    if (!api.kbSave) return { ok: true, sinApi: true };
    const promesa = api.kbSave(request).then((answer) => take(text, answer as SendResult));
    return { ok: true, pendiente: true, promesa };
  }

  function kbWriteNow(intent: WriteIntent | null = null, sync = false): never {
    const text = textNow();
    state._kbLastSaved = text;
    const cached = writeStored(storage, 'kanban', text);
    const answer = kbEnviaADisco(text, { intent, sync });
    return (sync ? answer : cached) as never;
  }

  function saveKanbanQuick(): void {
    state._kbWriteT ??= clock.after(0, () => {
      state._kbWriteT = null;
      kbWriteNow();
    });
  }

  return {
    saveKanban() {
      attempt(() => {
        live.KB = kbNormalize(live.KB, clock);
      });
      saveKanbanQuick();
      attempt(core.screen.syncEmbeds);
    },
    saveKanbanQuick,
    saveKanbanTyping: saveKanbanQuick,
    kbWriteNow,
    kbFlushDisk() {
      kbWriteNow('flush', true);
      core.flushLayout();
    },
    kbEnviaADisco,
    kbProgramaTick() {},
    cancelTick() {},
    isOnDisk: () => textNow() === state._kbUltimoEnviado,
    cacheBoard: (text) => void writeStored(storage, 'kanban', text),
  };
}
