import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { SkillPack } from '../skills/channels.ts';
import type { OwnerContext, SharedMessage } from './records.ts';

export interface ShareCreateRequest {
  email: string;
  title: string;
  messages: SharedMessage[];
  ctx?: OwnerContext | null;
  /** 32 hexadecimal digits. What is asked for again under the same ones is made once. */
  opId: string;
}

export interface SharePutRequest {
  shareId: string;
  title: string;
  messages: SharedMessage[];
  /** The revision that the sender last read. */
  baseRev: number;
  /** The owner's prompt and rules. Only the owner sends it. */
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
  /** The user's home folder, which is to be named to nobody. */
  home: string;
}

// A `share:` channel answers what the service said, unchecked; "http_" and a status is the client's own error.
declare module '../bridge/channels.ts' {
  interface Invokes {
    'share:service'(): ShareServiceState;
    'share:create'(request: ShareCreateRequest): Answer<ShareGranted>;
    /** The refusal "stale" carries the current revision. */
    'share:put'(request: SharePutRequest): Answer<{ rev: number }, { rev?: number }>;
    /** `known`: the chat's `standOf` when it was last read. Its texts do not come again while it is the same. */
    'share:get'(request: { shareId: string; known?: string }): Answer<SharedChat | { unchanged: true }>;
    'share:inbox'(): Answer<{ items: { shareId: string }[] }>;
    'share:ack'(request: { shareId: string }): Answer;
    'share:add'(request: { shareId: string; email: string }): Answer<ShareGranted>;
    'share:revoke'(request: { shareId: string }): Answer;
    'share:skill-send'(request: SkillPack & { email: string; opId: string }): Answer<{ to: string }>;
    'share:skill-inbox'(): Answer<{ items: SkillDelivery[] }>;
    'share:skill-ack'(request: { id: string }): Answer;
  }
}
