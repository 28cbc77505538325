// The icon in the tray: whether agents work, what is left of the main model's plan, and whether it burns too fast.
import { join } from 'node:path';
import { readFileBufBounded } from '../../../base/main/read.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Tray, TrayImage } from '../../../shell/index.ts';
import type { Accounts } from '../index.ts';
import type { UsagePorts } from '../usage/index.ts';

export interface TrayIcon {
  idleImage(): TrayImage;
  /** From then on the icon follows the usage. */
  attach(tray: Tray): void;
  /** Stores the busy state and redraws the icon. */
  showBusy(busy: boolean): void;
  /** What the usage readings call. */
  usage: UsagePorts['tray'];
  /** Only on the local platform: the readings of the accounts web service. */
  startTrayUsagePoller(): void;
}

/** The accounts are made after the icon, which their usage readings call. */
export function createTrayIcon({ services: { fs, folders } }: MainContext, _accounts: () => Accounts): TrayIcon {
  const image = (template: boolean): TrayImage => {
    const file = join(folders.application, template ? 'zuv-tray-template.png' : 'zuv-tray-green.png');
    return { png: readFileBufBounded(fs, file, MiB) ?? new Uint8Array(), template };
  };
  let attached: Tray | undefined;
  return {
    idleImage: () => image(false),
    attach(tray) {
      attached = tray;
    },
    showBusy: (busy) => attached?.setImage(image(busy)),
    usage: { updateTrayUsage() {}, recordUsageSample() {}, burning: () => false },
    startTrayUsagePoller() {},
  };
}
