/** A file that goes with a message. */
export interface Attachment {
  name: string;
  /** Absolute; a copy in the attachments folder, never the user's own file. */
  path: string;
}
