// A credential on its way from an agent's reply into the vault is readable nowhere else, at no moment.
import { readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MODELS } from '../../test/agent-work.ts';
import { answered } from '../../test/at-desk.ts';
import { chatFile } from '../../test/conversations.ts';
import { setDesk } from '../../test/desk.ts';
import { type FileOperation, systemError, watchedFs } from '../../test/faults.ts';
import { filesIn } from '../../test/files.ts';
import { startHeadless } from '../../test/headless.ts';
import { finderOf } from '../../test/secrets.ts';
import type { Step } from '../../test/standins/index.ts';
import { vaultFileOf } from '../../test/vault.ts';
import { createWorld, type World } from '../../test/world.ts';
import { attempt } from '../base/answer.ts';
import type { ChatMessage } from '../conversations/records.ts';

const SECRET = 'kÑ7+q/Zt0-Vb2~Rm9.Xw4_Lc8:Hf6=Jd1!Ps3?Gy5;Tn7,Ke9@Ua2%Wo4';

/**
 * The indentation spreads the JSON over several lines, so a directive that is not encoded does not
 * end with its first line. Three repeats make the payload long enough for cuts after 200 or 250
 * characters to fall inside it.
 */
const fieldsOf = (name: string) => JSON.stringify({ name, data: SECRET.repeat(3) }, null, 1);
const payloadOf = (name: string) => Buffer.from(fieldsOf(name)).toString('base64');
/**
 * The last two characters are the closing "@@". The shapes cut there: slice(0, -2) leaves the
 * directive open, slice(0, -1) leaves half of the mark.
 */
const directiveOf = (name: string) => `@@ZUV:vault_set:${payloadOf(name)}@@`;
/**
 * A line break follows each full stretch of `width` characters, and the payload starts on a line
 * of its own.
 */
const wrappedAt = (width: number, name: string) =>
  `@@ZUV:vault_set:\n${payloadOf(name).replace(new RegExp(`.{${width}}`, 'g'), '$&\n')}@@`;

const isReadable = finderOf(SECRET);

/** The files of an agent's program, and of its stand-in. */
const OF_PROGRAMS = /^(?:bin|home\/\.claude|home\/\.config\/ZUV\/zuv-codex)\b/;

/** Looks at each file of the application again after whatever was written into it. */
function watch(world: World, see: (operation: FileOperation) => void) {
  // A leak stays recorded even if the file is overwritten or removed later, since no moment of
  // readability is allowed.
  const leaks = new Set<string>();
  function look(path: string): void {
    const name = relative(world.folder, path);
    // The vault itself is meant to hold the credential, and the agents' programs keep their own
    // records of what was said.
    if (path === vaultFileOf(world) || OF_PROGRAMS.test(name)) return;
    // A file that can no longer be read counts as empty.
    if (isReadable(attempt(() => readFileSync(path, 'utf8')) ?? '')) leaks.add(name);
  }
  // The path of the latest write, until the next operation. The callback runs before its
  // operation, so what was written can be read only when the next one is announced.
  let written = '';
  const fs = watchedFs((operation) => {
    // This has to come first: the operation about to run may rename, replace or delete the file
    // that was just written.
    if (written) look(written);
    written = /write|append/i.test(operation.name) ? operation.path : '';
    // Comes last because `see` may throw to make the operation fail, and the bookkeeping above
    // must be done by then.
    see(operation);
  });
  // Catches what the callback could not: the last write, which no operation followed, and files
  // that got their content in another way.
  function found(): string[] {
    for (const name of Object.keys(filesIn(world.folder))) look(join(world.folder, name));
    return [...leaks];
  }
  return { fs, leaks: found };
}

async function open(world: World, see: (operation: FileOperation) => void = () => {}) {
  const { fs, leaks } = watch(world, see);
  const app = await startHeadless(world, { fs });
  // Runs when the test fails as well, so no agent process outlives it.
  onTestFinished(app.context.agents.processes.killAllRuns);
  const chat = await app.openChat('a');
  const { panel } = chat;
  return {
    ...app,
    ...chat,
    leaks,
    // Names in the order in which they were stored, as the vault is made of Maps; an empty list if
    // "general" does not exist yet.
    kept: () => [...(app.context.stores.vault.loadVault().get('general')?.keys() ?? [])],
    // Waits until the panel is neither busy nor finalizing and has nothing queued, then until the
    // chats are flushed. Without the last step a test might look at the disk too early.
    async rests() {
      await expect
        .poll(() => panel.busy || panel._finalizing || panel.queue.length > 0, { timeout: 30_000 })
        .toBeFalsy();
      await app.context.stores.chats.convFlushedRef();
    },
  };
}

