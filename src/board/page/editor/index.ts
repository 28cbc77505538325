export { kbAgentLabel, kbAgentsByRecency } from './agents.ts';
export { refreshEditor } from './fields.ts';
export { closeKbEditor, openKbEditor, openKbEditorSoloLectura, openKbTplEditor, startEditor } from './open.ts';
export { kbAutosaveNow } from './save.ts';
export { editorState, isEditing } from './state.ts';
export { kbInstantiateTemplate } from './templates.ts';
export { closeProjectsMenu, TEMPLATE } from './templates-menu.ts';
