/*
 * Shows a panel's attachments as chips that open or remove them. The panel's own list is the
 * source: whoever changes it calls renderAttachs afterwards, as a chip's remove button does, and
 * the row is put together anew from kept and new elements.
 */
import { type ChatPanel, noteDraft } from '../../../conversations/page/panels/index.ts';
import { create, setShown } from '../../../ui/page/index.ts';
import { isImageName } from '../../image-names.ts';
import type { Attachment } from '../../records.ts';
import { openAttachment, thumbnailOf } from '../messages/attachments.ts';

/** The chips on screen. One that stays is not built again: its picture would be read again, and may be megabytes. */
const drawn = new WeakMap<ChatPanel, Map<Attachment, HTMLElement>>();

function chipOf(panel: ChatPanel, attachment: Attachment): HTMLElement {
  const { name } = attachment;
  const isImage = isImageName(name);
  const clip = isImage ? [] : [create('span', { className: 'glyph glyph-clip' }, '📎 ')];
  const open = () => void openAttachment(attachment);
  function remove(): void {
    // Looked up at the click, as earlier removals shift the positions, and by object, as two files
    // may share a name. Without the check, -1 would make `splice` remove the last attachment.
    const index = panel.attachments.indexOf(attachment);
    if (index >= 0) panel.attachments.splice(index, 1);
    renderAttachs(panel);
  }
  return create(
    'div',
    { className: 'attach-chip' },
    ...(isImage ? [Object.assign(thumbnailOf(attachment), { title: name, onclick: open })] : []),
    create('button', { className: 'attach-name', title: name, onclick: open }, ...clip, create('span', {}, name)),
    create('button', { className: 'attach-remove', ariaLabel: `Quitar ${name}`, onclick: remove }, '×'),
  );
}

export function renderAttachs(panel: ChatPanel): void {
  const { attachs, attachments, input } = panel;
  const before = drawn.get(panel);
  // Building the map afresh also drops the chips of attachments that are gone.
  const chips = new Map(attachments.map((one) => [one, before?.get(one) ?? chipOf(panel, one)]));
  // Has to be read before the children are replaced, because an element taken out of the document
  // loses its focus, even if it is put back at once.
  const focused = attachs.querySelector<HTMLElement>(':focus');
  drawn.set(panel, chips);
  attachs.replaceChildren(...chips.values());
  setShown(attachs, chips.size > 0);
  // The button of a removed chip is no longer in the document, so the text field takes over the
  // focus.
  if (focused) (focused.isConnected ? focused : input).focus();
  noteDraft();
}
