import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { openDirectRoad } from '../../../../../test/direct-road.ts';
import { systemError, watchedFs } from '../../../../../test/faults.ts';
import { filesIn, put } from '../../../../../test/files.ts';
import { historyOf } from '../../../../../test/turns.ts';
import { killRegisteredRuns } from '../../../../agents/main/running-turns.ts';
import { KEPT_PROJECT } from '../../../../vault/kept.ts';
import type { RunDecision } from '../../../records.ts';
import { waits } from '../../../waits.ts';

type Case = [tool: string, input: object, result: unknown];

const DENIED = 'Command denied by the user. Do not retry it.';

const error = (part: string) => expect.stringMatching(new RegExp(`^Error: .*${part}`));

const refusing = (operation: string, ending: string) =>
  watchedFs(({ name, path }) => {
    if (name === operation && path.endsWith(ending)) throw systemError('EACCES');
  });

async function expectResults({ results }: Awaited<ReturnType<typeof openDirectRoad>>, cases: Case[]) {
  expect(await results(cases.map(([tool, input]) => [tool, input]))).toEqual(cases.map(([, , result]) => result));
}

test('a call that makes no sense is an error for the model, and changes nothing', async () => {
  const road = await openDirectRoad();
  put(road.project, { 'kept.txt': 'precious' });
  await expectResults(road, [
    ['constructor', {}, error('no tool')],
    ['__proto__', {}, error('no tool')],
    ['find', {}, error('"name" is required')],
    ['set_project', {}, error('"path" is required')],
    ['read_file', { path: 0 }, error('"path" must be a string')],
    ['write_file', { content: 'x' }, error('"path" is required')],
    ['write_file', { path: 'kept.txt' }, error('"content" is required')],
    ['write_file', { path: 'kept.txt', content: null }, error('"content" is required')],
    ['write_file', { path: 'kept.txt', content: ['x'] }, error('"content" must be a string')],
    ['run', { command: ['rm', 'kept.txt'] }, error('"command" must be a string')],
    ['vault_set', { data: 'x' }, error('"name" is required')],
  ]);
  expect(filesIn(road.project)).toEqual({ 'kept.txt': 'precious' });
  expect(road.approveRun).not.toHaveBeenCalled();
  expect(road.setting.project.projectDir).toBeNull();
});

test('files are written, read and shown', async () => {
  const road = await openDirectRoad({ fs: refusing('open', 'locked') });
  const { home, project, shell } = road;
  put(project, { locked: 'secret', long: `${'é'.repeat(59_999)}😀${'x'.repeat(300_000)}` });
  execFileSync('mkfifo', [join(project, 'pipe')]);
  shell.opener.openPath.mockResolvedValueOnce('').mockResolvedValueOnce('No program');
  await expectResults(road, [
    ['write_file', { path: 'a/b/c.txt', content: 'ñu' }, `wrote ${project}/a/b/c.txt (2 chars)`],
    ['write_file', { path: '~other/new' }, `wrote ${home}/other/new (0 chars)`],
    ['read_file', { path: '~/project/a/b/c.txt' }, 'ñu'],
    ['read_file', { path: 'missing' }, ''],
    ['read_file', { path: 'long' }, `${'é'.repeat(59_999)}\ufffd`],
    ['read_file', { path: 'locked' }, error('EACCES')],
    ['read_file', { path: 'a' }, error('not a regular file')],
    ['read_file', { path: 'pipe' }, error('not a regular file')],
    ['write_file', { path: 'pipe', content: 'x' }, error('not a regular file')],
    ['open_path', { path: 'a' }, `Opened ${project}/a on screen.`],
    ['open_path', { path: 'long' }, 'Could not open: No program'],
  ]);
});

