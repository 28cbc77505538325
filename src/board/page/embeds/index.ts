export { kbEmbedEl, kbSyncEmbeds, openEmbedsIn, redrawPurged } from './embed.ts';
export { refreshKbAgentPills } from './repaint.ts';
export { sanitizeCardHtml } from './sanitize.ts';
export { kbSnapOf } from './source.ts';
export { parseKbTaskText } from './task-text.ts';
