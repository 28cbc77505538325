export interface VaultItem {
  /** The secret, by convention together with its access point. */
  data: string;
  /** When it was last changed. Entries from before dates were kept have none. */
  updatedAt?: number;
  /** Set when it came through a share, so that another person may have written it. */
  received?: true;
  /** Of a value that was lost: where it lay, and from when on its time there counts. */
  keptOf?: string;
  keptAt?: number;
  /** The person with whom it was shared when it was lost, until the user has been told. */
  lostWith?: string;
}

/** Project to entry name to item, in the order of insertion. Any text is a name, "__proto__" and "7" included. */
export type Vault = Map<string, Map<string, VaultItem>>;
