export { STATUS_WORDS } from '../../progress/words.ts';
export { clearStatus, pintaPlan, showStatus } from './line.ts';
export { setStatusSummary } from './markup.ts';
export { showNews } from './news.ts';
export { calibratePct, pctClear, pctKeyOf } from './percent.ts';
export { type Rest, restOf, showRest } from './rest.ts';
export { clearProgress, registerProgress, startProgress } from './routing.ts';
export { showStopping } from './timers.ts';
