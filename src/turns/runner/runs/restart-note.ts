/**
 * Stands last in the rules of a turn that a restart cut. By its first sentence the engine knows that it may go on in
 * the agent's session.
 */
export const REPEATS_CUT_TURN =
  '[AVISO DEL SISTEMA: el motor de agentes se reinició a mitad de este turno. Sigue donde se quedó, sin repetir lo ' +
  'que ya está hecho.]';
