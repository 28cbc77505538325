// The dialog in which the user gives somebody a copy of a skill.
import { messageOf } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { shortName } from '../../../ui/names.ts';
import { addressDialog, create, readyShareService, showSentence } from '../../../ui/page/index.ts';
import { readName } from '../../received.ts';
import { outside } from '../outside.ts';
import { reasonOf } from '../texts.ts';
import { isUncertain } from '../unconfirmed.ts';

const TOO_LARGE = 'La skill es demasiado grande para compartirla.';
const PARTLY = ', sin los ficheros que no son texto o no caben';

const failureOf = (code: string, service: string) =>
  code === 'too_large' || code === 'unauthorized:body_too_large'
    ? TOO_LARGE
    : (reasonOf(code, service) ?? `No se pudo enviar (${code}).`);

/** What was sent without a sure answer, by address: sent again under the same id, it makes no second gift. */
type Unconfirmed = Map<string, string>;

/** Sends a skill, and answers what the user reads when it failed. */
async function send(dir: string, email: string, service: string, opIds: Unconfirmed): Promise<string | undefined> {
  const { api } = outside;
  const skill = await api.skillsPack(null, dir);
  if (!skill.ok) return `No pude empaquetar la skill (${skill.error || 'error'}).`;
  const opId = opIds.get(email) ?? randomHex(16);
  opIds.set(email, opId);
  const answer = await api.shareSkillSend(email, skill.name, skill.files, opId);
  // To an id that it knows, the service may repeat its refusal.
  if (answer.ok || !isUncertain(answer.error)) opIds.delete(email);
  if (!answer.ok) return failureOf(answer.error || 'error', service);
  showSentence(`Skill enviada a ${shortName(readName(answer.to) || email)}${skill.partial ? PARTLY : ''}`);
}

export async function shareSkillModal({ dir, name }: { dir: string; name: string }): Promise<void> {
  const service = await readyShareService(outside.api);
  if (!service) return;
  const opIds: Unconfirmed = new Map();
  addressDialog({
    layer: 'zuvSkillShare',
    title: 'Compartir skill',
    body: [
      [
        'Se enviará una copia de la skill ',
        create('b', {}, shortName(name || dir)),
        ' a la otra persona; le aparecerá instalada en sus skills globales cuando la acepte.',
      ],
    ],
    service: service.name,
    ids: { email: 'skShEmail', error: 'skShErr', go: 'skShGo', close: 'skShClose' },
    go: 'Compartir',
    busy: 'Enviando…',
    send: (email) =>
      send(dir, email, service.name, opIds).catch((failure: unknown) => failureOf(messageOf(failure), '')),
  });
}
