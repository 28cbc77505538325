// What the two models are told in each round. A note stands between the turn's context and its rules.

/** Claude's text, then ChatGPT's. */
export type Pair = readonly [claude: string, gpt: string];

const note = (text: string) => `\n\n[${text}]`;
const quoted = (text: string) => `"""${text}"""`;

export const COMPARE_NOTE = note(
  'You are one of two models answering this in parallel, and the user reads one of the two answers. Give your own ' +
    'best answer, complete in itself, and do not consult the other model: it is already running. You did not see it ' +
    'or talk to it: never claim to have discussed, debated, compared notes or agreed with it.',
);

export const openingNote = (other: string): string =>
  note(
    `You and ${other} are two models in a real side-by-side discussion arranged by the application. ` +
      `${other} is already running: do not consult it yourself. Give your opening position or answer to the task. ` +
      'Be concrete and specific.',
  );

/**
 * The note of the second round. That begins in a new session with all tools, which would otherwise take the task for
 * untouched.
 */
export const replyNote = (other: string, opening: string): string =>
  note(
    'Discussion round 2. Both of you have already worked on the task: do not repeat any action of round 1. ' +
      `${other} opened with:\n${quoted(opening)}\nRespond only to what ${other} actually wrote: point out its real ` +
      `flaws, defend or revise your own view, and make your strongest case. Invent nothing that ${other} did not say.`,
  );

export function synthesisNote(openings: Pair, replies: Pair): string {
  return note(
    [
      'FINAL ROUND — SYNTHESIS ONLY. The work is done and this discussion took place:',
      `Claude — apertura:\n${quoted(openings[0])}`,
      `ChatGPT — apertura:\n${quoted(openings[1])}`,
      `Claude — réplica:\n${quoted(replies[0])}`,
      `ChatGPT — réplica:\n${quoted(replies[1])}`,
      'You are the primary model, the one that answers the user. You have no tools in this round: do not do, redo or ' +
        'verify any work. Write only the final conclusion for the task that the user set: what is true and what was ' +
        'decided. Do not reproduce the discussion, label speakers, write opening or rebuttal sections, or mention ' +
        "that a debate took place, unless the user asked for it. Give one single answer, in the user's language. " +
        'No directive of the discussion was carried out: write those that the task needs in this answer.',
    ].join('\n\n'),
  );
}
