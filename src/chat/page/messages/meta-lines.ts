import type { ChatPanel } from '../../../conversations/page/panels/index.ts';
import { create } from '../../../ui/page/index.ts';
import { fmtWorked, metaText, skillsText } from '../../meta-text.ts';

function appendMeta(el: HTMLElement, text: string): void {
  if (text) el.append(create('div', { className: 'meta' }, text));
}

export function appendMetaLine(el: HTMLElement, worked?: string, tokens?: number): void {
  appendMeta(el, metaText(worked, tokens));
}

/** The worked time that the main process measured, without the wait for a slot and the machine's sleep. */
const workedMeta = (panel: ChatPanel) => fmtWorked(panel._trabajadoMs);

/** Answers the worked time as it is shown, for the reply's `worked`. */
export function appendWorkedTokenMeta(el: HTMLElement, panel: ChatPanel, tokens?: number): string {
  const worked = workedMeta(panel);
  appendMetaLine(el, worked, tokens);
  return worked;
}

export function appendSkillsMeta(el: HTMLElement, skills?: string[]): void {
  appendMeta(el, skillsText(skills));
}