describe('folders', () => {
  test('are listed and chosen', async () => {
    const road = await openDirectRoad();
    const { home, project, shell } = road;
    put(home, { 'project/.env': '', 'project/a.txt': '', 'project/dist/x': '', 'bare/.git/x': '' });
    shell.dialogs.pickFolder.mockResolvedValueOnce(null).mockResolvedValueOnce(`${home}/bare`);
    await expectResults(road, [
      ['list_dir', {}, `${project}\na.txt\ndist/`],
      ['list_dir', { path: 'missing' }, error('ENOENT')],
      ['set_project', { path: 'a.txt' }, `Not a folder: ${project}/a.txt`],
      ['open_folder', {}, 'User cancelled the folder picker.'],
      ['list_files', {}, 'a.txt'],
      ['open_folder', {}, `Opened folder: ${home}/bare`],
      ['list_files', {}, '(empty project)'],
      ['list_dir', {}, `${home}/bare\n(empty)`],
    ]);
    expect(road.setting.project.projectDir).toBe(`${home}/bare`);
  });

  test('that are protected are named and not entered, unless the search begins in one', async () => {
    const road = await openDirectRoad({ fs: refusing('readdir', 'closed') });
    const home = road.home;
    const files = ['Documents/doc1', 'Library/doc2', 'Pics.PhotosLibrary/doc3', 'work/Documents/doc4', '.doc5'];
    const passedOver = ['work/Library/doc6', 'work/node_modules/doc7', 'work/closed/doc8'];
    put(home, Object.fromEntries([...files, ...passedOver].map((file) => [file, ''])));
    const [fromHome = '', ...others] = await road.results([
      ['find', { name: 'DOC' }],
      ['find', { name: 'doc', in: '~/Documents' }],
      ['find', { name: 'doc', in: '.' }],
      ['set_project', { path: '~' }],
      ['list_files'],
    ]);
    expect(fromHome.replaceAll(home, '~').split('\n')).toEqual([
      '~/Documents/',
      '~/work/Documents/',
      '~/work/Documents/doc4',
      '(Not searched — macOS asks for permission there: ~/Documents, ~/Library, ~/Pics.PhotosLibrary. Pass "in" with one of them to search it.)',
    ]);
    expect(others).toEqual([`${home}/Documents/doc1`, 'No matches for "doc".', expect.anything(), error('EACCES')]);
  });

  test('stop being entered at the limits, while those already entered are finished', async () => {
    const { home, project, results } = await openDirectRoad();
    const many = Array.from({ length: 810 }, (_, n) => [`wide/a/hit${n}`, '']);
    put(project, { ...Object.fromEntries(many), 'wide/b/hit': '', 'wide/hit': '', 'deep/1/2/3/4/5/6/7/8': '' });
    put(home, { 'Desktop/unseen': '' });
    const lines = await results([
      ['find', { name: 'hit', in: 'wide' }],
      ['find', { name: '', in: 'deep' }],
      ['list_files'],
      ['set_project', { path: '~' }],
      ['list_files'],
    ]).then((texts) => texts.map((text) => text.split('\n')));
    const [wide = [], deep = [], listed = [], , fromHome = []] = lines;
    expect([wide.length, wide.at(-1)]).toEqual([811, `${project}/wide/hit`]);
    expect(deep.at(-1)).toBe(`${project}/deep/1/2/3/4/5/6/7/`);
    expect(listed.findLast((path) => path.startsWith('deep'))).toBe('deep/1/2/3/4/5/6/');
    expect(listed.slice(-3)).toEqual(['wide/a/hit99', 'wide/b/', 'wide/hit']);
    expect(fromHome.filter((path) => path.startsWith('Desktop'))).toEqual(['Desktop/']);
  });
});

describe('a command', () => {
  test('answers what it printed', async () => {
    const road = await openDirectRoad();
    await expectResults(road, [
      ['run', { command: '[[ $CODEX_HOME ]] && pwd' }, `${road.project}\n`],
      ['run', { command: 'printf out; printf err >&2; exit 3' }, 'out\nerr'],
      ['run', { command: 'exit 3' }, 'Command failed: exit 3'],
      ['run', { command: 'yes' }, 'y\n'.repeat(10_000)],
      ['run', { command: 'pwd', cwd: '..' }, `${road.home}\n`],
    ]);
    expect(road.approveRun).toHaveBeenLastCalledWith('pwd', '..', expect.stringMatching(/^turn/));
  });

  test('that cannot start says why, and nobody is asked about a folder that is not there', async () => {
    const road = await openDirectRoad();
    put(road.project, { file: '' });
    await expectResults(road, [
      ['run', { command: 'pwd', cwd: 'gone' }, `Error: Not a folder: ${road.project}/gone`],
      ['run', { command: 'pwd', cwd: 'file' }, `Error: Not a folder: ${road.project}/file`],
      ['run', { command: 'pwd', cwd: 'a\0b' }, error('null bytes')],
      ['run', { command: 'echo a\0b' }, error('null bytes')],
    ]);
    expect(road.approveRun).toHaveBeenCalledOnce();
  });

  test('is ended when its time is up', async () => {
    const { results, project, clock } = await openDirectRoad();
    const turn = results([['run', { command: 'touch began; sleep 600' }]]);
    await expect.poll(() => existsSync(join(project, 'began'))).toBe(true);
    await clock.advance(waits.directCommand);
    expect(await turn).toEqual([expect.stringContaining('timed out')]);
  });

  test('that walks the home folder is refused without a question', async () => {
    const road = await openDirectRoad();
    await expectResults(road, [
      ['run', { command: 'find ~' }, expect.stringMatching(/^Not run: "find ~" walks the whole home folder/)],
      ['run', { command: 'du', cwd: '..' }, expect.stringMatching(/^Not run: "du"/)],
      ['run', { command: 'find ~ -maxdepth 1' }, expect.stringContaining(road.project)],
    ]);
    expect(road.approveRun).toHaveBeenCalledOnce();
  });

  test('runs only when allowed, and after "session" no turn asks again', async () => {
    const { results, approveRun } = await openDirectRoad();
    const decisions = ['deny', 'yes', undefined, 'once', 'deny', 'session'];
    for (const decision of decisions) approveRun.mockResolvedValueOnce(decision as RunDecision);
    const echo: [string, object] = ['run', { command: 'printf ran' }];
    expect(await results(decisions.map(() => echo))).toEqual([DENIED, DENIED, DENIED, 'ran', DENIED, 'ran']);
    expect(await results([echo])).toEqual(['ran']);
    expect(approveRun).toHaveBeenCalledTimes(decisions.length);
  });

  test('does not run, and allows nothing, when its turn ended while the question stood', async () => {
    const { api, run, results, approveRun, project } = await openDirectRoad();
    approveRun.mockResolvedValue('deny').mockImplementationOnce(async () => {
      killRegisteredRuns();
      return 'session';
    });
    api.script({ use: [['run', { command: 'touch ran' }]] });
    expect(await run()).toMatchObject({ aborted: true });
    expect(await results([['run', { command: 'touch ran' }]])).toEqual([DENIED]);
    api.script({ use: [['run', { command: 'touch ran' }]] });
    expect(await run()).toMatchObject({ refusedLast: true });
    expect(filesIn(project)).toEqual({});
  });
});

