// The message in which a card's task goes to an agent.

/** How such messages begin and end, in the two languages in which they were written. */
const HEADS = ['Kanban board task — actually do it now:\n\n', 'Tarea del tablero Kanban — hazla de verdad ahora:\n\n'];
const FOOTERS = ['\n\nWhen you TRULY finish, emit ', '\n\nCuando TERMINES de verdad, emite '];

/** The priority's label, which the title line carries at its end. */
const LABEL = / — [^—]*$/;

/** Reads such a message. Null for a text that is not such a message as a whole. */
export function parseKbTaskText(text: string): { id: string; title: string; body: string } | null {
  const head = HEADS.find((head) => text.startsWith(head));
  const rest = text.slice(head?.length);
  const [line, id, title] = (head && /^\[([a-z0-9]+)\] ([^\n]+)\n/.exec(rest)) || [];
  if (!line || !id || !title) return null;
  const task = rest.slice(line.length);
  // The card itself may hold such a message, with its ending.
  const end = Math.max(...FOOTERS.map((footer) => task.lastIndexOf(`${footer}@@ZUV:kanban_done:[${id}]@@`)));
  if (end < 0) return null;
  return { id, title: title.replace(LABEL, ''), body: task.slice(0, end).replace(/^\n+/, '').trimEnd() };
}
