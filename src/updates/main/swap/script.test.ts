/*
 * Runs the shipped swap script as a real shell process on real folders, with the Mac's own tools
 * replaced by recording ones. `openBundles` prepares three versions, `install` copies one into a
 * fresh folder, and `swap` writes the script, optionally edited to make a step fail, and starts
 * it. The tests then compare the exit code, what lies in the folder and what was opened. The later
 * ones kill runs halfway and start a second one, which must leave exactly one whole application.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { installMacTools, putBundle } from '../../../../test/bundle.ts';
import { type Files, treeOf } from '../../../../test/files.ts';
import { randomFrom } from '../../../../test/random.ts';
import { createWorld } from '../../../../test/world.ts';
import { attempt } from '../../../base/answer.ts';
import { type SwapOrder, swapScriptBody } from './script.ts';

/**
 * The path is relative to the working directory, so the tests have to start in the folder that
 * holds `updater`.
 */
const SHIPPED = readFileSync('updater/zuv-updater.sh', 'utf8');

/**
 * These names lie beside the installed bundle while a swap is under way. They repeat those of the
 * script and have to change together with them.
 */
const OLD = '.ZUV.self-update-old';
const INCOMING = '.ZUV.self-update-incoming';
const JOURNAL = '.ZUV.self-update-journal';

/**
 * A fixed seed draws the same victims and delays in each run, though what a delay hits still
 * depends on the machine.
 */
const SEED = 1;
const ROUNDS = 8;
/** How long a run may take on a busy machine. */
const PATIENCE = 120_000;

/** No process has this number. */
const NOBODY = 2 ** 30;

/**
 * The code is null when a signal ended the process, which is how a killed script differs from one
 * that gave up.
 */
const endOf = (child: ChildProcess) => new Promise<number | null>((resolve) => child.on('close', resolve));

/** A few at a time: each of them starts some fifty processes. */
async function inLanes<T, R>(tasks: readonly T[], run: (task: T) => Promise<R>): Promise<R[]> {
  const queue = [...tasks.entries()];
  const results: R[] = [];
  async function lane() {
    // Taking the next task involves no wait, so no two lanes get the same one. The index keeps the
    // results in the order of the tasks.
    for (let next = queue.shift(); next; next = queue.shift()) results[next[0]] = await run(next[1]);
  }
  await Promise.all([lane(), lane(), lane(), lane()]);
  return results;
}

/** The last two words are the names that `osascript` exchanges. */
const EXCHANGE = 'while [ $# -gt 2 ]; do shift; done; mv "$1" "$1-"; mv "$2" "$1"; mv "$1-" "$2"';

/** Signed bundles of three versions, and folders with an installed one. */
function openBundles({ files = {} as Files, canExchange = false } = {}) {
  const world = createWorld();
  const tools = installMacTools(join(world.folder, 'mac'));
  if (canExchange) tools.replace('osascript', EXCHANGE);
  const newest = ['1.2.0', '1.1.0', '1.0.0'];
  const bundleOf = (version: string) => join(world.folder, version, 'Telvano.app');
  const trees = newest.map((version) => JSON.stringify(treeOf(putBundle(bundleOf(version), version, { files }))));
  // A version is recognised by its whole tree, not by its number alone, so a half-copied or mixed
  // bundle counts as broken. So does a leftover journal.
  const versionAt = (app: string) => newest[trees.indexOf(JSON.stringify(treeOf(app)))] ?? 'broken';

  function install(name = 'Telvano.app', version = '1.0.0') {
    // The quote, spaces, brackets and accent break any path that the script does not quote
    // properly.
    const folder = mkdtempSync(join(world.folder, "Ana's (1) + é "));
    const cur = join(folder, name);
    cpSync(bundleOf(version), cur, { recursive: true });
    return {
      cur,
      folder,
      put: (app: string, of: string) => cpSync(bundleOf(of), join(folder, app), { recursive: true }),
      /** Everything that lies there: bundles with their versions. */
      found: () => readdirSync(folder).map((entry) => `${entry} ${versionAt(join(folder, entry))}`),
      /** The script leads a group of its own. */
      swap(version: string, order: Partial<SwapOrder> = {}, edit = (text: string) => text) {
        // Each script gets a folder of its own, because two swaps may run at once and would
        // otherwise overwrite each other's file.
        const script = join(mkdtempSync(join(world.folder, 'script')), 'zuv-apply-update.sh');
        const body = swapScriptBody(SHIPPED, { newApp: bundleOf(version), cur, reopen: true, pid: NOBODY, ...order });
        // The edit sees the text after the tools are redirected. A `replace` that finds nothing
        // changes nothing, so its patterns have to follow the wording of the script.
        writeFileSync(script, edit(tools.redirect(body)));
        const child = spawn('/bin/sh', [script], { detached: true, stdio: 'ignore' });
        return { child, ended: endOf(child) };
      },
    };
  }
  return { ...tools, install, opened: () => tools.calls().filter((call) => call.startsWith('open ')) };
}

