import { APP_NAME } from '../../../base/product.ts';

export const TITLE = `Chat con ${APP_NAME}`;
export const PLACEHOLDER = `Pregunta a ${APP_NAME}…`;

export const WELCOME = `Hi, I'm **${APP_NAME}**. I manage every project and agent for you.

Tell me a goal up top and I'll split it across your workspaces, launch a swarm when it helps, and keep you posted — just ask me "what's everyone doing?" anytime.`;

export const CHOOSE_MODEL = 'Elegir modelo';

export const QUEUE_UNCONFIRMED = 'No se pudo confirmar la cola recuperada. Se conserva y el turno está detenido.';
