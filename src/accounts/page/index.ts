export { chatgptLogin, claudeConnect } from './connect.ts';
export * from './models/index.ts';
export type { SignInPorts } from './outside.ts';
export { refreshRail, startRail } from './rail/index.ts';
export { doCodexOAuth, doOAuth, loginView, renderLoginForm } from './sign-in.ts';
export { start } from './start.ts';
