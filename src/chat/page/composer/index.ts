export { renderAttachs } from './chips.ts';
export { addAttachment, handlePaste, isPasting, pasteState, pasteWithoutEvent, whyNotAttached } from './paste.ts';
export { abortMessage, followSendBtn, setPanelBusy } from './send-button.ts';
