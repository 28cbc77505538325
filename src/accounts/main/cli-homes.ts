// The folders in which the CLIs keep their sign-in, configuration and sessions.
import { join } from 'node:path';
import { baseSuscripciones, subscriptionProviderIsActive, subscriptionsFolder } from './turn-scope.ts';

/** The user's own Codex home. No run of the application uses it. */
export const userCodexHome = (home: string): string => join(home, '.codex');

/** The application's own Codex home, with its ChatGPT sign-in. */
export const codexHome = (profile: string): string => join(profile, 'zuv-codex');

/** The leased account's Codex home: inside a turn it lies in the turn's folder. */
export const subscriptionCodexHome = (profile: string): string => join(baseSuscripciones(profile), 'codex');

/** The sessions of leased accounts: one folder for each, so that its threads outlive the turn's folder. */
export const codexSesionesDir = (profile: string): string => join(subscriptionsFolder(profile), 'codex-sesiones');

export function activeCodexHome(profile: string): string {
  return subscriptionProviderIsActive('codex') ? subscriptionCodexHome(profile) : codexHome(profile);
}
