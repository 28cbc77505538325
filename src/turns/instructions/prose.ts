/** One paragraph from a template that is wrapped in the source. What is interpolated stays exactly as it is. */
export function prose(wrapped: TemplateStringsArray, ...values: string[]): string {
  return String.raw({ raw: wrapped.map((part) => part.replace(/\n */g, ' ')) }, ...values).trim();
}
