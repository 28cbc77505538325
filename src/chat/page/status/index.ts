export { STATUS_WORDS } from '../../progress/words.ts';
export { clearStatus, pintaPlan, showStatus } from './line.ts';
export { modelsStrOf, setStatusModels, setStatusSummary, statusMarkup } from './markup.ts';
export { showNews, showNewsIn } from './news.ts';
export { calibratePct, pctClear, pctKeyOf, pctNoteActivity } from './percent.ts';
export { type Rest, restOf, showRest } from './rest.ts';
export { clearProgress, primaryFirstModels, registerProgress, startProgress } from './routing.ts';
export { showStopping, startPctRun, startWordCycle, stopStatusTimers } from './timers.ts';
