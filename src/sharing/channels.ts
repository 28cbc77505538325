import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { OwnerContext, SharedMessage } from './records.ts';

export interface ShareCreateRequest {
  email: string;
  title: string;
  messages: SharedMessage[];
  ctx?: OwnerContext | null;
}

export interface SharePutRequest {
  shareId: string;
  title: string;
  messages: SharedMessage[];
  /** The revision that the sender last read. */
  baseRev: number;
  /** Only the owner sends it. */
  ctx?: OwnerContext | null;
}

export interface SharedChat {
  title: string;
  messages: SharedMessage[];
  /** E-mail addresses. */
  members: string[];
  rev: number;
  ctx?: OwnerContext | null;
}

export interface ShareGranted {
  shareId: string;
  /** The recipient's address as the service knows it. */
  to: string;
}

export interface SkillPackFile {
  /** The path inside the skill's folder, with "/". */
  p: string;
  /** The content, as text. */
  c: string;
}

export interface SkillPack {
  name: string;
  files: SkillPackFile[];
}

export interface SkillDelivery extends SkillPack {
  id: string;
  fromEmail: string;
}

/** The service for sharing, as the user may see it. */
export interface ShareServiceState {
  /** Its name in texts: its host. Empty when this installation names no service. */
  name: string;
  /** The sentence that says which setting is missing; empty when nothing is. */
  missing: string;
  /** The user's own address there. */
  email: string;
}

// A `share:` channel answers what the service said, unchecked; "http_" and a status is the client's own error.
declare module '../bridge/channels.ts' {
  interface Invokes {
    'share:service'(): ShareServiceState;
    'share:create'(request: ShareCreateRequest): Answer<ShareGranted>;
    /** The refusal "stale" carries the current revision. */
    'share:put'(request: SharePutRequest): Answer<{ rev: number }, { rev?: number }>;
    'share:get'(request: { shareId: string }): Answer<SharedChat>;
    'share:inbox'(): Answer<{ items: { shareId: string }[] }>;
    'share:ack'(request: { shareId: string }): Answer;
    'share:add'(request: { shareId: string; email: string }): Answer<ShareGranted>;
    'share:revoke'(request: { shareId: string }): Answer;
    'share:skill-send'(request: SkillPack & { email: string }): Answer<{ to: string }>;
    'share:skill-inbox'(): Answer<{ items: SkillDelivery[] }>;
    'share:skill-ack'(request: { id: string }): Answer;
    /** `skillDir` is the skill's folder name; `dir` is ignored. */
    'skills:pack'(request: { dir?: string | null; skillDir: string }): Answer<SkillPack>;
    /** Answers the name of the new folder: an existing skill is never overwritten. */
    'skills:install'(request: SkillPack): Answer<{ dir: string }>;
  }
}
