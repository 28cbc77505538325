const oneLine = (text: string) => text.trim().replace(/\s+/g, ' ');

/** The title that the user gave. What was typed where the agent is chosen, and chose none, is a title too. */
export const typedTitle = (title: string, agent: string, isAgent: boolean): string =>
  oneLine(title) || (isAgent ? '' : oneLine(agent));
