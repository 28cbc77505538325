import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { FromPage, ToPage } from './records.ts';

export interface FlowRequest {
  /**
   * The request's id: "mac3flujo-", the time in 8 base-36 characters, 6 random ones. `chat:abort` with it stops the
   * call.
   */
  reqId: string;
  titulo?: string;
  descripcion: string;
  /** Model ids, tried in this order. */
  modelo?: string;
  modeloClaude?: string;
}

export interface FlowNode {
  /** "n1", "n2", … in order. */
  id: string;
  tipo: 'inicio' | 'paso' | 'decision' | 'fin';
  titulo: string;
  texto: string;
}

export interface Flow {
  titulo: string;
  nodos: FlowNode[];
  /** Each leads from one node's id to another's. */
  enlaces: { de: string; a: string }[];
  /** How many nodes and links of the model's answer were dropped. */
  descartados: number;
}

export type FlowAnswer =
  | Answer<{ flujo: Flow; modelo: string }, { cancelado?: undefined }>
  | { ok: false; cancelado: true; error?: undefined };

declare module '../bridge/channels.ts' {
  interface Invokes {
    /** Reached only through the engine relay. */
    'mac3:flujo-ia'(request: FlowRequest): FlowAnswer;
    /** Carries out the web server's call with this id. */
    'relay:call'(id: string): void;
  }

  interface Sends {
    /** The engine's page listens. */
    'relay:ready'(): void;
    'relay:out'(frame: FromPage): void;
  }

  interface Events {
    'relay:in': ToPage;
  }
}
