import type { CardSnapshot } from '../../../conversations/card-fields.ts';

/** Whether a card or a template is open, and not only to be read. */
export const isEditing = () => false;

export function refreshEditor(): void {}

export function openKbEditor(_cardId: string): void {}

/** `esHtml`: the content is a card's, else plain text. */
export function openKbEditorSoloLectura(_record: Partial<CardSnapshot> | null | undefined, _esHtml: boolean): void {}

export function kbInstantiateTemplate(_templateId: string, _colId: string | null): void {}

export function closeProjectsMenu(): void {}

export function startEditor(): void {}
