export { renderZuvBoard, scheduleRenderZuvBoard, startOverview } from './board.ts';
