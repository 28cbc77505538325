/*
 * Checks that skills survive when an action on them fails or is cut at some point. For each action
 * crashMatrix gets a prepare step that builds the folders and a check that looks at what is left,
 * and most checks then run the application's next start and look again. Skills are compared by
 * content and not by name, since a skill may rightly arrive under a new one.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { crashMatrix } from '../../../test/crash.ts';
import { type Files, put, treeOf } from '../../../test/files.ts';
import { useRoot } from '../../../test/profile.ts';
import type { World } from '../../../test/world.ts';
import { zuvPaths } from '../../workspaces/main/index.ts';
import { catalogText, SKILL_MARKET } from '../catalog.ts';
import { ensureGlobalSkills, ensureWorkspaceSkills } from './index.ts';
import { seedSkills } from './seeding.ts';

const HEAD = '---\nname: pdf\n---\n';
/**
 * OURS and THEIRS share the name pdf and differ only in bin/run, so they collide and both have to
 * survive.
 */
const OURS = { 'SKILL.md': HEAD, 'bin/run': 'ours' };
const THEIRS = { 'SKILL.md': HEAD, 'bin/run': 'theirs' };
const GIT = { a: 'x' };
const SAME = { a: 'z' };

const globalOf = ({ root }: World) => zuvPaths(root).skills;
const workspaceOf = ({ root }: World) => join(root, 'app');
const libraryOf = ({ home }: World) => join(home, '.claude/skills');

/** A skill as one text, whatever its name and its origin, and without the draft of a new text for it. */
function textOf({ '.zuv-origin': _mark, 'SKILL.md.partial': _draft, ...files }: Files): string {
  // Only the first name is blanked, the one in the front matter, so pdf and its renamed copy
  // pdf-app give the same text.
  return JSON.stringify(files).replace(/name: [\w-]+/, '');
}

const textsOf = (skills: Files[]) => skills.map(textOf).sort();

/** What any reader finds in these folders. */
function skillsIn(...folders: string[]): string[] {
  const found = folders.flatMap((folder) => {
    const names = fs.existsSync(folder) ? fs.readdirSync(folder) : [];
    return names.filter((name) => !name.startsWith('.')).map((name) => treeOf(join(folder, name)));
  });
  // A skill that is copied but not yet deleted from its old place is found twice and counts once.
  // Names with a leading dot are left out, so drafts and folders set aside are no skills to a
  // reader.
  return [...new Set(textsOf(found))];
}

function putSkills(folder: string, skills: Record<string, Files>): void {
  for (const [name, files] of Object.entries(skills)) put(join(folder, name), files);
}

/**
 * A fresh context on the same folders, with nothing remembered in memory from the run that was
 * cut.
 */
function nextRun(world: World) {
  const context = testContext({ world });
  useRoot(context);
  return context;
}

test.each<[string, Record<string, Files>]>([
  ['moveFromWorkspace', { pdf: OURS, same: SAME }],
  ['moveAcrossDevices', { pdf: OURS }],
])('each skill is whole and in reach wherever %s fails or is cut', { timeout: 300_000 }, (act, skills) => {
  // Three texts, although the moving case starts with four folders: SAME is in both places and
  // must end up there once.
  const all = textsOf([OURS, THEIRS, SAME]);
  return crashMatrix({
    script: 'skills',
    act,
    prepare(world) {
      fs.mkdirSync(join(workspaceOf(world), '.zuv'), { recursive: true });
      putSkills(join(workspaceOf(world), '.claude/skills'), skills);
      putSkills(globalOf(world), { pdf: THEIRS, same: SAME });
      put(libraryOf(world), { '': `-> ${globalOf(world)}` });
    },
    async check(world, { how }) {
      const own = join(workspaceOf(world), '.claude/skills');
      // Before any repair, the two folders together must already hold every skill whole. The next
      // run then has to finish the move and remove the old folder.
      expect(skillsIn(globalOf(world), own)).toEqual(all);
      await ensureWorkspaceSkills(nextRun(world), workspaceOf(world));
      expect([skillsIn(globalOf(world)), fs.existsSync(own)]).toEqual([all, false]);
      expect(Object.keys(treeOf(globalOf(world))).join()).not.toContain('partial');
      // A skill that had arrived does not come a second time.
      if (how === 'kill') expect(fs.readdirSync(globalOf(world))).toEqual(['pdf', 'pdf-app', 'same']);
    },
  });
});

