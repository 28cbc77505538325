export { closeWsMenu, openWsMenu, renderWsChips, startWsMenu, toggleWsMenu, wsMenuOrder } from './drop-down.ts';
export { filtraEspacios } from './filter.ts';
