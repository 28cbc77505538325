// The desktop of an application that runs on a server, where nobody sits. Its user has a browser somewhere else, and what
// that cannot do either is told to him and to the caller.
import { dirname } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { Shell } from '../../shell/index.ts';
import type { WebDesk } from './desk/index.ts';

const NO_BROWSER_YET = 'El servidor todavía está arrancando.';
const NOT_AVAILABLE = 'Archivo no disponible para descargar';
const outside = (root: string) =>
  `Está fuera de la carpeta de datos del servidor, ${root}. Pide a un agente que lo copie allí.`;
const NOT_ALLOWED = 'URL no permitida';
const NO_PICTURES = 'Para copiar una imagen, selecciónala y pulsa Ctrl+C.';

interface Parts {
  /** The desk, which is there once browsers are served. */
  desk(): Pick<WebDesk, 'pickFolder' | 'offer' | 'offerPath' | 'isOutside' | 'root'> | undefined;
  /** Shows the user a sentence. */
  show(sentence: string): void;
}

export function webShell(shell: Shell, { desk, show }: Parts): Shell {
  let copied = '';

  /** Shows a sentence after the caller's own notice, which says less and would take the place of this one. */
  const tell = (sentence: string) => void setImmediate(show, sentence);

  function fail(sentence: string): never {
    tell(sentence);
    throw new Error(sentence);
  }

  const ready = () => desk() ?? fail(NO_BROWSER_YET);

  async function openPath(path: string): Promise<string> {
    const isOffered = attempt(() => {
      ready().offerPath(path);
      return true;
    });
    if (isOffered) return '';
    const open = desk();
    return open?.isOutside(path) ? outside(open.root) : NOT_AVAILABLE;
  }

  return {
    ...shell,
    dialogs: {
      /** Fails: nobody sees the question, so it has no answer. */
      async message({ message, detail = '' }) {
        console.error(`${message}\n${detail}`.trim());
        tell(message);
        throw new Error('Este diálogo necesita una interacción web explícita: message');
      },
      async error(_title, message) {
        console.error(message);
        tell(message);
      },
      pickFolder: async (options) => ready().pickFolder(options),
    },
    // The server's own clipboard holds nothing that the user has copied.
    clipboard: {
      readText: async () => copied,
      async writeText(text) {
        ready().offer({ kind: 'clipboard', text });
        copied = text;
      },
      readPng: async () => null,
      writePng: async () => fail(NO_PICTURES),
      readFlavour: async () => '',
    },
    notifications: {
      async show({ body }) {
        tell(body);
        return true;
      },
    },
    opener: {
      openPath,
      openText: openPath,
      async showInFolder(path) {
        const error = await openPath(dirname(path));
        // Not every caller looks at the answer.
        if (error) tell(error);
        return error;
      },
      async openExternal(address) {
        const url = attempt(() => new URL(address));
        const isAllowed = /^https?:$/.test(url?.protocol ?? '') && !url?.username && !url?.password;
        if (!url || !isAllowed) return fail(NOT_ALLOWED);
        ready().offer({ kind: 'link', url: url.href });
      },
    },
  };
}
