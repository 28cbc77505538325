export const waits = {
  /** Both notices come once the first view stands, so that they are seen. */
  restoredNotice: 1500,
  movedNotice: 1200,
  /** How long a sentence about a folder that was refused, or not saved, stays. */
  folderNotice: 4000,
  /** Why a workspace or its folder was not deleted takes longer to read than other toasts. */
  deletionNotice: 8000,
  /** Workspaces that join within this time share a question; one that finds no place is put this much later. */
  newcomers: 1000,
  pauseInUse: 3000,
  /** How long the main process looks for what one of them has brought. */
  newcomerLook: 5000,
  /** Until the next look at those whose folder is away, and the next try to store a no. */
  newcomersAway: 60_000,
  /** How often the main process looks whether the data root is there, and after how long a look counts as hanging. */
  rootLook: 3000,
  rootSilence: 15_000,
  /** Changes of the layout travel together; one that could not be saved is tried again. */
  layoutDebounce: 800,
  layoutRetry: 15_000,
  /** A purge looks this often whether the folder's turns, and then its processes, have ended. */
  turnsStop: 500,
  processesEnd: 300,
  afterKill: 500,
  /** Until the disk hygiene looks again whether the agents have finished. */
  hygienePostponed: 600_000,
};
