/** What a workspace purge needs of the turn engine. */
export interface TurnFolders {
  /** Request id to working folder, of the turns that run and of those that have ended. */
  folders(): ReadonlyMap<string, string>;
  isLive(reqId: string): boolean;
  /** Only asks: the turn has ended when `isLive` says so. */
  abort(reqId: string, reason: string): void;
}
