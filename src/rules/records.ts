/** A law of the user's for every agent. Owner of every field: rules. */
export interface Rule {
  id: string;
  /** These two are for the user only. */
  title: string;
  desc: string;
  /** What agents obey. */
  text: string;
  enabled: boolean;
}
