/*
 * Builds the services that keep the user's data and hands each the others it depends on. The order
 * of creation follows these dependencies: the secrets come before the vault, the vault and its
 * files before the share keys, and the keys before the vault's shares. The board and the chats
 * come before the workspace purge, which uses both.
 */
import { startedByAgents } from '../../agents/main/processes/marked.ts';
import { createBoardService } from '../../board/main/index.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { createConversationStore } from '../../conversations/main/index.ts';
import type { ChatThreads } from '../../conversations/main/ports.ts';
import { createShareService } from '../../sharing/main/index.ts';
import {
  createSecrets,
  createShareFiles,
  createShareKeys,
  createVault,
  createVaultShares,
} from '../../vault/main/index.ts';
import { createWorkspacePurge, dataRoot, rootIsThere } from '../../workspaces/main/index.ts';
import type { TurnFolders } from '../../workspaces/main/ports.ts';

export type Stores = ReturnType<typeof createStores>;

/** The keepers of the user's data, one of each. None touches the disk before it is asked to. */
export function createStores(context: MainContext, threads: ChatThreads, turnFolders: TurnFolders) {
  const board = createBoardService(context);
  // Passed as functions, so the vault's path and the state of the root are read when needed and
  // not fixed at creation.
  const secrets = createSecrets(context, {
    vaultFile: () => dataRoot.vaultFile,
    rootIsThere: () => rootIsThere(context),
  });
  const files = createShareFiles(context.services, secrets);
  const vault = createVault(context, secrets, files);
  const share = createShareService(context);
  const shareKeys = createShareKeys(context.services.fs, { secrets, vault, files, service: share });
  // The board's filter goes in here, so the chat store needs no access to the whole board.
  const chats = createConversationStore(context, { purgeFilter: board.purgeFilter, threads });
  return {
    board,
    chats,
    secrets,
    vault,
    share,
    shareKeys,
    vaultShares: createVaultShares(context, { vault, files, keys: shareKeys, service: share }),
    workspacePurge: createWorkspacePurge(context, turnFolders, startedByAgents, {
      unlist: board.unlist,
      chatsSaved: chats.caughtUp,
    }),
  };
}
