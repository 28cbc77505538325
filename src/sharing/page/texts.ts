import { signInFailure } from '../../vault/share-failures.ts';

/** Why nothing reached the other person. Nothing for a code that says nothing to the user. */
export const reasonOf = (code: string, service: string): string | undefined =>
  new Map([
    ['no_such_user', `No hay ningún usuario de ${service} con ese email.`],
    ['self_share', 'Ese eres tú.'],
    ['http_0', `${service} no responde. Inténtalo más tarde.`],
    ['http_401', signInFailure(service)],
    ['other_account', 'Ya está compartido con otra cuenta tuya: vuelve a ella para añadir a alguien.'],
    ['no_room', 'No queda sitio para apuntar que está compartido. Borra chats que no necesites.'],
    ['deleted', 'Has borrado el chat, así que no se comparte.'],
    ['unreadable', 'No he podido preparar el chat. Inténtalo otra vez.'],
  ]).get(code);