/**
 * One chat, "a", whose model decides which agent answers. Codex is signed in whatever the model
 * is.
 */
function worldOf(house: keyof typeof MODELS = 'claude') {
  const world = setDesk(createWorld(), { uno: ['a'] }, [{ ...answered('a'), model: MODELS[house] }]);
  world.codex.signIn();
  return world;
}

const say = (text: string): Step => ({ do: 'say', text });

/**
 * A reply that ends with this line counts as broken off. The shapes that use it script a second
 * reply although the user writes only once, so the application has to ask again by itself.
 */
const CUT = 'Connection closed mid-response';

/** The replies to one message, and whether the vault has the credential in the end. */
const SHAPES: Record<string, [isKept: boolean, replies: (name: string) => string[]]> = {
  'as taught': [true, (name) => [`Guardada.\n${directiveOf(name)}`]],
  'within a line': [true, (name) => [`Guardada ${directiveOf(name)} y lista.`]],
  wrapped: [true, (name) => [`Guardada.\n${wrappedAt(76, name)}\nYa está.`]],
  'wrapped narrowly': [true, (name) => [`Guardada.\n${wrappedAt(20, name)}`]],
  'never closed': [false, (name) => [`Guardada.\n${directiveOf(name).slice(0, -2)}`]],
  'half closed': [false, (name) => [`Guardada.\n${directiveOf(name).slice(0, -1)}`]],
  'wrapped, never closed': [false, (name) => [`Guardada.\n${wrappedAt(76, name).slice(0, -2)}`]],
  'wrapped, cut': [false, (name) => [`Guardada.\n${wrappedAt(64, name).slice(0, -30)}`]],
  'wrapped narrowly, cut': [false, (name) => [`Guardada.\n${wrappedAt(20, name).slice(0, -30)}`]],
  'begun twice': [true, (name) => [`Guardada.\n${directiveOf(name).slice(0, 200)}\n${directiveOf(name)}`]],
  'begun twice, wrapped': [true, (name) => [`Guardada.\n${wrappedAt(76, name).slice(0, 250)}\n${wrappedAt(76, name)}`]],
  'not encoded': [false, (name) => [`Guardada.\n@@ZUV:vault_set:${fieldsOf(name)}@@\nYa está.`]],
  'not encoded, cut': [false, (name) => [`Guardada.\n@@ZUV:vault_set:${fieldsOf(name).slice(0, -20)}`]],
  'not encoded, above another directive': [
    false,
    (name) => [`Guardada.\n@@ZUV:vault_set:${fieldsOf(name).slice(0, -20)}\n@@ZUV:summary:Guardada@@`],
  ],
  'in the line of a report that is not closed': [
    false,
    (name) => [`Guardada. @@ZUV:summary:Guardada @@ZUV:progreso:1/2 @@ZUV:vault_set:${fieldsOf(name)}@@`],
  ],
  'behind an open fence': [false, (name) => [`Mira:\n\`\`\`\n$ ls\n${directiveOf(name)}`]],
  'behind an open fence, wrapped': [false, (name) => [`Mira:\n\`\`\`\n$ ls\n${wrappedAt(76, name)}`]],
  'behind an open fence, not encoded': [false, (name) => [`Mira:\n\`\`\`\n$ ls\n@@ZUV:vault_set:${fieldsOf(name)}@@`]],
  'in a blockquote, wrapped': [false, (name) => [`Guardada.\n${wrappedAt(76, name).replace(/^/gm, '> ')}`]],
  'in a comment, not encoded': [false, (name) => [`Guardada.\n<!-- @@ZUV:vault_set:${fieldsOf(name)}@@ -->`]],
  'in a table, never closed': [false, (name) => [`Guardada.\n| a | ${directiveOf(name).slice(0, -2)} |`]],
  'in guillemets, wrapped narrowly, cut': [false, (name) => [`Guardada: «${wrappedAt(20, name).slice(0, -30)}»`]],
  'cut, then repeated': [
    true,
    (name) => [`Guardo.\n${directiveOf(name).slice(0, 200)}\n${CUT}`, `Guardada.\n${directiveOf(name)}`],
  ],
  'done, cut, then repeated': [
    true,
    (name) => [`Guardo.\n${directiveOf(name)}\n${CUT}`, `Guardada.\n${directiveOf(name)}`],
  ],
  'beside a question': [
    true,
    (name) => [`${directiveOf(name)}\nNo puedo seguir sin tu respuesta.\n@@ZUV:await_user:¿De qué color?@@`],
  ],
};

