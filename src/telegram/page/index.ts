export { start, telegramView, tgReady } from './start.ts';
