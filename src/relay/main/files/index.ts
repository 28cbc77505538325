// The files of the data root, for the web server.
import { join } from 'node:path';
import { isProgram } from '../../../base/main/programs.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { PYTHON } from './python.ts';
import { tamanosCarpetas } from './sizes/index.ts';
import { createFilesThread } from './thread/client.ts';

export function createFiles({ services, profile }: Pick<MainContext, 'services' | 'profile'>) {
  const { clock, folders, fs, platform } = services;
  const thread = createFilesThread(clock, join(folders.application, 'relay-files.cjs'));
  const sizes = tamanosCarpetas({ services, cacheFolder: profile });
  if (platform === 'linux' && !isProgram(fs, PYTHON))
    console.error(`[archivos] falta ${PYTHON}: desde la web no se podrá guardar, crear, renombrar ni borrar`);

  return {
    filesEnHilo: thread.filesEnHilo,
    pon: sizes.pon,
    settled: thread.settled,
    finish: thread.finish,

    /** Ends the thread and what it measures; whatever is asked later is refused. */
    end(): void {
      thread.end();
      sizes.end();
    },
  };
}

export type Files = ReturnType<typeof createFiles>;
