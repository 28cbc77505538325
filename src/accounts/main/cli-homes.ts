// The folders in which the CLIs keep their sign-in, configuration and sessions.
import { join } from 'node:path';
import { baseSuscripciones, subscriptionProviderIsActive, subscriptionsFolder } from './turn-scope.ts';

/** The user's own. No run of the application uses it. */
export const userCodexHome = (home: string): string => join(home, '.codex');

/** The application's own, with its ChatGPT sign-in. */
export const codexHome = (profile: string): string => join(profile, 'zuv-codex');

/** The leased account's: inside a turn it lies in the turn's folder. */
export const subscriptionCodexHome = (profile: string): string => join(baseSuscripciones(profile), 'codex');

/** One folder for each leased account, so that its threads outlive the turn's folder. */
export const codexSesionesDir = (profile: string): string => join(subscriptionsFolder(profile), 'codex-sesiones');

export function activeCodexHome(profile: string): string {
  return subscriptionProviderIsActive('codex') ? subscriptionCodexHome(profile) : codexHome(profile);
}
