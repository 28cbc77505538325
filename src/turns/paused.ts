/** To whoever sets an agent to work before he has looked at what the last end of the server has cut. */
export const AGENTS_PAUSED = 'Los agentes están parados hasta que decidas cómo siguen: pulsa F10 o ⋯.';
