/**
 * The project that holds, for 30 days, the last values that an agent or another person deleted or replaced. No share
 * reads or writes it.
 */
export const KEPT_PROJECT = 'valores anteriores';