// The last word replaces `journal committed`: by itself it changes nothing, while `false` makes
// that step fail. The new version has arrived by then, so the swap still succeeds.
it.each([
  ['in one step', true, 'journal committed'],
  ['in two', false, 'journal committed'],
  ['on a disk that is full by then', false, 'false'],
])('puts the new version in the place of the old one %s, and opens it', async (_, canExchange, ending) => {
  const { install, calls } = openBundles({ canExchange });
  const { cur, folder, swap, found } = install();
  expect(await swap('1.1.0', {}, (text) => text.replace('journal committed', ending)).ended).toBe(0);
  expect(found()).toEqual(['Telvano.app 1.1.0']);
  const incoming = join(folder, INCOMING);
  // The quarantine mark goes while the copy still has its hidden name. The exchange is tried in
  // all three cases, and moving in two steps follows where it fails.
  expect(calls()).toEqual([
    `xattr -dr com.apple.quarantine ${incoming}`,
    expect.stringMatching(/^osascript .*renamex_np/),
    `lsregister -f ${cur}`,
    `open ${cur}`,
  ]);
});

it('gives an earlier installation its name of today, and opens nothing after a quit', async () => {
  const { install, opened } = openBundles();
  const { swap, found } = install('ZUV.app');
  expect(await swap('1.1.0', { reopen: false }).ended).toBe(0);
  expect(found()).toEqual(['Telvano.app 1.1.0']);
  expect(opened()).toEqual([]);
});

/**
 * Runs the program out of the installed bundle in the background, so that a process with that path
 * exists.
 */
const START = 'sh "$CUR/Contents/MacOS/Telvano" &';

// In a replacement `$&` puts the matched text back, so those edits add to a step instead of
// removing it. The full disk leaves a folder behind before it fails, which the script has to clear
// away.
it.each([
  ['it still runs', (text: string) => text.replace('\ninstall() {', `$&\n${START}\nsleep 0.1`)],
  ['it is started during the copy', (text: string) => text.replace('/bin/cp -R "$NEW" "$INC"', `$& && { ${START} }`)],
  ['the staged copy is gone', (text: string) => text.replace('/1.1.0/', '/nowhere/')],
  ['the disk is full', (text: string) => text.replace('/bin/cp -R "$NEW" "$INC"', '{ mkdir "$INC"; false; }')],
  ['the journal cannot be begun', (text: string) => text.replace('journal prepared', 'false')],
  ['the bundle may not be moved', (text: string) => text.replace('/bin/mv "$CUR" "$OLD"', 'false')],
])('leaves and opens the old version when %s', async (_, edit) => {
  // The program stays for two seconds, long enough to be noticed. The `:` after it keeps a shell
  // from replacing itself with `sleep` as its last command, which would lose the bundle's path.
  const { install, opened } = openBundles({ files: { 'Contents/MacOS/Telvano': 'sleep 2\n:\n' } });
  const { cur, swap, found } = install();
  expect(await swap('1.1.0', {}, edit).ended).toBe(1);
  expect(found()).toEqual(['Telvano.app 1.0.0']);
  expect(opened()).toEqual([`open ${cur}`]);
});

