import { join } from 'node:path';

/** Stands between the name of what gave way to a link and the time. */
export const SET_ASIDE = '.pre-zuv-';

export const claudeFolder = (home: string) => join(home, '.claude');

export const projectsFolder = (home: string) => join(claudeFolder(home), 'projects');

/** The name of a working folder's entry in the projects folder. Different paths can share one. */
export const encodeProj = (cwd: string) => cwd.replace(/[/ .]/g, '-');
