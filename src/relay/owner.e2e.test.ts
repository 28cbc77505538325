// What the engine does for the pages and the Mac of its owner, asked over the real socket.
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MODELS } from '../../test/agent-work.ts';
import { engineWorld, startEngine, turnOf } from '../../test/engine.ts';
import { put } from '../../test/files.ts';
import { fileOf, startConnector } from '../../test/mac-connector.ts';
import { testMachine } from '../../test/machine.ts';
import { errorLog } from '../../test/profile.ts';
import { createWorld } from '../../test/world.ts';
import { recordOf } from '../base/json.ts';
import { STOPPED_BY_USER } from '../chat/endings.ts';

const PHOTO = Buffer.from('a photo that only the Mac has');
/**
 * The empty colour is needed: isNote refuses a note whose colour is no string.
 */
const NOTE = { id: 'n', ref: 'compra', html: '<p>Dos kilos de café</p>', color: '' };
/**
 * The ids are numbers here, while the answer below has "n1" and "n2".
 */
const FLOW =
  '{"nodos": [{"id": 1, "tipo": "inicio", "titulo": "Empezar"}, {"id": 2, "tipo": "fin", "titulo": "Acabar"}]}';

test('a saved file, a pasted one, a flow, a cited note and a stop go the whole way', async () => {
  const world = engineWorld();
  // Without a positive whole number or a UUID as `rev`, readPage would not accept the file.
  const notes = JSON.stringify({ rev: 1, datos: { notas: [NOTE] } });
  put(world.root, { '.zuv/paginas/notas.json': notes, 'Web/nota.txt': 'antes' });
  const { ownersMac } = testMachine(world.env.TMPDIR ?? '');
  mkdirSync(ownersMac.orders);
  // Only a read gets the photo. Any other question, such as the cancelling at the end, is just
  // confirmed.
  const { questions } = await startConnector(ownersMac.fileSocket, (question) =>
    question.op === 'read' ? fileOf(PHOTO)(question) : { ok: true },
  );
  const { web, turn, runs } = await startEngine(world);

  const explore = async (op: string, p: string, more = {}) =>
    recordOf((await web.call('files:op', [{ root: world.root, op, p, ...more }])).value);
  expect(await explore('list', 'Web')).toMatchObject({ items: [{ name: 'nota.txt' }], tamCalculando: true });
  const { ver } = await explore('read', 'Web/nota.txt');
  // Hands back the `ver` that came with the read, so the read has to come first.
  const saved = await explore('write', 'Web/nota.txt', { ver, b64: Buffer.from('después').toString('base64') });
  const textOf = (name: unknown) => readFileSync(join(world.root, String(name)), 'utf8');
  // `anterior` is a path below the root, and the file there holds the text from before the write.
  // Both are read from the disk, not from the answer.
  expect([textOf('Web/nota.txt'), textOf(saved.anterior)]).toEqual(['después', 'antes']);

  // Nothing has ever been attached here.
  const path = join(world.root, '.zuv/attachments/foto.png');
  expect(await web.call('attach:from-mac', [path])).toMatchObject({ value: { ok: true, path, bytes: PHOTO.length } });
  expect(readFileSync(path).equals(PHOTO)).toBe(true);

  // The order matters: the first script serves the flow, the second holds the chat turn at a gate
  // until it is stopped.
  world.claude.script([{ do: 'say', text: FLOW }], [{ do: 'gate', name: 'work' }]);
  const reqId = `mac3flujo-${Date.now().toString(36)}abcdef`;
  const flow = await web.call('mac3:flujo-ia', [{ reqId, descripcion: 'Comprar', modelo: MODELS.claude }]);
  expect(flow).toMatchObject({ value: { ok: true, flujo: { nodos: [{ id: 'n1' }, { id: 'n2' }] } } });

  // Not awaited yet, since the turn cannot end while its run waits at the gate.
  const answer = turn('Haz [notas: compra]', 'r');
  await expect.poll(() => runs().at(-1)?.waitingAt, { timeout: 30_000 }).toBe('work');
  const { pid, stdin } = runs().at(-1) ?? {};
  // The paragraph's tags become line feeds, which are trimmed at the ends, so the bare sentence is
  // left in the note's JSON line.
  expect(stdin).toContain('"texto":"Dos kilos de café"');
  await web.order('chat:abort', ['r', STOPPED_BY_USER]);
  expect(await answer).toMatchObject({ value: { aborted: true } });
  // The process id ties the cancelling to the very run that was stopped.
  const duenos = expect.arrayContaining([expect.objectContaining({ pid })]);
  // Polled, because the question to the Mac may arrive after the turn's answer.
  await expect.poll(() => questions.at(-1)).toMatchObject({ op: 'cancelaDuenos', duenos });
  // Stands last so that it covers all the steps above.
  expect(errorLog(world)).toEqual([]);
});

test("on a data root from elsewhere the user's skills reach Claude and can be deleted, and a project's CLAUDE.md counts", async () => {
  const world = createWorld();
  world.claude.signIn();
  // Both skills get this same text, so only their folders tell them apart: "mia" is deleted by its
  // folder's name although the text says "facturas".
  const text = '---\nname: facturas\n---\nSuma.';
  put(world.root, {
    '.zuv/root-id': 'zuv-elsewhere',
    '.zuv/kanban.json': '{}',
    '.zuv/skills/facturas/SKILL.md': text,
    'tienda/CLAUDE.md': 'Usa tabuladores.',
  });
  put(world.home, { '.claude/skills/mia/SKILL.md': text });
  const { web, runs } = await startEngine(world);
  // The project's folder is the working directory, which is what brings its CLAUDE.md into the
  // rules checked below.
  const request = { ...turnOf('Hola', 'r'), cwd: join(world.root, 'tienda') };
  expect(await web.call('chat:send', [request])).toMatchObject({ value: { text: 'Done.' } });
  expect(runs().at(-1)?.rules).toContain("(this workspace's CLAUDE.md)\nUsa tabuladores.");
  const found = () => readdirSync(join(world.home, '.claude/skills'));
  // "facturas" was put only under the data root, so finding it in the home folder shows that it
  // was brought there. Waiting for both also makes sure that "mia" is present before it is
  // deleted.
  await expect.poll(found).toEqual(expect.arrayContaining(['facturas', 'mia']));
  expect(await web.call('skill:delete', [{ name: 'mia' }])).toMatchObject({ value: { ok: true } });
  expect(found()).not.toContain('mia');
});