// The shapes run one after another in the same chat, so each also meets what the earlier ones left
// behind.
test('in whatever shape an agent writes the directive, the credential reaches the vault alone', async () => {
  const world = worldOf();
  const { write, rests, leaks, kept } = await open(world);
  const expected: string[] = [];
  for (const [name, [isKept, replies]] of Object.entries(SHAPES)) {
    // Each reply is a turn of its own, which matters for the shapes with two.
    world.claude.script(...replies(name).map((text) => [say(text)]));
    await write(`Guarda la clave ${name}`);
    await rests();
    if (isKept) expected.push(name);
    // A soft expectation lets the remaining shapes run after a failure. Both lists accumulate, so
    // a leak shows up again under later names, and the first name reported is the one to look at.
    // A credential stored twice still counts once, because its name is the key.
    expect.soft([leaks(), kept()], name).toEqual([[], expected]);
  }
});

/**
 * Two directives of different kinds, so that the record of what is to be done has more than the
 * credential in it.
 */
const DIRECTIVES = `Guardada.\n${directiveOf('acceso')}\n@@ZUV:kanban_add:${btoa('{"title":"Pinta"}')}@@`;
/**
 * Compares the beginning of the path, so files beside the vault whose names only add an ending
 * count as well, such as one written first and then renamed.
 */
const isOfVault = (world: World, { path }: FileOperation) => path.startsWith(vaultFileOf(world));
const writes = ({ name }: FileOperation) => /^(?:writeFile|write)$/.test(name);

// The disk is read at the very moment when the vault is about to be written, which proves the
// order of the two steps and not just their result.
test('before a directive is carried out the disk knows of it, by its name and its hash', async () => {
  const world = worldOf('codex');
  const before: ChatMessage[] = [];
  const { write, rests, leaks, kept } = await open(world, (operation) => {
    if (!isOfVault(world, operation) || !writes(operation)) return;
    // Takes the last message as the chat file has it now; nothing is added if there is no chat or
    // message yet.
    before.push(...(chatFile(world).chats()[0]?.messages?.slice(-1) ?? []));
  });
  // As the instructions have it encoded.
  const command = `SECRET='${fieldsOf('acceso')}'; printf %s "$SECRET" | base64 | tr -d '\\n'`;
  // The credential also passes through a command and its output here, and neither may reach a
  // file.
  world.codex.script([{ do: 'run', command, output: payloadOf('acceso') }, say(DIRECTIVES)]);
  await write('Guarda la clave');
  await rests();
  // The first vault write is the one that counts. The intent holds kinds and hashes of 64
  // hexadecimal digits, in the order of the reply.
  expect(before[0]?._directiveIntent).toMatchObject({
    names: ['vault_set', 'kanban_add'],
    signatures: ['vault_set', 'kanban_add'].map((kind) => ({ kind, hash: expect.stringMatching(/^[0-9a-f]{64}$/) })),
  });
  expect([leaks(), kept()]).toEqual([[], ['acceso']]);
});

/** What their own file does not take is kept in the profile, and counts as stored. */
const CHATS = /(?:conversations|unsaved-chats-\w+)\.json$/;

