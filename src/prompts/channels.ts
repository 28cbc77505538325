import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';

/** "active" is what the folder's agents are told: its `PROMPT.md` or, while that says nothing, its `CLAUDE.md`. */
export type PromptKind = 'active' | 'saved';

export interface PromptEntry {
  name: string;
  desc: string;
  /** A short text, the path of a picture, or empty. */
  icon: string;
  file: string;
  kind: PromptKind;
}

export interface PromptAddress {
  /** The workspace folder; without one, the data root. */
  dir?: string | null;
  kind?: PromptKind;
  /** The bare name of a saved prompt's file. */
  file?: string | null;
}

export interface PromptSaveRequest extends PromptAddress {
  /** Names the file of a saved prompt that has no `file` yet. */
  name?: string;
  content: string;
  /** The text that the user began from. When somebody else has written another since, both are kept. */
  before?: string;
}

export interface PromptSaved {
  file: string;
  /** The file of the saved prompt that holds what somebody else had written. */
  kept?: string;
  /** The one that holds the user's own text instead. In a git repository, that of the others stays where it is. */
  keptOwn?: string;
}

declare module '../bridge/channels.ts' {
  interface Invokes {
    'prompts:list'(folder?: string | null): PromptEntry[];
    /** A prompt's text, empty for none. Null for one that cannot be read: shown as empty, it would be saved as that. */
    'prompt:read'(request: PromptAddress): string | null;
    'prompt:save'(request: PromptSaveRequest): Answer<PromptSaved & { kind: PromptKind }>;
    'ws-prompt:read'(folder?: string | null): { ok: true; text: string } | { ok: false; error?: string };
  }
}
