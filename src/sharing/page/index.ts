export { bootPorts, shareView, start } from './start.ts';
