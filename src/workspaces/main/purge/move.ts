// The move stage. It can be asked again after a failure or a crash at any step, and goes on where the journals say.
import { resolve } from 'node:path';
import { messageOf } from '../../../base/answer.ts';
import { isMissing } from '../../../base/main/read.ts';
import { statusOf } from '../../../base/main/status.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import type { PurgeOptions } from '../../channels.ts';
import { wsBorraDeVerdad } from './delete.ts';
import { PurgeRefusal } from './failure.ts';
import { purgeRecordOf, textsOf } from './journals.ts';
import { wsCarpetaSegura, wsDentroR } from './paths.ts';
import { type Move, type Purger, save } from './purger.ts';
import { endProcesses, stopTurns, turnsIn } from './stop.ts';
import { deleteSessionState, realProjectsFolder, recordSessions, trashTranscripts } from './transcripts.ts';
import { confirmMoved, newEntryName, renameIntoTrash, wsPapelera } from './trash.ts';

const MESSAGE_CAP = 160;

function addWorkingFolders({ services: { fs }, folder, record }: Move, cwds: string[]): void {
  const inside = [folder, ...cwds].filter((cwd) => wsDentroR(fs, cwd, folder)).map((cwd) => resolve(cwd));
  record.cwds = [...new Set([...record.cwds, ...inside])];
}

async function takeAway(move: Move): Promise<void> {
  const { services, folder, record, stamp } = move;
  try {
    if (renameIntoTrash(move, folder, stamp)) return;
  } catch (failure) {
    if (isMissing(failure) && !statusOf(services.fs, folder)) return;
    throw new PurgeRefusal(`no se pudo mover la carpeta: ${messageOf(failure).slice(0, MESSAGE_CAP)}`);
  }
  record.enSitio = true;
  save(move);
  await wsBorraDeVerdad(services, folder);
  record.enSitio = undefined;
}

async function moveFolder(move: Move, cwds: string[]): Promise<void> {
  const { services, journals, root, folder, record } = move;
  if (record.enSitio) {
    throw new PurgeRefusal('un borrado de esa carpeta en su sitio quedó a medias: revísalo antes de seguir');
  }
  wsCarpetaSegura(services.fs, root, folder);
  journals.close(folder);
  await stopTurns(move, folder);
  await endProcesses(move, folder);

  // Nothing waits from here to the rename, so what was checked still holds there.
  addWorkingFolders(move, [...cwds, ...turnsIn(move, folder).map(([, cwd]) => cwd)]);
  const present = statusOf(services.fs, folder) !== undefined;
  if (present) record.destinos.push(move.stamp);
  save(move);
  recordSessions(move);
  if (!journals.isClosed(folder)) {
    throw new PurgeRefusal('esa carpeta ya no está cerrada (se decidió conservarla): no se mueve');
  }
  wsCarpetaSegura(services.fs, root, folder);
  if (present) await takeAway(move);
  record.movida = true;
}

/**
 * Moves the folder and its transcripts into the trash, and deletes what else the CLI keeps of them. `options` is null
 * for the page, which names no other workspaces: then the disk tells what others use.
 */
export async function moveStage(purger: Purger, folder: string, options: PurgeOptions | null): Promise<void> {
  const { services, journals } = purger;
  wsPapelera(purger);
  const movedBefore = confirmMoved(purger, folder);
  const record = purgeRecordOf(journals.records().get(folder));
  const otros = options ? textsOf(options.otros).map((other) => resolve(other)) : undefined;
  const move: Move = { ...purger, folder, record, stamp: newEntryName(services), otros };
  if (movedBefore) addWorkingFolders(move, textsOf(options?.cwds));
  else await moveFolder(move, textsOf(options?.cwds));
  save(move);

  const usedAgain = otros
    ? otros.some((other) => isAtOrBelow(other, folder))
    : movedBefore && statusOf(services.fs, folder) !== undefined;
  const realProjects = realProjectsFolder(move);
  if (realProjects && !usedAgain) await trashTranscripts(move, realProjects);
  await deleteSessionState(move);
  if (!usedAgain) await purger.cleanHistory(folder, record.cwds);
}
