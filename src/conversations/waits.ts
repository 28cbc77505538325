export const waits = {
  /** From a failed write to the next try: a disk with room again gets the chats without another save. */
  writeAgain: 30_000,
  /** How long a quit waits for a write, before it keeps what is unsaved in the profile. */
  hangingWrite: 4_000,
  /** How soon a version must return after it was overruled to count as another writer's will. */
  insisting: 60_000,
  /** From one look for what another program has written, or for a drive that is away, to the next. */
  lookAgain: 4_000,
  /** How long a notice of the store stays: longer than other toasts, for it comes only once. */
  storeNotice: 12_000,
  /** How long a refusal stays: why something was not done takes longer to read than other toasts. */
  refusalNotice: 6_000,
  /** How long the outcome of an import or an export stays, for a user who may have looked away meanwhile. */
  transferNotice: 8_000,
  /** From opening a workspace to showing a chat in it, while its own chats load. */
  workspaceSettles: 350,
  /** From showing a chat that a search found to finding the text in it; again and again while the chat loads. */
  beforeFind: 350,
  /** From one look at a busy chat that another program has continued to the next. */
  catchUp: 1000,
  /** From a change in a composer to the save of all drafts, and how long that may wait for a moment without work. */
  saveDrafts: 500,
  saveDraftsAtMost: 250,
  /** How long a chat's scroll bar stays after its last move. */
  scrollBar: 700,
  /** How long a panel is highlighted: as long as the animation of `panel-spotlight`. */
  spotlight: 1800,
  /** From a load to the start of its queue; the resume of a cut task comes sooner. */
  drainAfterLoad: 1500,
  /** The longest that a restored queue waits until the cards have found their lines. */
  lineCheck: 120_000,
  /** The longest that a chat which was just opened is held at its end while its content grows. */
  keepPinned: 4000,
  /** From one look at the length of chats in page storage to the next. After a vain one, twice as long each time. */
  longChat: 20_000,
  longChatAtMost: 3_600_000,
  /** From one part that leaves such a chat to the next. */
  betweenParts: 500,
};
