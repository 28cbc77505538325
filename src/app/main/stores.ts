import { createBoardService } from '../../board/main/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createConversationStore } from '../../conversations/main/index.ts';
import type { ChatThreads } from '../../conversations/main/ports.ts';
import { createSecrets, createVault } from '../../vault/main/index.ts';
import { createWorkspacePurge, dataRoot, rootIsThere } from '../../workspaces/main/index.ts';
import type { TurnFolders } from '../../workspaces/main/ports.ts';
import { later } from '../later.ts';

export type Stores = ReturnType<typeof createStores>;

/** The keepers of the user's data, one of each. None touches the disk before it is asked to. */
export function createStores(context: MainContext, threads: ChatThreads, turnFolders: TurnFolders) {
  const board = createBoardService(context);
  const secrets = createSecrets(context, {
    vaultFile: () => dataRoot.vaultFile,
    rootIsThere: () => rootIsThere(context),
  });
  const chats = createConversationStore(context, { purgeFilter: board.purgeFilter, threads });
  return {
    board,
    chats,
    secrets,
    vault: createVault(context, secrets, { hasShares: later.hasVaultShares }),
    workspacePurge: createWorkspacePurge(context, turnFolders, { unlist: board.unlist, chatsSaved: chats.caughtUp }),
  };
}
