// What a turn does, without asking the user, when its lease fails or the provider no longer accepts its session.
import type { MainContext } from '../../../bridge/main/context.ts';
import { type AgentMemory, createAgentMemory } from './agent-memory.ts';
import { createLeaseWalk, type LeaseWalk, type LeaseWalkPorts } from './lease-walk.ts';
import { createRenewals, type Renewals } from './renewals.ts';
import { createRotationCheck, type RotationCheck } from './rotation.ts';

export { agentKeyOf, conversationKey, tareaDe } from './agent-key.ts';
export { type CredentialSnapshot, fotoCredTurno, huellaCred, tokenDeCred, vidaDeCred } from './credential-views.ts';
export { SUBSCRIPTION_ROTATION_MAX } from './lease-walk.ts';
export type { RotationRequest, RotationVerdict } from './rotation.ts';

/** One policy for all turns. Its memories hold no credential, and start empty with the process. */
export interface SessionPolicy extends AgentMemory, LeaseWalk, Renewals, RotationCheck {}

export function createSessionPolicy({ services: { clock } }: MainContext, ports: LeaseWalkPorts): SessionPolicy {
  return {
    ...createAgentMemory(clock),
    ...createLeaseWalk(clock, ports),
    ...createRenewals(clock),
    ...createRotationCheck(clock),
  };
}
