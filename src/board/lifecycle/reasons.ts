// Why a card waits in "Para revisar", as the card and its line in the chat say it.

/** The agent's question follows. The answer takes the card up again. */
export const ANSWER_FIRST = 'responde en su chat: ';
/** What earlier versions said in its place. */
export const OLD_ANSWER_FIRST = 'responde y pulsa ▶: ';

/** "continúa" in its chat takes the card up again, too. */
export const AGENT_STOPPED = 'detuviste su agente: revisa lo hecho y pulsa ▶ para seguir';

/** Its chat tells what happened. It does not go on by itself. */
export const SEE_ITS_CHAT = 'no pudo seguir: mira el aviso en su chat y pulsa ▶';

export const LEFT_UNFINISHED = 'quedó a medias; revisa lo hecho y pulsa ▶ para seguir, o márcala como hecha';

/** Earlier versions reviewed cards by themselves. */
export const LEFT_BY_REVIEW =
  'revisa lo hecho (la dejó aquí la revisión automática, ya retirada): pulsa ▶ para seguir o márcala como hecha';
