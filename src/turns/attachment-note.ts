import type { Attachment } from '../chat/records.ts';

const NOTE =
  '[The user attached the following local file(s) — of ANY format. ALWAYS open and examine each one NOW as ' +
  'essential context — never skip them, never ask whether you should look, and NEVER refuse because of the file ' +
  'type/extension. Read text/code/markdown/json/csv/etc. directly; view images; for PDFs/Office docs/other ' +
  'binaries, extract and read their contents with the right tool (convert if needed) — always make a real attempt' +
  ' to read it, there are no format limits. Any red hand-drawn marks (circles, arrows, underlines, doodles) on an' +
  " image are the user's OWN annotations, drawn deliberately for you — interpret them as highlights/instructions " +
  'pointing at exactly what to focus on or act upon:';

/** What the agent receives for a message: its text, then the order to read each attached file. */
export function contentWith(text: string, attachments: Attachment[]): string {
  if (attachments.length === 0) return text;
  const note = `${[NOTE, ...attachments.map(({ path }) => `- ${path}`)].join('\n')}]`;
  return text ? `${text}\n\n${note}` : note;
}
