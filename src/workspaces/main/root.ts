import { join } from 'node:path';
import type { FoundRoot } from './lost.ts';

export interface DataRoot {
  /** The path of the data root. Null until the start has resolved it. Only a relaunch changes it. */
  zuvRootPath: string | null;
  /** The id that the root had when it was resolved, or empty. */
  rootId: string;
  /** Whether what lies there at the first meeting is the user's own, unless the profile's decisions say otherwise. */
  isOwn: boolean;
  /** The single skills folder. On the local platform the skills feature points it at the CLI's own. */
  zuvSkillsDir: string;
  convFile: string | null;
  vaultFile: string | null;
  attachmentsDir: string | null;
  /** The old root from which the page must rebase its stored paths, or empty. It stays for the whole run. */
  zuvRootMovedFrom: string;
  /** The old root still to be rebased inside the conversation file, or empty. See `clearConvMove`. */
  zuvRootMovedConv: string;
  /** The time of the export when the root is an export copy, which tells it from other copies. */
  exportedAt?: number;
  /** Whether its drive has stopped answering: whoever touched it would hang. */
  isSilent: boolean;
  /** The workspaces whose deletion had been cut short and went on at this start, until the user was told. */
  deletedAtStart: string[];
  /** Whether a backup has taken its place at this start, until the page was told. */
  wasPutBack: boolean;
}

/** Where the user's work lies. Filled by `resolveDataRoot`, before any channel exists. */
export const dataRoot: DataRoot = {
  zuvRootPath: null,
  rootId: '',
  isOwn: false,
  zuvSkillsDir: '',
  convFile: null,
  vaultFile: null,
  attachmentsDir: null,
  zuvRootMovedFrom: '',
  zuvRootMovedConv: '',
  isSilent: false,
  deletedAtStart: [],
  wasPutBack: false,
};

export interface RootPorts {
  /** Makes the root's skills folder and the CLI's link to it. Never throws. */
  ensureGlobalSkills(root: string): void;
  /** Rewrites the paths in the board and layout documents on disk. Copied documents get an identity of their own. */
  rebasa(from: string, to: string, copied?: boolean): { ok: boolean } | Promise<{ ok: boolean }>;
  /**
   * The first-run dialogs of the local platform. The folder that it answers is already adopted. `found`: what the root
   * that is not there may have become.
   */
  chooseLocalRoot(found?: FoundRoot[]): Promise<string>;
}

/** The application's own files in a data root. */
export function zuvPaths(root: string) {
  const data = join(root, '.zuv');
  return {
    data,
    vault: join(data, 'vault.enc'),
    conv: join(data, 'conversations.json'),
    attachments: join(data, 'attachments'),
    skills: join(data, 'skills'),
  };
}

export function placeRoot(root: string): void {
  const paths = zuvPaths(root);
  dataRoot.zuvRootPath = root;
  dataRoot.zuvSkillsDir = paths.skills;
  dataRoot.convFile = paths.conv;
  dataRoot.vaultFile = paths.vault;
  dataRoot.attachmentsDir = paths.attachments;
}
