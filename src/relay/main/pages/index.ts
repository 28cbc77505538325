// What the main process does for the pages of the web server: notes and flows.
export { createCitations } from './citations.ts';
export { registerFlowMaker } from './flow-maker/index.ts';
