import { type Answer, attemptAsync, messageOf } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { localPathOf } from '../markdown/index.ts';
import { copiedFiles } from './copied-files.ts';
import { exists, readImage } from './files.ts';

const NOT_AN_IMAGE = { ok: false, error: 'not an image' } as const;

async function copyImage({ shell, services: { fs } }: MainContext, path: string): Promise<Answer> {
  if (!(await exists(fs, path))) return { ok: false, error: 'not found' };
  try {
    if (!(await fs.promises.stat(path)).isFile()) return NOT_AN_IMAGE;
    // The browser decodes what it is given by its content, so every format that it can show will do.
    await shell.clipboard.writePng(await readImage(fs, path));
    return { ok: true };
  } catch (failure) {
    const error = messageOf(failure);
    return /Failed to .*decode/.test(error) ? NOT_AN_IMAGE : { ok: false, error };
  }
}

export function registerClipboard(context: MainContext): void {
  const { registry, shell } = context;
  registry.handle('clip:read', () => shell.clipboard.readText());
  registry.handle('clip:write', (text) => shell.clipboard.writeText(String(text ?? '')));
  registry.handle('clip:files', () => copiedFiles(context));
  registry.handle('clip:write-image', (path) => copyImage(context, localPathOf(textOf(path))));
  registry.handle('clip:image', async () => {
    const data = await attemptAsync(() => shell.clipboard.readPng());
    return data?.length ? { ok: true, data } : { ok: false };
  });
}
