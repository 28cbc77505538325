// The desktop of an application that runs on a server, where nobody sits. Whatever would need one says so to the user, and
// tells its caller that it has not happened.
import type { Shell } from '../../shell/index.ts';

export function webShell(shell: Shell, show: (sentence: string) => void): Shell {
  /** After the caller's own answer, whose notice says less and would take the place of this one. */
  const tell = (sentence: string) => void setImmediate(show, sentence);

  function refuse(what: string): string {
    const sentence = `${what} todavía no funciona desde el navegador.`;
    tell(sentence);
    return sentence;
  }

  const fail = (what: string) => Promise.reject(new Error(refuse(what)));
  const openPath = async () => refuse('Abrir archivos y carpetas');

  return {
    ...shell,
    dialogs: {
      async message({ message, cancelId }) {
        tell(message);
        return cancelId;
      },
      async error(_title, message) {
        console.error(message);
        tell(message);
      },
      async pickFolder() {
        refuse('Elegir una carpeta');
        return null;
      },
    },
    // The server's own holds nothing that the user has copied.
    clipboard: {
      readText: async () => '',
      writeText: () => fail('Copiar con los botones de la página'),
      readPng: async () => null,
      writePng: () => fail('Copiar una imagen'),
      readFlavour: async () => '',
    },
    notifications: { show: ({ body }) => tell(body) },
    opener: {
      openPath,
      openText: openPath,
      showInFolder: openPath,
      openExternal: () => fail('Abrir una página'),
    },
  };
}
