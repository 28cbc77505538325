export const waits = {
  /** After a failed write, so that a disk with room again gets the chats without waiting for the next save. */
  writeAgain: 30_000,
  /** After which a quit no longer counts on a write, and keeps what is unsaved in the profile. */
  hangingWrite: 4_000,
  /** A version that returns sooner after it was overruled is wanted by another writer. */
  insisting: 60_000,
  /** Between two looks for what another program has written, or for a drive that is away. */
  lookAgain: 4_000,
  /** Such a notice comes only once, so it stays longer than other toasts. */
  storeNotice: 12_000,
  /** Why something that the user asked for was not done takes longer to read than other toasts. */
  refusalNotice: 6_000,
  /** How an import or an export ended, for a user who may have looked away meanwhile. */
  transferNotice: 8_000,
  /** Between opening a workspace and showing a chat in it, while its own chats load. */
  workspaceSettles: 350,
  /** Between showing a chat that a search found and finding the text in it; again and again while the chat loads. */
  beforeFind: 350,
  /** Between two looks at a busy chat that another program has continued. */
  catchUp: 1000,
  /** From a change in a composer to the save of all drafts, and how long that may wait for a moment without work. */
  saveDrafts: 500,
  saveDraftsAtMost: 250,
  /** How long a chat's scroll bar stays after its last move. */
  scrollBar: 700,
  /** As long as the animation of `panel-spotlight`. */
  spotlight: 1800,
  /** From a load to the start of its queue; the resume of a cut task comes sooner. */
  drainAfterLoad: 1500,
  /** The longest that a restored queue waits until the cards have found their lines. */
  lineCheck: 120_000,
  /** The longest that a chat which was just opened is held at its end while its content grows. */
  keepPinned: 4000,
  /** Between two looks whether a chat in page storage has grown long. After one that was in vain, twice as long each time. */
  longChat: 20_000,
  longChatAtMost: 3_600_000,
  /** Between two parts that leave such a chat. */
  betweenParts: 500,
};