test.each(['.claude/skills', 'dotfiles/skills'])(
  "the user's library in %s keeps every skill wherever its way into the skills folder fails or is cut",
  { timeout: 300_000 },
  (place) =>
    crashMatrix({
      script: 'skills',
      act: 'linkLibrary',
      prepare(world) {
        putSkills(join(world.home, place), { pdf: OURS, git: GIT });
        // The link lies in .claude, so '../dotfiles/skills' leads to the folder below the home.
        // The library is then a link to the user's real folder.
        if (place !== '.claude/skills') put(libraryOf(world), { '': `-> ../${place}` });
        putSkills(globalOf(world), { pdf: THEIRS });
      },
      async check(world, { how }) {
        const claude = join(libraryOf(world), '..');
        // Looks through every entry of .claude, because the old library may stand there under
        // another name while the link takes its place.
        const everywhere = () => skillsIn(globalOf(world), ...fs.readdirSync(claude).map((name) => join(claude, name)));
        expect(everywhere()).toEqual(textsOf([OURS, THEIRS, GIT]));
        // Claude Code works on, whatever failed.
        if (how !== 'kill') expect(skillsIn(libraryOf(world))).toContain(textOf(GIT));
        await ensureGlobalSkills(nextRun(world), world.root);
        expect(fs.readlinkSync(libraryOf(world))).toBe(globalOf(world));
        // The library now shows the skills folder, where THEIRS keeps the name pdf. OURS is not in
        // it, but the next check still finds it beside the library.
        expect(skillsIn(libraryOf(world))).toEqual(textsOf([THEIRS, GIT]));
        expect(everywhere()).toEqual(textsOf([OURS, THEIRS, GIT]));
        expect(fs.readdirSync(claude).join()).not.toContain('partial');
      },
    }),
);

const debuggerText = SKILL_MARKET.filter(({ name }) => name === 'debugger').map(catalogText)[0] ?? '';
const DEBUGGER = { 'SKILL.md': debuggerText };

test.each<[string, Record<string, Files>, Files[]]>([
  ['install', {}, [DEBUGGER]],
  ['receive', {}, [OURS]],
  ['remove', { debugger: DEBUGGER }, []],
  ['importProject', {}, [OURS]],
])('%s leaves a whole skill or none', { timeout: 300_000 }, (act, before, after) =>
  crashMatrix({
    script: 'skills',
    act,
    prepare(world) {
      fs.mkdirSync(globalOf(world), { recursive: true });
      putSkills(globalOf(world), before);
      putSkills(join(workspaceOf(world), '.claude/skills'), { pdf: OURS });
    },
    check(world, { confirmed }) {
      // Once the action has confirmed, only the new state will do. Before that the old one is
      // right too: an unconfirmed remove may leave either no skill or the whole debugger.
      const whole = [after, ...(confirmed ? [] : [Object.values(before)])].map(textsOf);
      expect(whole).toContainEqual(skillsIn(globalOf(world)));
    },
  }),
);

test("the application's skills arrive whole or not at all, and the user's version of one is never lost", {
  timeout: 300_000,
}, () => {
  const bundle = { opus: GIT, 'writing-plans': SAME };
  const mine = { a: 'mine' };
  return crashMatrix({
    script: 'skills',
    act: 'seed',
    prepare(world) {
      putSkills(join(world.folder, 'app/skills'), bundle);
      putSkills(globalOf(world), { opus: mine });
      put(libraryOf(world), { '': `-> ${globalOf(world)}` });
    },
    async check(world) {
      const data = join(globalOf(world), '..');
      // The user's opus has the name of one that the application brings. It may have been set
      // aside next to the skills folder, so both places are searched.
      const aside = fs.readdirSync(data).filter((name) => name.includes('.pre-zuv-'));
      const found = skillsIn(globalOf(world));
      expect([...found, ...aside.map((name) => textOf(treeOf(join(data, name))))]).toContain(textOf(mine));
      // Whatever is found must be one of the three whole texts, so a half-written skill fails here
      // even if the rest is in order.
      expect(textsOf([GIT, SAME, mine])).toEqual(expect.arrayContaining(found));
      await seedSkills(nextRun(world), []);
      expect(treeOf(globalOf(world))).toEqual({ 'opus/a': 'x', 'writing-plans/a': 'z' });
    },
  });
});
