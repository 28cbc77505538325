import { hintOf, parseAccelerator } from '../../accelerator.ts';
import type { EntryView } from '../../surface-messages.ts';
import type { MenuItem, MenuRole } from '../../surfaces.ts';
import type { Action, Roles, StandardItem } from './roles.ts';
import type { World } from './worlds.ts';

/** An item as plain data, with what its role brings filled in. */
export interface MenuData {
  type?: 'separator';
  label?: string;
  role?: MenuRole;
  accelerator?: string;
  enabled?: boolean;
  submenu?: MenuData[];
}

/** One menu in its three forms: what a window draws, what a test reads, and what its items do. */
export interface Menu {
  entries: EntryView[];
  data: MenuData[];
  /** Does what the item is for. Does nothing when it is gone or disabled: a window may still show an older menu. */
  run(id: string, world: World | undefined): void;
  /** Does what the item at this path of labels is for. Throws when it is absent, disabled or only opens a submenu. */
  choose(labels: string[], world: World | undefined): void;
}

export type BuildMenu = (items: MenuItem[]) => Menu;

function complaintAbout(data: MenuData[] | undefined, [label, ...rest]: string[]): string | undefined {
  if (label === undefined) return data && 'it only opens a menu';
  const item = data?.find((candidate) => candidate.label === label);
  if (item) return item.enabled ? complaintAbout(item.submenu, rest) : `"${label}" is disabled`;
  return `there is no "${label}" among ${JSON.stringify(data?.flatMap((other) => other.label ?? []) ?? [])}`;
}

const idOf = (parent: string, label: string, namesakesBefore: number) =>
  `${parent}${JSON.stringify(label)}${namesakesBefore}`;

export function buildMenu(items: MenuItem[], roles: Roles, mac: boolean): Menu {
  const actions = new Map<string, Action>();

  function read(level: StandardItem[], parent: string, reachable: boolean) {
    const entries: EntryView[] = [];
    const data: MenuData[] = [];
    for (const item of level) {
      if (item.type === 'separator') {
        entries.push('separator');
        data.push({ type: 'separator' });
        continue;
      }
      const standard = item.role ? roles[item.role] : item;
      const { label = standard.label ?? '', accelerator = standard.accelerator, submenu = standard.submenu } = item;
      const enabled = reachable && item.enabled !== false;
      const id = idOf(parent, label, data.filter((earlier) => earlier.label === label).length);
      const keys = accelerator ? parseAccelerator(accelerator, mac) : undefined;
      const inner = submenu && read(submenu, id, enabled);
      if (enabled && !inner) actions.set(id, standard.action ?? (() => item.click?.()));
      entries.push({
        id,
        label,
        enabled,
        hint: keys && hintOf(keys, mac),
        keys: standard.browserKeys ? undefined : keys,
        submenu: inner?.entries,
      });
      data.push({ label, role: item.role, accelerator, enabled, submenu: inner?.data });
    }
    return { entries, data };
  }

  const { entries, data } = read(items, '', true);
  const run: Menu['run'] = (id, world) => actions.get(id)?.(world);
  return {
    entries,
    data,
    run,
    choose(labels, world) {
      const complaint = complaintAbout(data, labels);
      if (complaint) throw new Error(`Cannot choose ${labels.join(' › ')}: ${complaint}.`);
      const id = labels.reduce((parent, label) => idOf(parent, label, 0), '');
      run(id, world);
    },
  };
}
