import { messageOf } from '../../../base/answer.ts';
import { randomBase36 } from '../../../base/ids.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { captureTurnOwnership } from '../../../outcome/ownership.ts';
import { FOLDER_GONE } from '../../folder-gone.ts';
import type { TurnAnswer } from '../../records.ts';
import type { Parts, Runs } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createRuns(ports: RunnerPorts, parts: Parts): Runs {
  const { clock, chats, models } = ports;

  async function request(host: ChatHost, reqId: string): Promise<TurnAnswer> {
    const { panel } = host;
    const model = host.takeModel();
    if (!model) await models.appModelSettled();
    if (!(await chats.hasRunFolder(host))) return { ok: false, error: FOLDER_GONE };
    panel._turnModel = model ?? models.appModel();
    return ports.requestTurn({
      messages: host.history(),
      reqId,
      cwd: host.folder(),
      model: panel._turnModel,
      convId: host.keys().turn ?? `panel:${reqId}`,
      t0: clock.now(),
      modelPinned: Boolean(model),
    });
  }

  async function run(host: ChatHost, isAutomatic: boolean): Promise<void> {
    const { panel } = host;
    const reqId = randomBase36(11);
    const generation = (panel._turnGen ?? 0) + 1;
    Object.assign(panel, { reqId, _turnGen: generation, _turnModelsSeen: [], _lastModels: null });
    const owns = captureTurnOwnership(host, parts.stops);
    host.setBusy(true);
    host.showStatus(reqId, host.history().at(-1)?.content ?? '');
    ports.showWorking(true);
    const answer = await request(host, reqId).catch((error) => ({ ok: false as const, error: messageOf(error) }));
    host.clearProgress(reqId);
    ports.showWorking(chats.all().some((chat) => chat.panel.busy && chat.panel.reqId !== reqId));
    if (!owns()) return;
    host.clearStatus();
    host.setBusy(false);
    const chatKey = host.keys().turn;
    const turn = { host, reqId, chatKey, generation, isAutomatic, isNudged: false, owns, actions: [] };
    await (answer.ok ? parts.replies.finalize(turn, answer) : parts.failures.handle(turn, answer));
  }

  return {
    start(host, { automatic }) {
      const { panel } = host;
      if (panel.busy || panel._disposed || panel._hydrating || panel._cargandoConv || panel._layoutConvId) return;
      void run(host, automatic);
    },
    takeUp() {},
    finalizing: () => 0,
    countEnded() {},
  };
}
