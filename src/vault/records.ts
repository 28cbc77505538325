export interface VaultItem {
  /** The secret, by convention together with its access point. */
  data: string;
  /** Entries from before dates were kept have none. */
  updatedAt?: number;
  /** It came through a share, so another person may have written it. Without this it is what was last written here. */
  received?: true;
}

/** Project to entry name to item, in the order of insertion. Any text is a name, "__proto__" and "7" included. */
export type Vault = Map<string, Map<string, VaultItem>>;
