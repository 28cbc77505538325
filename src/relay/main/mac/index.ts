// The Mac of a server's owner: its tools for agents, the end of what they ordered there, and files that only it has.
import type { Services } from '../../../base/main/services.ts';
import { createAttachmentCopies } from './attachments/index.ts';
import { createOrders } from './orders/index.ts';
import { macMcp } from './tool-server.ts';

export type { AttachmentAnswer } from './attachments/index.ts';

export function createOwnersMac(services: Services) {
  const { start, ...mac } = createOrders(services);
  return {
    macServer: () => macMcp(services),
    mac,
    traeDelMac: createAttachmentCopies(services),
    /** Begins to note and to cancel what agents order there. For the one process that works on this profile. */
    start,
  };
}

export type OwnersMac = ReturnType<typeof createOwnersMac>;
