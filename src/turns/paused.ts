/** Tells whoever sets an agent to work that he must first look at what the last end of the server has cut. */
export const AGENTS_PAUSED = 'Los agentes están parados hasta que decidas cómo siguen: pulsa F10 o ⋯.';

/** How long that is shown, which is as long as it takes to read. */
export const PAUSED_NOTICE_MS = 6000;
