// What the two models are told in each round. A note stands between the turn's context and its rules.
import { avisoAccionesHechas } from '../../../outcome/terminal.ts';
import type { Side, TwoHouses } from './sides.ts';

/** What the acting side has said, and what the other. */
export type Said = readonly [acting: string, reader: string];

const note = (text: string) => `\n\n[${text}]`;
const quoted = (text: string) => `"""${text}"""`;

/** Who does the work, and who only looks at it. Only one may ever act, or the task would be done twice. */
const roleOf = ({ acts, house }: Side, other: Side): string =>
  acts
    ? `You are the one that ACTS: you do the task, with all your tools, and the user reads your answer. ${other.house} only ` +
      `reads, beside you, and changes nothing. Where the user sends somebody to ${house}, that is you: answer yourself. Do ` +
      `not consult ${other.house}: it is already running.`
    : `You are the one that only READS and advises: ${other.house} does the task and answers the user. You have no tool ` +
      'that changes anything, and no directive of yours is carried out. Do not try to do the task by any other way, and ' +
      `never say that you have done any of it. Do not consult ${other.house}: it is already running.`;

export const compareNote = (side: Side, other: Side): string =>
  note(
    `You are one of two models answering this in parallel. ${roleOf(side, other)} Give your own best answer, complete in ` +
      `itself. You did not see ${other.house} or talk to it: never claim to have discussed, debated, compared notes or ` +
      'agreed with it.',
  );

/** For one that works alone. `failed`: the house that was asked before it, in vain. */
export const aloneNote = (house: TwoHouses, other: TwoHouses, failed: boolean): string =>
  note(
    `You alone do this task, with all your tools, and answer the user. Where he sends somebody to ${house}, that is you. ` +
      (failed
        ? `${other} was asked first and could not answer. The user reads that above your answer: do not explain it, and do ` +
          `not try to reach ${other}.`
        : `${other} is not at work on it: never claim that it has taken part.`),
  );

export const openingNote = (side: Side, other: Side): string =>
  note(
    `You and ${other.house} are two models in a real side-by-side discussion arranged by the application. ` +
      `${roleOf(side, other)} Give your opening position or answer to the task. Be concrete and specific.`,
  );

/** The notes of the second round. That begins in new sessions, which would otherwise take the task for untouched. */
export function replyNotes(acting: Side, reader: Side, openings: Said, actions: readonly string[]): Said {
  const [ofActing, ofReader] = openings;
  const reply = (side: Side, other: Side, done: string, own: string, others: string) =>
    note(
      `Discussion round 2. ${roleOf(side, other)} ${done} You opened with:\n${quoted(own)}\n${other.house} opened with:\n` +
        `${quoted(others)}\nRespond only to what ${other.house} actually wrote: point out its real flaws, defend or revise ` +
        `your own view, and make your strongest case. Invent nothing that ${other.house} did not say.`,
    );
  const done =
    'You have already worked on the task in round 1: do not repeat any of it, and only go on with what it still lacks.' +
    (actions.length > 0 ? `\n${avisoAccionesHechas(actions).content}\n` : '');
  return [
    reply(acting, reader, done, ofActing, ofReader),
    reply(reader, acting, `${acting.house} has already worked on the task in round 1.`, ofReader, ofActing),
  ];
}

export function synthesisNote(acting: Side, reader: Side, openings: Said, replies: Said): string {
  const parts = (title: string, [ofActing, ofReader]: Said) => {
    const both = [
      `${acting.house} — ${title}:\n${quoted(ofActing)}`,
      `${reader.house} — ${title}:\n${quoted(ofReader)}`,
    ];
    return acting.house === 'Claude' ? both : both.reverse();
  };
  return note(
    [
      'FINAL ROUND — SYNTHESIS ONLY. The work is done and this discussion took place:',
      ...parts('apertura', openings),
      ...parts('réplica', replies),
      `You are the primary model, the one that answers the user. Whatever was done, you did it: ${reader.house} only read. ` +
        'You have no tools in this round: do not do, redo or verify any work. Write only the final conclusion for the task ' +
        'that the user set: what is true and what was decided. Do not reproduce the discussion, label speakers, write ' +
        'opening or rebuttal sections, or mention that a debate took place, unless the user asked for it. Give one single ' +
        "answer, in the user's language. No directive of the discussion was carried out: write those that the task needs " +
        'in this answer.',
    ].join('\n\n'),
  );
}
