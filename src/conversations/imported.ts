// Chats of other tools, as the main process reads them for the import.

import type { ChatMessage } from './records.ts';

export type ImportedMessage = Pick<ChatMessage, 'role' | 'content'>;

/** A Claude Code project that can be imported. */
export interface ProjectListing {
  /** The name of its folder among the transcripts; `import:run` asks by it. */
  folder: string;
  name: string;
  /** Its working folder; empty when no transcript names one. */
  cwd: string;
  sessions: number;
}

export interface ImportedSession {
  messages: ImportedMessage[];
  /** The title of its tab; empty when it had none. */
  title: string;
  /** 0 when unknown. */
  updatedAt: number;
}

export interface ImportedProject {
  name: string;
  cwd: string;
  sessions: ImportedSession[];
}

export interface CursorListing {
  id: string;
  name: string;
  /** The number of its messages. */
  msgs: number;
}

export interface CursorChat {
  id: string;
  name: string;
  /** 0 when unknown. */
  updatedAt: number;
  messages: ImportedMessage[];
}
