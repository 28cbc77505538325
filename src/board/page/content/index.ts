export { kbCardAttachments } from './attachments.ts';
export { caretToEdge, deleteNode, kbSeguirCaret, select } from './caret.ts';
export { kbEditorCopy } from './copy.ts';
export { kbFilePaths, kbImagesOf, kbImagesOfEl } from './files.ts';
export { kbEditorDrop, kbEditorPaste, type PasteTarget } from './paste.ts';
export { kbHydrateImages, selectedImage } from './pictures.ts';
export { cutIntoPortions, layOutAtCaret } from './portions.ts';
export { kbSerializedContent, withoutScripts } from './stored.ts';
export { kbText } from './text.ts';
