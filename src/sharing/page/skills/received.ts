// The question about a skill that another person has sent.
import { headOf } from '../../../skills/front-matter.ts';
import { shortName } from '../../../ui/names.ts';
import { showSentence } from '../../../ui/page/index.ts';
import { inkOf } from '../../../workspaces/newcomers/question.ts';
import type { SkillDelivery } from '../../channels.ts';
import { readName } from '../../received.ts';
import { createSkillInbox } from '../../skills/inbox.ts';
import { askPatiently } from '../asking.ts';
import { outside } from '../outside.ts';

const DESCRIPTION_MAX = 300;

const questionOf = (sender: string) =>
  `${sender || 'Otra persona'} te envía una skill. Tus agentes seguirán lo que dice, así que instálala sólo si te fías. ` +
  '¿Quieres instalarla?';

async function ask({ name, files, fromEmail }: SkillDelivery): Promise<'yes' | 'no' | 'later'> {
  const { description } = headOf(files.find(({ p }) => p === 'SKILL.md')?.c ?? '');
  const answer = await askPatiently({
    text: questionOf(fromEmail),
    about: [{ name: inkOf(shortName(name)), lines: [inkOf(readName(description, DESCRIPTION_MAX))].filter(Boolean) }],
    yes: 'Instalar',
    no: 'No instalar',
    cancel: 'Más tarde',
  });
  return answer === 'yes' || answer === 'no' ? answer : 'later';
}

let check: (() => Promise<void>) | undefined;

/** Takes in what other people have sent. Returns at once while an earlier call is under way. */
export function skillInboxCheck(): Promise<void> {
  check ??= createSkillInbox({ ...outside, ask, tell: showSentence });
  return check();
}
