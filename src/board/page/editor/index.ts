export { kbAgentLabel, kbAgentsByRecency } from './agents.ts';
export { refreshEditor } from './fields.ts';
export { closeKbEditor, openKbEditor, openKbEditorSoloLectura, startEditor } from './open.ts';
export { choiceRow } from './picker.ts';
export { saveForGood } from './save.ts';
export { isEditing } from './state.ts';
export { kbInstantiateTemplate } from './templates.ts';
export { closeProjectsMenu, TEMPLATE } from './templates-menu.ts';
