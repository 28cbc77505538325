import type { Services } from '../../../base/main/services.ts';
import type { AgentProcesses, TurnFolders } from '../ports.ts';
import type { CleanHistory } from './history.ts';
import type { Journals, PurgeRecord } from './journals.ts';

/** What every stage works with. */
export interface Purger {
  services: Services;
  journals: Journals;
  turns: TurnFolders;
  agentProcesses: AgentProcesses;
  cleanHistory: CleanHistory;
  /** The data root, resolved. */
  root: string;
}

/** One run of the move stage. It changes `record`, and writes it before each step that depends on it. */
export interface Move extends Purger {
  folder: string;
  record: PurgeRecord;
  /** The name of the folder's trash entry, and the beginning of those of its transcripts. */
  stamp: string;
  /** The folders of the other workspaces; undefined when the caller names none, as the page does. */
  otros?: string[];
}

export const save = ({ journals, folder, record }: Move) => journals.put(folder, record);
