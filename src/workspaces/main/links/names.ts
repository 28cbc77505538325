import { join } from 'node:path';

/** Stands between the name of what gave way to a link and the time. */
export const SET_ASIDE = '.pre-zuv-';

export const claudeFolder = (home: string) => join(home, '.claude');

export const projectsFolder = (home: string) => join(claudeFolder(home), 'projects');

const LONGEST_PLAIN = 200;
const LONGEST_ENTRY = 255;

const plainName = (cwd: string) => cwd.replace(/[^A-Za-z0-9]/g, '-');

/** The entry's name as older versions took it for the CLI's, and linked it. */
const formerName = (cwd: string) => cwd.replace(/[/ .]/g, '-');

function hashOf(cwd: string): string {
  let hash = 0;
  for (let at = 0; at < cwd.length; at++) hash = (Math.imul(hash, 31) + cwd.charCodeAt(at)) | 0;
  return Math.abs(hash).toString(36);
}

/** The name that the CLI gives to a working folder's entry in the projects folder. Different paths can share one. */
export function encodeProj(cwd: string): string {
  const name = plainName(cwd);
  return name.length > LONGEST_PLAIN ? `${name.slice(0, LONGEST_PLAIN)}-${hashOf(cwd)}` : name;
}

/** The names under which a working folder's entry may lie. */
export function projectNames(cwd: string): string[] {
  const former = formerName(cwd);
  const couldExist = Buffer.byteLength(former) <= LONGEST_ENTRY;
  return [...new Set([...(couldExist ? [former] : []), encodeProj(cwd)])];
}

/** Whether a folder below that one may have an entry of that name. */
export const mayLeadTo = (folder: string, name: string) =>
  [plainName(folder), formerName(folder)].some((start) => name.startsWith(`${start}-`.slice(0, LONGEST_PLAIN)));
