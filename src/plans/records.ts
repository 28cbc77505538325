/** What one progress directive says. A count that could not be read is NaN; such a report is never stored. */
export interface ProgressReport {
  hechos: number;
  total: number;
  titulo?: string;
  nota?: string;
}

/** The count of one task, as a card, a task message and a long plan all keep it. */
export interface CountingPlan {
  /** Units that the task asked for; never changes. */
  cuenta: number;
  /** Units of the whole task, 0 while unknown; only grows. */
  total: number;
  /** outcome: the last verified report. */
  completionReport?: ProgressReport;
}

/**
 * How far a long countable task has come; stored as `planLargo` of its conversation.
 * Owner: plans, whose functions answer a changed copy, unless a field names another.
 */
export interface LongPlan extends CountingPlan {
  /** Never empty; at most 120 characters. */
  titulo: string;
  /** Units counted as done; moves only with real actions and never back. */
  hechos: number;
  /** Where the agent says it stands; at most 160 characters. */
  nota: string;
  /** The start of the task that opened the plan; tells a repeated task from a new one. */
  origen: string;
  /** Attempts in a row that did not move the counter. */
  sinAvance: number;
  /** Extra attempts, at most 3, granted to claims that rose without actions. */
  sinAccion: number;
  /** The highest count claimed without actions since the counter last moved. */
  pedidoDicho: number;
  /** When it was made, advanced or attempted; closing leaves it alone. */
  at: number;
  /** A closed plan is neither pushed nor shown. */
  abierto: boolean;
  /** outcome: the user was told that the task stalled. A counted advance takes it back. */
  avisado?: boolean;
  /** turns: the card whose task opened the plan, and the card's execution at that time. */
  cardId?: string;
  executionId?: string | null;
}
