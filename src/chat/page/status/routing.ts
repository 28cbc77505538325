// Progress reaches the chat that owns its request, and no other.
import { appModel, providerOf } from '../../../accounts/page/index.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import { numberOf, textOf } from '../../../base/json.ts';
import { type ChatPanel, convOf, hostOf } from '../../../conversations/page/panels/index.ts';
import type { ProgressEvent } from '../../../turns/records.ts';
import { houseFirst } from '../../progress/model-order.ts';
import { outside } from '../outside.ts';
import { noteCompaction } from './compaction.ts';
import { loadEstimates } from './percent.ts';

const MARKED_MAX = 200;

const progressByReq = new Map<string, ChatPanel>();
const firstTokenMarked = new Set<string>();

export function registerProgress(reqId: string, panel: ChatPanel): void {
  if (reqId && panel) progressByReq.set(reqId, panel);
}

export function clearProgress(reqId: string | null | undefined, panel: ChatPanel): void {
  if (reqId && progressByReq.get(reqId) === panel) progressByReq.delete(reqId);
}

const primaryFirstModels = (models: string[], primaryId: ModelId) => houseFirst(models, providerOf(primaryId));

export const refreshOverview = () => attempt(() => outside.managerView.scheduleRenderZuvBoard());

function markFirstToken(reqId: string): void {
  if (firstTokenMarked.has(reqId)) return;
  if (firstTokenMarked.size > MARKED_MAX) firstTokenMarked.clear();
  firstTokenMarked.add(reqId);
  attempt(() => outside.api.latenciaMarca(reqId, 'T7_primer_token'));
  requestAnimationFrame(() => attempt(() => outside.api.latenciaMarca(reqId, 'T8_pintado')));
}

/** Answers all the models of the turn so far. An empty list says that none did any work. */
function creditModels(panel: ChatPanel, named: string[]): string[] {
  const primary = panel._turnModel || panel.model || appModel();
  const before = named.length > 0 ? (panel._turnModelsSeen ?? []) : [];
  panel._turnModelsSeen = [...new Set([...before, ...primaryFirstModels(named.filter(textOf), primary)])];
  const models = primaryFirstModels([...panel._turnModelsSeen], primary);
  panel._lastModels = models.length > 0 ? models : null;
  const conv = convOf(panel.convId);
  if (conv) conv.lastModels = panel._lastModels;
  return models;
}

function routeProgress(event: ProgressEvent): void {
  const reqId = event?.reqId;
  if (!reqId) return;
  if (numberOf(event.tokens) > 0) markFirstToken(reqId);
  const panel = progressByReq.get(reqId);
  // A panel that has left this request may show another chat by now.
  if (!panel?.busy || panel.reqId !== reqId) return;

  panel._lastActivity = outside.clock.now();
  const summary = textOf(event.summary);
  if (summary) panel._lastStatus = summary;
  const models = Array.isArray(event.models) ? creditModels(panel, event.models) : undefined;
  if (summary || models) refreshOverview();

  hostOf(panel).showNews({ summary, models, waits: event.waits });
}

export function startProgress(): void {
  loadEstimates();
  outside.api.onProgress(routeProgress);
  outside.api.onCompacted((event) => noteCompaction(event?.convId));
}
