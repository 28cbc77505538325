import type { ChatHost } from '../../conversations/live/host.ts';
import type { LifecyclePorts } from './ports.ts';

/** A turn whose reply is being applied. */
interface RepliedTurn {
  readonly host: ChatHost;
  readonly answer: { readonly text: string };
}

export interface Claims {
  /** Cards of this chat that the reply calls done although the turn did not carry them go back to work. */
  kbReclamaHechas(turn: RepliedTurn): void;
  /** For a turn with cards: how the agent is to close them. Else empty. */
  kbCierreSiTarjetas(host: ChatHost): string;
}

export function createClaims(_ports: LifecyclePorts): Claims {
  return { kbReclamaHechas() {}, kbCierreSiTarjetas: () => '' };
}
