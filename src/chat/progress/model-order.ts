/** How the display names of each house's models are told from the others. */
const NAMES = new Map([
  ['claude', /\b(?:opus|sonnet|haiku|fable|claude)\b/i],
  ['gemini', /\bgemini\b/i],
  ['grok', /\bgrok\b/i],
  ['openai', /\b(?:gpt|codex|chatgpt|o\d)\b/i],
]);

/** The names of one house, then the others, each in their order. */
export function houseFirst(names: string[], house: string | null | undefined): string[] {
  const own = NAMES.get(house ?? '');
  if (!own || names.length < 2) return names;
  return [...names.filter((name) => own.test(name)), ...names.filter((name) => !own.test(name))];
}
