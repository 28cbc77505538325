import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { StoreTrouble } from '../channels.ts';

type WriteTrouble = Exclude<StoreTrouble, 'replaced'>;

/** Tells the user of each trouble once, however often the store runs into it. */
export function createNotices(context: MainContext) {
  const { fs } = context.services;
  /** Left for the next start when the window has closed already: it may show other chats than the user last saw. */
  const replacedNote = join(context.profile, 'zuv-convs-replaced');
  let failing: WriteTrouble | undefined;
  let contested = false;
  /** What was said before any page had asked for the chats, when probably none was listening. */
  let unheard: Map<string, () => void> | undefined = new Map();

  function say(subject: string, send: () => void): void {
    unheard?.set(subject, send);
    attempt(send);
  }

  const tell = (trouble: StoreTrouble) => context.sendToPage('zuv:store-trouble', { trouble });

  function takeReplacedNote(): boolean {
    fs.unlinkSync(replacedNote);
    return true;
  }

  return {
    readOnly(why: string): void {
      say('read-only', () => context.sendToPage('zuv:store-readonly', { why }));
      context.logError(
        `conv store READ-ONLY — ${why} (the file on disk is untouched; ZUV will not write to it until it loads cleanly)`,
      );
    },

    writeFailed(trouble: WriteTrouble, why: string): void {
      if (failing === trouble) return;
      failing = trouble;
      attempt(() => tell(trouble));
      context.logError(`conv store NOT SAVED — ${why} (the changes wait in memory, and the write is tried again)`);
    },

    replaced(kept: string): void {
      if (!contested) {
        if (context.mainWin()) say('replaced', () => tell('replaced'));
        else attempt(() => fs.writeFileSync(replacedNote, ''));
      }
      contested = true;
      context.logError(`conv store REPLACED by another program — ${kept}`);
    },

    written({ overForeign }: { overForeign: boolean }): void {
      if (failing) context.logError('conv store saved again');
      failing = undefined;
      contested = overForeign;
    },

    /** A new page knows of nothing. Its load repeats a failed write, which then speaks for itself. */
    pageArrived({ repeat }: { repeat: boolean }): void {
      if (repeat) for (const send of unheard?.values() ?? []) attempt(send);
      if (attempt(takeReplacedNote)) attempt(() => tell('replaced'));
      unheard = undefined;
      failing = undefined;
      contested = false;
    },
  };
}

export type Notices = ReturnType<typeof createNotices>;
