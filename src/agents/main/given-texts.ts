// The texts that the programs give their agents by themselves: the instructions, rules and memory of a project, and what
// its skills and helpers say of themselves. No event tells of them.
import { dirname, join, resolve } from 'node:path';
import { attempt, attemptAsync } from '../../base/answer.ts';
import { yieldToLoop } from '../../base/main/loop.ts';
import { readHeadUtf8 } from '../../base/main/read.ts';
import { realPathOf } from '../../base/main/real-path.ts';
import type { Services } from '../../base/main/services.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import { encodeProj, projectsFolder } from '../../workspaces/main/links/names.ts';
import { INSTRUCTIONS } from '../../workspaces/main/links/own.ts';
import { ANY_DIRECTIVE } from '../directives.ts';
import type { ReadDirectives } from './read-directives.ts';

const FILES = [...INSTRUCTIONS, '.claude/CLAUDE.md'];
const FOLDERS = ['rules', 'agents', 'commands', 'output-styles'].map((name) => join('.claude', name));
const SKILLS = ['.claude', '.agents', '.codex'].map((name) => join(name, 'skills'));
const LEVELS = 8;

/** Finds the files that instructions take in as "@path", and more than `claude` does. */
const IMPORT = /@((?:[^\s\\]|\\ )+)/g;
const IMPORTS_DEEP = 5;
/** What the sentence puts behind a name. */
const BEHIND_NAME = /(?<!\W)\W+$/;

/** More than `claude` gives of one. */
const LONGEST = MiB;
/** What all of them may cost, in bytes, with something for each look. No honest project comes near it. */
const MOST = 64 * MiB;
const EACH = 8 * KiB;

/**
 * Reads what every run in this folder begins with: what lies there and around it, and the user's own. Each text comes
 * once, and the main loop goes on between them. Never rejects.
 */
export async function readGivenTexts(
  { fs, folders }: Services,
  folder: string,
  directives: Pick<ReadDirectives, 'given' | 'unsearched'>,
): Promise<void> {
  /** The files that were read, with how deep their imports were followed. */
  const known = new Map<string, number>();
  const visited = new Set<string>();
  let cost = 0;

  function mayCost(bytes: number): boolean {
    cost += bytes;
    if (cost > MOST) directives.unsearched(ANY_DIRECTIVE);
    return cost <= MOST;
  }

  async function readImports(text: string, place: string, importsLeft: number): Promise<void> {
    const names = new Set<string>();
    for (const [, written = ''] of text.matchAll(IMPORT)) {
      if (cost > MOST) return;
      if (names.has(written)) continue;
      names.add(written);
      const name = written.replace(/#.*/, '').replaceAll('\\ ', ' ');
      for (const path of new Set([name, name.replace(BEHIND_NAME, '')])) {
        await read(path.startsWith('~/') ? join(folders.home, path.slice(2)) : resolve(place, path), importsLeft);
      }
    }
  }

  async function read(path: string, importsLeft = IMPORTS_DEEP): Promise<void> {
    await yieldToLoop();
    const followed = known.get(path) ?? -1;
    if (followed >= importsLeft || !mayCost(EACH)) return;
    known.set(path, importsLeft);
    const text = readHeadUtf8(fs, path, LONGEST, { keepPartialLine: true });
    if (!text || !mayCost(text.length)) return;
    if (followed < 0) directives.given(`${text}\n`);
    if (importsLeft > 0) await readImports(text, dirname(path), importsLeft - 1);
  }

  async function entriesOf(place: string) {
    // To hear from a promise that a folder is missing takes ten times as long, and most are.
    if (!mayCost(EACH) || !fs.existsSync(place)) return [];
    return (await attemptAsync(() => fs.promises.readdir(place, { withFileTypes: true }))) ?? [];
  }

  async function readBelow(place: string, levels = LEVELS): Promise<void> {
    for (const entry of await entriesOf(place)) {
      const path = join(place, entry.name);
      if (entry.name.endsWith('.md')) await read(path);
      else if (!entry.isFile() && levels > 0) await readBelow(path, levels - 1);
    }
  }

  /** Reads what lies in the folder and in those around it. */
  async function readUpwards(place: string): Promise<void> {
    if (visited.has(place)) return;
    visited.add(place);
    for (const name of FILES) await read(join(place, name));
    for (const name of FOLDERS) await readBelow(join(place, name));
    for (const skills of SKILLS.map((name) => join(place, name))) {
      for (const { name } of await entriesOf(skills)) {
        // The folders of several programs often lead to the same skills.
        await read(realPathOf(fs, join(skills, name, 'SKILL.md')), 0);
      }
    }
    await readUpwards(dirname(place));
  }

  const start = attempt(() => fs.realpathSync(folder)) ?? folder;
  await read(join(projectsFolder(folders.home), encodeProj(start), 'memory', 'MEMORY.md'), 0);
  await readUpwards(start);
  await readUpwards(folders.home);
}
