import type { CardFields } from '../records.ts';

export type WrittenField = Exclude<keyof CardFields, 'updatedAt'>;

/** What the user writes in a card, by the part in which it is merged: the fields of one part come from one writer. */
const PART_OF = {
  title: 'title',
  content: 'text',
  images: 'text',
  priority: 'priority',
  model: 'model',
  agentConvId: 'agent',
  agentTitle: 'agent',
  workspaceId: 'agent',
  workspaceName: 'agent',
} as const satisfies Record<WrittenField, string>;

export type WrittenPart = (typeof PART_OF)[WrittenField];

export const WRITTEN_FIELDS = Object.keys(PART_OF) as WrittenField[];

export const WRITTEN_PARTS = [...new Set(Object.values(PART_OF))];

export const fieldsOf = (part: WrittenPart) => WRITTEN_FIELDS.filter((field) => PART_OF[field] === part);