it('replaces no other application, and not the one that has the name of today already', async () => {
  const { install, opened } = openBundles();
  const other = install('Notes.app');
  const legacy = install('ZUV.app');
  legacy.put('Telvano.app', '1.2.0');
  expect(await Promise.all([other, legacy].map(({ swap }) => swap('1.1.0').ended))).toEqual([1, 1]);
  expect(other.found()).toEqual(['Notes.app 1.0.0']);
  expect(legacy.found()).toEqual(['Telvano.app 1.2.0', 'ZUV.app 1.0.0']);
  // The bundle with the foreign name is not even opened, while the refused `ZUV.app` is opened
  // again as it was.
  expect(opened()).toEqual([`open ${legacy.cur}`]);
});

it('installs nothing over a version that came while it waited for the application', async () => {
  const { install } = openBundles();
  const { swap, found } = install();
  const application = spawn('sleep', ['60']);
  onTestFinished(() => void application.kill());
  const waiting = swap('1.1.0', { pid: application.pid ?? 0 });
  // Gives the first script time to reach its wait. The second has no process to wait for, so it
  // overtakes the first and finishes.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await swap('1.2.0').ended).toBe(0);
  application.kill();
  expect(await waiting.ended).toBe(1);
  expect(found()).toEqual(['Telvano.app 1.2.0']);
});

it('installs also when another run was killed halfway while it waited', async () => {
  const { install } = openBundles();
  const { swap, found } = install();
  // Leaves the folder as a run does that dies between its two moves: the old bundle is hidden, the
  // journal says `prepared`, and nothing has the installed name.
  const killed = 'mv "$CUR" "$OLD"; echo prepared >"$JOURNAL"';
  const edit = (text: string) => text.replace('wait_while is_alive', `${killed}; $&`);
  expect([await swap('1.1.0', {}, edit).ended, ...found()]).toEqual([0, 'Telvano.app 1.1.0']);
});

it('leaves the files of the application to its web server until that has saved', async () => {
  const { install } = openBundles();
  const { cur, swap, found } = install();
  const [program, file] = ['web/app/server.js', 'app/main.cjs'].map((name) => join(cur, 'Contents/Resources', name));
  // The first word after the command becomes `$0`, so the server's path shows in the process list
  // though no such program runs. After three seconds it reads a file of the bundle, which must
  // still be the old one.
  const server = spawn('/bin/sh', ['-c', 'sleep 3; cat "$1"', String(program), String(file)]);
  const seen = text(server.stdout);
  expect(await swap('1.1.0').ended).toBe(0);
  expect([await seen, ...found()]).toEqual(['// 1.0.0\n', 'Telvano.app 1.1.0']);
});

/** A run that finds nothing to install. */
const repair = ({ swap }: ReturnType<ReturnType<typeof openBundles>['install']>) =>
  swap('1.1.0', { newApp: '/nowhere/Telvano.app' }).ended;

/**
 * Counts the file commands and kills the shell right before the one numbered LAST. With 3, two
 * commands have run and the third has not.
 */
const KILL = 'at_step() { step=$((step + 1)); [ $step -ne LAST ] || kill -9 $$; "$@"; }\nstep=0\n';

