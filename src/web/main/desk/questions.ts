// Which folder? The main process waits for the answer, however long the user is away. Several questions wait in turn.
import { freeName } from '../../../base/main/free-name.ts';
import type { Services } from '../../../base/main/services.ts';
import { createQueue } from '../../../base/queue.ts';
import type { FolderOptions } from '../../../shell/index.ts';
import type { NativeDialog } from '../../records.ts';
import { refuse } from '../gateway/failure.ts';
import { randomToken } from '../gateway/sessions.ts';
import type { Folders } from './folders.ts';

const OVERTAKEN = 'Selección obsoleta';

interface Question {
  dialog: NativeDialog;
  answer(path: string | null): void;
}

/** Asks the user for folders, one question after the other. `note` is told of the one in front whenever it changes. */
export function createQuestions(
  services: Pick<Services, 'fs'>,
  folders: Folders,
  note: (dialog: NativeDialog | null) => void,
) {
  const inTurn = createQueue();
  let asked: Question[] = [];
  /** A look through the files, which the user has begun himself. */
  let browsing: NativeDialog | undefined;

  const inFront = () => asked[0]?.dialog ?? null;
  const inHand = (id: unknown) => (asked[0]?.dialog.id === id ? asked[0] : undefined);

  async function dialogFor({ title, message, defaultPath, newFolder }: FolderOptions): Promise<NativeDialog> {
    const { id: defaultFolder, path } = folders.startingAt(defaultPath);
    return {
      id: randomToken(),
      kind: 'folder',
      title: title || 'Seleccionar carpeta del servidor',
      ...(message && { message }),
      defaultFolder,
      ...(newFolder && { newFolder: await freeName(services, path, newFolder) }),
    };
  }

  function settle(question: Question, path: string | null): void {
    asked = asked.filter((other) => other !== question);
    question.answer(path);
    note(inFront());
  }

  return {
    shown: (): NativeDialog | null => inFront() ?? browsing ?? null,
    isAsking: () => asked.length > 0,

    async pick(options: FolderOptions): Promise<string | null> {
      const dialog = await inTurn(() => dialogFor(options));
      return new Promise((answer) => {
        asked = [...asked, { dialog, answer }];
        browsing = undefined;
        note(inFront());
      });
    },

    browse(folder: string): void {
      browsing = { id: randomToken(), kind: 'browse', title: 'Archivos del servidor', defaultFolder: folder };
    },

    /** Answers what ends the question with that id. */
    toChoose(id: unknown): (path: string) => void {
      const question = inHand(id) ?? refuse(409, OVERTAKEN);
      return (path) => settle(question, path);
    },

    /** Answers what ends the question with that id, or the look through the files, without a folder. */
    toCancel(id: unknown): () => void {
      const question = inHand(id);
      if (question) return () => settle(question, null);
      if (!browsing || browsing.id !== id) refuse(409, OVERTAKEN);
      return () => {
        browsing = undefined;
      };
    },

    dismiss(): void {
      for (const question of asked) settle(question, null);
      browsing = undefined;
    },
  };
}
