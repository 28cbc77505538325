/** What a finished reply does and whether it counts, in the order in which a turn asks. */
export interface ReplyOutcome {
  readonly isJudged: boolean;
}
