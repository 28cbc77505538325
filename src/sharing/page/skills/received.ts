// The question about the skills that another person has sent.
import { headOf } from '../../../skills/front-matter.ts';
import { type Detailed, shortName } from '../../../ui/names.ts';
import { showSentence } from '../../../ui/page/index.ts';
import { inkOf } from '../../../workspaces/newcomers/question.ts';
import type { SkillDelivery } from '../../channels.ts';
import { readName } from '../../received.ts';
import { createSkillInbox, type SkillGifts } from '../../skills/inbox.ts';
import { askPatiently } from '../asking.ts';
import { outside } from '../outside.ts';

const DESCRIPTION_MAX = 300;

function textOf({ sender, skills: { length } }: SkillGifts): string {
  const sends =
    length > 1
      ? `te envía ${length} skills. Tus agentes seguirán lo que dicen, así que instálalas sólo si te fías. ¿Quieres instalarlas?`
      : 'te envía una skill. Tus agentes seguirán lo que dice, así que instálala sólo si te fías. ¿Quieres instalarla?';
  // The sender's name may come out empty after shortening and inkOf, and the sentence still needs
  // a subject.
  return `${inkOf(shortName(sender)) || 'Otra persona'} ${sends}`;
}

function described({ name, files }: SkillDelivery): Detailed {
  // Only a path that is exactly 'SKILL.md' counts, not one in a subfolder. Without it, an empty
  // text is parsed instead.
  const { description } = headOf(files.find(({ p }) => p === 'SKILL.md')?.c ?? '');
  // An empty description is filtered out, so the question shows the name without a blank line
  // under it.
  return { name: inkOf(shortName(name)), lines: [inkOf(readName(description, DESCRIPTION_MAX))].filter(Boolean) };
}

async function ask(gifts: SkillGifts): Promise<'yes' | 'no' | 'later'> {
  const answer = await askPatiently({
    text: textOf(gifts),
    about: gifts.skills.map(described),
    yes: 'Instalar',
    no: 'No instalar',
    cancel: 'Más tarde',
  });
  // Whatever is not a clear yes or no, the cancel button included, becomes 'later', so that it is
  // not taken for a refusal.
  return answer === 'yes' || answer === 'no' ? answer : 'later';
}

let check: (() => Promise<void>) | undefined;

/** Takes in what other people have sent. Returns at once while an earlier call is under way. */
export function skillInboxCheck(): Promise<void> {
  // Made at the first call, because `outside` is filled only by start and is copied here. The one
  // instance is kept for later calls, which is how it can notice an earlier one.
  check ??= createSkillInbox({ ...outside, ask, tell: showSentence });
  return check();
}