it(
  'leaves one whole application after a stop at any step and a second run',
  async () => {
    const [renaming, exchanging] = [openBundles(), openBundles({ canExchange: true })];
    // `steps` is how many stops are tried, 34 in all. It may not exceed the commands that a run
    // really takes, since a run that finishes ends with a code and not with null.
    const kinds = [
      { name: 'Telvano.app', system: renaming, steps: 12 },
      { name: 'ZUV.app', system: renaming, steps: 12 },
      { name: 'ZUV.app', system: exchanging, steps: 10 },
    ];
    const stops = kinds.flatMap(({ steps, ...kind }) =>
      Array.from({ length: steps }, (_, step) => ({ ...kind, last: step + 1 })),
    );
    await inLanes(stops, async ({ last, name, system }) => {
      const place = system.install(name);
      // The counter has to stand before the script's text, because the wrapped commands call it.
      const edit = (text: string) =>
        KILL.replace('LAST', String(last)) + text.replace(/\/bin\/(mv|rm|cp|ln) /g, 'at_step $&');
      expect(await place.swap('1.1.0', {}, edit).ended).toBeNull();
      // Not even for a moment is it gone.
      if (system === exchanging) expect(place.found().join()).toMatch(/(Telvano|ZUV)\.app 1\.[01]\.0/);
      await repair(place);
      // The new version may still have the old name when the stop came between the exchange and
      // the renaming. Each entry is the whole listing, so a leftover beside the application fails,
      // too.
      const whole = [`${name} 1.0.0`, `${name} 1.1.0`, 'Telvano.app 1.1.0'];
      expect(whole, `stopped at step ${last}`).toContain(place.found().join());
    });
  },
  PATIENCE,
);

// The journal decides which bundle stays: `prepared` alone brings the old one back, while
// `committed` or an added `whole` keeps the arrived one.
it.each([
  ['an arrived one without proof that it is whole', 'prepared', { 'Telvano.app': '1.1.0', [OLD]: '1.0.0' }, '1.0.0'],
  ['an arrived one that is proven', 'committed', { 'Telvano.app': '1.1.0', [OLD]: '1.0.0' }, '1.1.0'],
  ['an arrived one that was whole before', 'prepared\nwhole', { 'Telvano.app': '1.1.0', [OLD]: '1.0.0' }, '1.1.0'],
  ['the old one when there is no journal', '', { [OLD]: '1.0.0' }, '1.0.0'],
])('keeps of an interrupted swap %s', async (_, journal, bundles, version) => {
  const { install } = openBundles();
  const place = install();
  // Clears the installed bundle first, so that just the bundles of the case lie there.
  rmSync(place.cur, { recursive: true });
  for (const [name, of] of Object.entries(bundles)) place.put(name, of);
  if (journal) writeFileSync(join(place.folder, JOURNAL), `${journal}\n`);
  await repair(place);
  expect(place.found()).toEqual([`Telvano.app ${version}`]);
});

it(
  'leaves one whole application after two swaps at once, whichever is killed',
  async () => {
    const { install } = openBundles();
    const random = randomFrom(SEED);
    // The kills are drawn before any lane starts, so the order in which lanes finish cannot change
    // them.
    const kills = Array.from(
      { length: ROUNDS },
      () => [random.below(3), random.below(1_000), random.below(2)] as const,
    );
    await inLanes(kills, async ([victim, ms, alone]) => {
      const place = install();
      const runs = ['1.1.0', '1.2.0'].map((version) => place.swap(version));
      // A victim of 2 matches neither run, so nothing is killed in that round and both swaps
      // compete to the end.
      const pid = runs[victim]?.child.pid;
      // A negative number reaches the script's whole group. Killing the script alone lets a copy
      // that it has started go on without it. `attempt` covers a run that has ended already.
      const timer = setTimeout(() => pid && attempt(() => process.kill(alone ? pid : -pid, 'SIGKILL')), ms);
      await Promise.all(runs.map(({ ended }) => ended));
      clearTimeout(timer);
      await repair(place);
      // Any of the three versions will do, as the kill may come before or after an installation,
      // but it must be whole and the sole entry.
      expect(place.found().join()).toMatch(/^Telvano\.app 1\.[012]\.0$/);
    });
  },
  PATIENCE,
);
