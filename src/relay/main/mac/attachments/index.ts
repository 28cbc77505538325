// Attachments that were pasted on the owner's Mac and that only it has.
import { basename, dirname, normalize } from 'node:path';
import { codeOf } from '../../../../base/answer.ts';
import { noteFault } from '../../../../base/faults.ts';
import type { Services } from '../../../../base/main/services.ts';
import { dataRoot, rootIsThere } from '../../../../workspaces/main/index.ts';
import { type AttachmentAnswer, AWAY, BAD_PATH, failed, MAC_TARDE, NOT_COPIED, TOO_MANY } from './answers.ts';
import { type Copy, traeUno } from './copy.ts';

export type { AttachmentAnswer } from './answers.ts';

interface Waiting extends Copy {
  /** Answers who has asked. Only the first answer counts. */
  answer(answer: AttachmentAnswer): void;
  stopWaiting(): void;
}

const MAC_A_LA_VEZ = 4;
const MAC_COLA_MAX = 64;
const NAME_MAX = 200;
const MAC_PLAZO = 120_000;
/** How long after its time a copy may still end by itself, and one that is just getting its name. */
const GRACE = 500;
const GRACE_OF_NAMING = 10_000;

function isAttachment(path: unknown): path is string {
  if (typeof path !== 'string' || path.includes('\0') || path !== normalize(path) || path.endsWith('/')) return false;
  const name = basename(path);
  return dirname(path) === dataRoot.attachmentsDir && name.length <= NAME_MAX && !name.startsWith('.');
}

/**
 * Answers what copies a file from the Mac. Its answer comes in time and never rejects, and a file that several ask for
 * is copied once.
 */
export function createAttachmentCopies(services: Services): (path: unknown) => Promise<AttachmentAnswer> {
  const { clock, env } = services;
  const macVuelo = new Map<string, Promise<AttachmentAnswer>>();
  const macCola = new Set<Waiting>();
  let running = 0;

  async function outcome(copy: Copy): Promise<AttachmentAnswer> {
    try {
      // Whoever touches a drive that does not answer hangs, and all agents with him.
      return rootIsThere({ services }) ? await traeUno(services, copy) : AWAY;
    } catch (failure) {
      noteFault(failure);
      return failed(NOT_COPIED, codeOf(failure));
    }
  }

  async function run(copy: Waiting): Promise<void> {
    function cut(): void {
      copy.isCut = true;
      copy.answer(MAC_TARDE);
    }
    let cancel = clock.after(copy.deadline - clock.monotonic() + GRACE, () => {
      if (copy.isPublishing) cancel = clock.after(GRACE_OF_NAMING, cut);
      else cut();
    });
    copy.answer(await outcome(copy));
    cancel();
    // What was answered too late keeps its place until here: the disk may still be at work on it.
    macVuelo.delete(copy.path);
    running--;
    runNext();
  }

  function runNext(): void {
    for (const copy of macCola) {
      if (running === MAC_A_LA_VEZ) return;
      macCola.delete(copy);
      copy.stopWaiting();
      running++;
      void run(copy);
    }
  }

  function ask(path: string): Promise<AttachmentAnswer> {
    const budget = Number(env.QOR_MAC_PLAZO_MS) || MAC_PLAZO;
    return new Promise((answer) => {
      const stopWaiting = clock.after(budget, () => {
        macCola.delete(copy);
        macVuelo.delete(path);
        answer(MAC_TARDE);
      });
      const deadline = clock.monotonic() + budget;
      const copy: Waiting = { path, deadline, isCut: false, isPublishing: false, answer, stopWaiting };
      macCola.add(copy);
    });
  }

  return async (path) => {
    if (!isAttachment(path)) return BAD_PATH;
    const known = macVuelo.get(path);
    if (known) return known;
    if (running + macCola.size >= MAC_A_LA_VEZ + MAC_COLA_MAX) return TOO_MANY;
    const answer = ask(path);
    macVuelo.set(path, answer);
    runNext();
    return answer;
  };
}
