/** The next start opens on this view if the user left it there. */
export const MANAGER = 'zuv';
