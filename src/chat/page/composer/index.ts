export { abortMessage, setPanelBusy } from './busy.ts';
export { renderAttachs } from './chips.ts';
export { addAttachment, handlePaste, pasteState } from './paste.ts';