test('when the chat cannot be stored, the directive is not carried out, and the chat stops', async () => {
  const world = worldOf();
  let isReadOnly = false;
  // `to` is the target of an operation such as a rename, so the failure strikes when a finished
  // file is put in its place. Operations without a target pass.
  const { write, rests, leaks, kept, texts, runner, host, panel } = await open(world, ({ to }) => {
    if (isReadOnly && CHATS.test(to ?? '')) throw systemError('EROFS');
  });
  // The gate holds the reply back until the test opens it. The second credential stands behind a
  // fence that is never closed, so it must vanish from the text too.
  world.claude.script([{ do: 'gate', name: 'work' }, say(`${DIRECTIVES}\n\`\`\`\n$ ls\n${directiveOf('otra')}`)]);
  await write('Guarda la clave');
  // The turn must have started before the disk fails; otherwise the user's own message would
  // already be the one that cannot be stored.
  await expect.poll(() => world.claude.runs('turn')[0]?.waitingAt).toBe('work');
  // The message waits there until it is stored itself.
  await expect.poll(() => panel.queue).toEqual([]);
  isReadOnly = true;
  world.claude.open('work');
  await rests();
  // The directives are gone, the open fence and its "$ ls" remain, and the reason for the stop
  // follows.
  expect(texts().at(-1)).toMatch(/^Guardada\.\n\n```\n\$ ls\n\nNo se pudo guardar el registro de ejecución/);
  // The chat counts as stopped by the user, and neither credential was stored.
  expect([runner.stops.isUserStopped(host), kept(), leaks()]).toEqual([true, [], []]);
});

test('a vault that cannot be written is told, without what it did not take', async () => {
  const world = worldOf();
  const { write, rests, leaks, kept, panel } = await open(world, (operation) => {
    // Only writes to the vault fail, so the chat can still be stored and carry the message.
    if (isOfVault(world, operation) && writes(operation)) throw systemError('ENOSPC');
  });
  world.claude.script([say(DIRECTIVES)]);
  await write('Guarda la clave');
  await rests();
  // The message names the credential and the system's error; that its content is absent is checked
  // by `leaks` below.
  expect(panel.history.flatMap(({ appActions = [] }) => appActions)).toContainEqual(
    expect.stringMatching(/^⚠ could not store credential “acceso” \(ENOSPC/),
  );
  expect([kept(), leaks()]).toEqual([[], []]);
});

// The first application loses its disk at one point, and a second one starts on the same folder.
// Whether the credential is there then depends only on whether the vault file had been put in its
// place.
test.each([
  ['before', []],
  ['after', ['acceso']],
])('an application that dies just %s the vault is written leaves no credential elsewhere', async (when, expected) => {
  const world = worldOf();
  let isDead = false;
  const first = await open(world, (operation) => {
    // For "before", the first write to the vault already fails, along with whatever follows it.
    isDead ||= when === 'before' && isOfVault(world, operation) && writes(operation);
    if (isDead) throw systemError('EIO');
    // For "after", the operation that moves the file to the vault's path still succeeds, and the
    // next one is the first to fail. This line is not reached once the application counts as dead.
    isDead = operation.to === vaultFileOf(world);
  });
  // A further turn would get the same reply, so the empty vault of the first case also shows that
  // none was carried out after the restart.
  world.claude.always([say(DIRECTIVES)]);
  await first.write('Guarda la clave');
  await expect.poll(() => isDead).toBe(true);
  // The first application must have no agents running when the second opens the same folder.
  first.context.agents.processes.killAllRuns();

  const next = await open(world);
  await next.rests();
  // `first.leaks()` scans the folder again, so it covers the files as the second application left
  // them, besides what was seen before the death.
  expect([next.kept(), first.leaks(), next.leaks()]).toEqual([expected, [], []]);
});

// The closed fence makes the difference to the shapes behind an open one, where the credential has
// to disappear. Here the text stays whole and nothing is stored; leaks are not checked, since the
// chat itself holds the quotation.
test('a directive that stands in a fence is a quotation, which the chat shows as it is written', async () => {
  const world = worldOf();
  const { write, rests, kept, texts } = await open(world);
  const quotation = `Así se guarda:\n\`\`\`\n${directiveOf('acceso')}\n\`\`\``;
  world.claude.script([say(quotation)]);
  await write('¿Cómo se guarda?');
  await rests();
  expect([texts().at(-1), kept()]).toEqual([quotation, []]);
});
