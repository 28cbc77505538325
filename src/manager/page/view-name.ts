/** The name of the manager's view. The next start opens on it if the user left it there. */
export const MANAGER = 'zuv';