describe('the vault', () => {
  test('keeps, lists and deletes credentials under any name', async () => {
    const odd = { project: ' __proto__ ', name: 'constructor' };
    await expectResults(await openDirectRoad(), [
      ['vault_list', {}, 'Vault is empty.'],
      ['vault_get', odd, 'No credential "constructor" in project "__proto__".'],
      ['vault_set', { name: 'pin', data: 1234 }, 'Stored credential "pin" under project "general" (encrypted).'],
      ['vault_set', { ...odd, data: { user: 'ana' } }, expect.stringContaining('under project "__proto__"')],
      ['vault_set', { name: 'pin' }, error('"data" is required')],
      ['vault_get', { name: 'pin' }, '1234'],
      ['vault_get', odd, '{"user":"ana"}'],
      ['vault_list', {}, 'Vault projects:\ngeneral (1)\n__proto__ (1)'],
      ['vault_list', { project: 'general' }, 'Credentials in "general":\npin'],
      ['vault_list', odd, 'No credentials in " __proto__ ".'],
      ['vault_delete', odd, expect.stringMatching(/^Deleted "constructor" from "__proto__"; the old value stays/)],
      ['vault_delete', odd, 'No credential "constructor" in project "__proto__".'],
      ['vault_list', {}, 'Vault projects:\ngeneral (1)\nvalores anteriores (1)'],
    ]);
  });

  test('opens to a chat that others read, and shows what was replaced, only what the user has named', async () => {
    const { vault, results } = await openDirectRoad();
    for (const name of ['Stripe', 'banco']) vault.setEntry({ name }, `clave de ${name}`);
    const { keptAs: name } = vault.setEntry({ name: 'banco' }, 'nueva');
    const messages = historyOf('Cobra el pedido con Stripe');
    const asked = [{ name: 'Stripe' }, { name: 'banco' }, { project: KEPT_PROJECT, name }];
    const read = (isShared: boolean) =>
      results(
        asked.map((entry) => ['vault_get', entry]),
        { messages, isShared },
      );
    const refused = expect.stringMatching(/^The user has not named/);
    expect(await read(true)).toEqual(['clave de Stripe', refused, refused]);
    expect(await read(false)).toEqual(['clave de Stripe', 'nueva', refused]);
  });

  test('shows a value to the model alone', async () => {
    const { api, run, vaultFile } = await openDirectRoad();
    const progress: unknown[] = [];
    const entry = { name: 'server', data: 'hunter2' };
    api.script({ use: ['vault_set', 'vault_get', 'vault_list'].map((tool) => [tool, entry]) });
    const outcome = await run({ onProgress: (step) => progress.push(step) });
    expect(api.requests[1]?.results[1]).toBe('hunter2');
    expect(JSON.stringify([outcome, progress, readFileSync(vaultFile, 'utf8')])).not.toContain('hunter2');
  });

  test('that cannot be read is neither taken for empty nor written over', async () => {
    const road = await openDirectRoad();
    writeFileSync(road.vaultFile, 'damaged');
    await expectResults(road, [
      ['vault_list', {}, error('queda intacta')],
      ['vault_set', { name: 'a', data: 'b' }, error('queda intacta')],
    ]);
    expect(readFileSync(road.vaultFile, 'utf8')).toBe('damaged');
  });
});
