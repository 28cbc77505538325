import { pathToFileURL } from 'node:url';
import { attemptAsync } from '../../../base/answer.ts';
import { createQueue } from '../../../base/queue.ts';
import { CARRIER_KEYS, TOOLS } from '../../surface-messages.ts';
import type { Clipboard } from '../../surfaces.ts';
import { ISOLATED_WORLD } from '../documents.ts';
import { runEditCommand, type World, type Worlds } from './worlds.ts';

/** The bytes in one message: as base64 they stay well under a megabyte. */
const PIECE = 384 * 1024;
const TEXT = 'text/plain';
const PNG = 'image/png';
const FILE_LIST = 'text/uri-list';
/** The flavours that a page may read without a paste. */
const OPEN_FLAVOURS = [TEXT, 'text/html'];

/** Does `work` in a focused document, for the browser serves no other: one without the focus pretends for a moment. */
async function withFocus<T>(world: World, work: () => Promise<T>): Promise<T> {
  if (!(await world.ask('borrowFocus'))) return work();
  const pretend = (enabled: boolean) => world.command('Emulation.setFocusEmulationEnabled', { enabled });
  try {
    await pretend(true);
    return await work();
  } finally {
    await attemptAsync(() => pretend(false));
    await attemptAsync(() => world.ask('returnFocus'));
  }
}

async function read(world: World, type: string): Promise<Buffer | null> {
  const size = await withFocus(world, () => world.ask('readClipboard', type));
  if (size === null) return null;
  const bytes = Buffer.alloc(size);
  for (let start = 0; start < size; start += PIECE) {
    bytes.write(await world.ask('takePiece', start, start + PIECE), start, 'base64');
  }
  return bytes;
}

async function write(world: World, type: string, bytes: Buffer): Promise<void> {
  let start = 0;
  do {
    await world.ask('addPiece', start, bytes.toString('base64', start, start + PIECE));
    start += PIECE;
  } while (start < bytes.length);
  await withFocus(world, () => world.ask('writeClipboard', type));
}

/** The paths of the copied files. A paste hands over files without their paths; only the protocol tells those. */
async function caughtPaths(world: World): Promise<string[]> {
  const { frameTree } = await world.command<{ frameTree: { frame: { id: string } } }>('Page.getFrameTree');
  const { executionContextId: contextId } = await world.command<{ executionContextId: number }>(
    'Page.createIsolatedWorld',
    { frameId: frameTree.frame.id, worldName: ISOLATED_WORLD },
  );
  const objectGroup = 'copied-files';
  const paths: string[] = [];
  for (let index = 0; ; index++) {
    const expression = `${TOOLS}.caughtFiles()[${index}]`;
    const { result } = await world.command<{ result: { className?: string; objectId?: string } }>('Runtime.evaluate', {
      expression,
      contextId,
      objectGroup,
    });
    if (result.className !== 'File') break;
    // A copied picture is a file too, but one without a path.
    const file = await attemptAsync(() =>
      world.command<{ path: string }>('DOM.getFileInfo', { objectId: result.objectId }),
    );
    if (file?.path) paths.push(file.path);
  }
  await world.command('Runtime.releaseObjectGroup', { objectGroup });
  return paths;
}

async function readByPaste(world: World, type: string): Promise<string> {
  if (!(await world.ask('canCatchPaste'))) return '';
  await runEditCommand(world, CARRIER_KEYS.catchPaste, 'paste');
  const text = await world.ask('caughtText', type);
  if (text || type !== FILE_LIST) return text;
  return (await caughtPaths(world)).map((path) => pathToFileURL(path).href).join('\r\n');
}

export function createClipboard(worlds: Worlds): Clipboard {
  const enqueue = createQueue();

  /** Does one transfer at a time: the window holds the bytes of a single one. */
  function inTurn<T>(work: (world: World) => Promise<T>): Promise<T> {
    return enqueue(() => {
      const world = worlds.front();
      if (!world) throw new Error('El portapapeles necesita una ventana abierta.');
      return work(world);
    });
  }

  const readFlavour = (type: string) =>
    inTurn(async (world) =>
      OPEN_FLAVOURS.includes(type) ? ((await read(world, type))?.toString() ?? '') : readByPaste(world, type),
    );

  return {
    readText: () => readFlavour(TEXT),
    writeText: (text) => inTurn((world) => write(world, TEXT, Buffer.from(text))),
    readPng: () => inTurn((world) => read(world, PNG)),
    writePng: (png) => inTurn((world) => write(world, PNG, Buffer.from(png))),
    readFlavour,
  };
}
