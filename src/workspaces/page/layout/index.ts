export { muestraEnPanel, ocultaDelPanel } from './dashboard.ts';
export { kbUiEnviaADisco } from './disk.ts';
export { cacheCurrentWs } from './mount.ts';
export { buildWsInBackground, openWorkspace } from './open.ts';
export { bootResumeAllWorkspaces } from './resume.ts';
export { guardaMetadatosWs, loadWorkspaces, persistWs } from './save.ts';
export { startLayout } from './start.ts';
