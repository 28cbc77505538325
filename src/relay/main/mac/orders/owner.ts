import { startedAt } from '../../../../agents/main/processes/process-table.ts';
import { attempt } from '../../../../base/answer.ts';
import { type Fields, numberOf, textOf } from '../../../../base/json.ts';
import type { Services } from '../../../../base/main/services.ts';

/** The process of an agent, by which the connector knows who ordered what. Its id alone would be given out again. */
export interface Owner {
  /** Names the start of the machine, in 32 hexadecimal digits. */
  boot: string;
  pid: number;
  /** When the process began, in ticks since then. */
  start: number;
}

export const isOwner = ({ boot, pid, start }: Owner): boolean => /^[0-9a-f]{32}$/.test(boot) && pid > 0 && start > 0;

export const ownerFrom = ({ boot, pid, start }: Fields): Owner => ({
  boot: textOf(boot),
  pid: numberOf(pid),
  start: numberOf(start),
});

export const isSame = (one: Owner, other: Owner): boolean =>
  one.pid === other.pid && one.start === other.start && one.boot === other.boot;

type System = Pick<Services, 'fs' | 'platform'>;

function ownerOf(system: System, pid: number): Owner[] {
  const [boot = '', start] = startedAt(system, pid).split(' ');
  const owner = { boot: boot.replaceAll('-', '').toLowerCase(), pid, start: numberOf(start) };
  return isOwner(owner) ? [owner] : [];
}

/**
 * The processes that one has launched in its place. What npm installs as a program may only launch the real one, which
 * then orders on the Mac. That reads the same input, unlike anything else that an agent starts.
 */
function launchedBy({ fs }: System, pid: number): number[] {
  const inputOf = (id: number) => attempt(() => fs.readlinkSync(`/proc/${id}/fd/0`));
  const listed = attempt(() => fs.readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8')) ?? '';
  const children = listed.split(' ').map(Number).filter(Boolean);
  return children.filter((child) => inputOf(child) === inputOf(pid));
}

/** The owners that a process stands for: itself, and the one that it has launched. None when it is no longer there. */
export const ownersOf = (system: System, pid: number | undefined): Owner[] =>
  pid ? [pid, ...launchedBy(system, pid)].flatMap((id) => ownerOf(system, id)) : [];
