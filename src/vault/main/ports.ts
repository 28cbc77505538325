import type { ChildProcess, SpawnOptions } from 'node:child_process';

export interface SecretsPorts {
  /** The path of `vault.enc`; null until the data root is known. */
  vaultFile(): string | null;
  /** False while the data root is away, as with a pulled drive. */
  rootIsThere(): boolean;
  /** The text of a store that an old version encrypted through the system's keychain. Absent without a keychain. */
  decryptLegacy?(blob: Buffer): string;
}

/** What the service for sharing said, unchecked; or the client's own error, "http_0" when no answer came. */
export type ShareAnswer = { ok: boolean; error?: string } & Record<string, unknown>;

/** The user's account at the service. */
export interface ShareAccount {
  /** The address as it was set: compare it trimmed and in lower case. */
  email: string;
  uid: string;
}

/** The service through which users share. */
export interface ShareService {
  /** Asks the service, and never rejects. Unless told, an answer may have 8 MiB and the time that its route needs. */
  shareCall(path: string, body?: object, maxBytes?: number, timeoutMs?: number): Promise<ShareAnswer>;
  /** Null while this installation names no service or no account there: then nothing is asked, made or planned. */
  account: ShareAccount | null;
}

export interface CommandPorts {
  /** The data root; null until it is known. */
  dataRoot(): string | null;
  /** The tracked children, which end with the application. */
  processes: {
    spawn(command: string, args: string[], options: SpawnOptions): ChildProcess;
    /** KILL for the child's group. */
    killTree(child: ChildProcess): void;
  };
  /** Has a run end with the stop of its turn, and with the application. */
  registerRun(key: string, run: { kill(): void }): void;
  removeRun(key: string, run: { kill(): void }): void;
}
