/** For the manager, who is asked who works. */
export const buildWorkingAgentsContext = (): string => '';
