import type { Neighbours } from '../../../conversations/page/index.ts';

type BoardView = Neighbours['board'];

export const kbSnapOf: BoardView['kbSnapOf'] = () => null;

export const parseKbTaskText: BoardView['parseKbTaskText'] = () => null;

export const kbEmbedEl: BoardView['kbEmbedEl'] = () => null;

export function kbSyncEmbeds(): void {}

export function redrawPurged(_ids: ReadonlySet<string>): void {}

export function refreshKbAgentPills(): void {}
