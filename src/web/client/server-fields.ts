// What the fields at the server hold, as far as this tab has sent it or was told.
import type { CommandResult } from '../records.ts';
import { type FieldText, withoutSent } from './input/typed.ts';
import type { Parts } from './parts.ts';
import type { InputData } from './queue.ts';
import { editorVersions } from './view.ts';

export function createServerFields(parts: Parts) {
  const { view } = parts;
  const { texts } = view;
  /** What these fields held before, should the last text not have arrived. */
  const textsBefore = new Map<string, string | undefined>();
  /** Texts that are gone at the server, while an input method is at work in their fields. */
  let late: { node: string; before: string; value: string }[] = [];

  const hasSent = (node: string, text: string) => texts.get(node) === text || textsBefore.get(node) === text;

  /** Forgets the texts of fields that the page no longer has. A tab may live for weeks. */
  function forgetGone(): void {
    for (const known of [texts, textsBefore]) {
      for (const node of known.keys()) if (!view.nodes.has(node)) known.delete(node);
    }
  }

  function cutField(node: string, before: string, value: string): void {
    const field = view.nodes.get(node);
    if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
    const { selectionStart, selectionEnd } = field;
    const hasCaret = selectionStart !== null && selectionEnd !== null;
    const end = field.value.length;
    const caret = hasCaret ? { selectionStart, selectionEnd } : { selectionStart: end, selectionEnd: end };
    const next = withoutSent({ value: field.value, ...caret }, before, value);
    if (field.value === next.value) return;
    field.value = next.value;
    if (hasCaret && document.activeElement === field) field.setSelectionRange(next.selectionStart, next.selectionEnd);
  }

  function versionOf(node: string): number | undefined {
    const element = view.nodes.get(node);
    return element instanceof Element ? editorVersions.get(element) : undefined;
  }

  return {
    /** Whether the server has this text in the field from here. */
    hasSent,

    /** Notes a text that leaves for its field. */
    noteSent(node: string, value: string): void {
      forgetGone();
      textsBefore.set(node, texts.get(node));
      texts.set(node, value);
    },

    /** Notes what the last state has for a field that is being edited, if that was sent from here. */
    noteShown(node: string, value: string): void {
      if (hasSent(node, value)) texts.set(node, value);
      else texts.delete(node);
    },

    /** Forgets a text that was refused. */
    drop: (node: string) => void texts.delete(node),

    /**
     * Takes a text that was sent out of its field, as the server has done. What the user has typed since stays, there
     * and in the inputs that wait.
     */
    cutSent(
      { node, value }: NonNullable<CommandResult['edited']>,
      waiting: readonly { node: string; data: InputData | (() => InputData) }[],
    ): void {
      const before = texts.get(node);
      texts.set(node, value);
      if (before === undefined || before === value) return;
      for (const { node: target, data } of waiting) {
        if (target !== node || typeof data !== 'object' || typeof data.value !== 'string') continue;
        const end = data.value.length;
        const text = { selectionStart: end, selectionEnd: end, ...data } as FieldText;
        Object.assign(data, withoutSent(text, before, value));
      }
      if (parts.edits.isComposing()) late.push({ node, before, value });
      else cutField(node, before, value);
    },

    /** Does what has waited for the end of an input method's work. */
    catchUp(): void {
      for (const { node, before, value } of late) cutField(node, before, value);
      late = [];
    },

    /** The version of a rich field's content; undefined for any other. */
    versionOf,

    /** Notes the version that an edit of `version` has become, unless the view has a newer state by now. */
    keepVersion({ node, version }: { node: string; version?: number }, known: unknown): void {
      if (version === undefined || versionOf(node) !== version || typeof known !== 'number') return;
      editorVersions.set(view.nodes.get(node) as Element, known);
    },

    forget(): void {
      texts.clear();
      textsBefore.clear();
      late = [];
    },
  };
}
