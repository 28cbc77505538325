export * from './models/index.ts';
export { doCodexOAuth, doOAuth, loginView, renderLoginForm, type SignInPorts, start } from './sign-in.ts';
