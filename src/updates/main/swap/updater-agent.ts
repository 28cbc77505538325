// An updater outside the application, run by macOS itself: a release that does not start could not bring the next one.
import { dirname, join } from 'node:path';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { PRIVATE, PRIVATE_FOLDER, writeFileWhole } from '../../../base/main/write.ts';
import { shellWord } from '../../../base/paths.ts';
import { MiB } from '../../../base/sizes.ts';
import { escapeHtml } from '../../../ui/escape.ts';
import type { UpdateBase } from '../parts.ts';
import { isKnownBundle, runningBundle } from '../places.ts';
import { readShipped } from './script.ts';

const LAUNCHCTL = '/bin/launchctl';
const LAUNCHCTL_MS = 10_000;
/**
 * In seconds, as StartInterval counts: 4 × 60 × 60 = 14,400.
 */
const EVERY_4_HOURS = 14_400;

export interface UpdaterPaths {
  folder: string;
  script: string;
  log: string;
  /**
   * The one file outside `folder`: launchd looks for a user's agents in Library/LaunchAgents.
   */
  definition: string;
  /** What the script must know of the application. */
  application: string;
}

export function updaterPaths({ folders, updates }: Pick<Services, 'folders' | 'updates'>, profile: string) {
  const folder = join(profile, 'updater');
  return {
    folder,
    script: join(folder, 'zuv-updater.sh'),
    log: join(folder, 'updater.log'),
    definition: join(folders.home, 'Library/LaunchAgents', `${updates.agentLabel}.plist`),
    application: join(folder, 'application'),
  } satisfies UpdaterPaths;
}

export function updaterPlistBody(label: string, { script, log }: Pick<UpdaterPaths, 'script' | 'log'>): string {
  // Paths and the label go into XML, so a folder named A&B has to become A&amp;B or the definition
  // could not be parsed.
  const text = (value: string) => `<string>${escapeHtml(value)}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>${text(label)}
  <key>ProgramArguments</key><array>${text('/bin/sh')}${text(script)}</array>
  <key>EnvironmentVariables</key><dict><key>ZUV_REPARA_DESACOPLADO</key>${text('1')}<key>ZUV_UPD_SILENCIOSO</key>${text('1')}</dict>
  <key>StartInterval</key><integer>${EVERY_4_HOURS}</integer>
  <key>RunAtLoad</key><false/>
  <key>StandardOutPath</key>${text(log)}
  <key>StandardErrorPath</key>${text(log)}
</dict>
</plist>
`;
}

/** Writes a file. True when it was not the same already. */
function replace(fs: FileSystem, file: string, text: string, mode: number): boolean {
  // A file that is missing, unreadable or beyond the limit counts as different and is written. The
  // mode is not compared, so an equal text keeps whatever mode the file has.
  const installed = readFileBounded(fs, file, MiB);
  if (installed.ok && installed.text === text) return false;
  writeFileWhole(fs, file, text, mode);
  return true;
}

export function createUpdaterAgent({ context, runTool }: UpdateBase): { ensureUpdaterAgent(): Promise<boolean> } {
  const { services, profile } = context;
  const { fs, updates } = services;
  const paths = updaterPaths(services, profile);

  /**
   * Tells the script which application is installed. A copy that was opened from a disk image says nothing about that.
   */
  function leaveApplication(): void {
    const cur = runningBundle(services);
    // Returns without touching the file, so the place that an earlier run recorded stays valid.
    if (!isKnownBundle(cur)) return;
    // Throws when the folder of the application is not writable for this user, and so ends the
    // function before anything is recorded.
    fs.accessSync(dirname(cur), fs.constants.W_OK);
    const settings = {
      CUR: cur,
      UPDATE_HOST: updates.host,
      UPDATE_KEY: updates.key,
      BUNDLE_ID: updates.bundleId,
      SIGNING_LEAF: updates.signingLeaf,
    };
    // One NAME=value line for each setting, quoted for the shell: CUR='/Applications/Telvano.app'.
    // A space in a path therefore stays inside its word.
    const lines = Object.entries(settings).map(([name, value]) => `${name}=${shellWord(value)}\n`);
    replace(fs, paths.application, lines.join(''), PRIVATE);
  }

  return {
    async ensureUpdaterAgent() {
      // Without a label there is neither a name for the definition nor a service to address.
      if (!services.packaged || !updates.agentLabel) return false;
      const isInPlace = await attemptAsync(async () => {
        // Comes first, so that launchd is never pointed at a script that is not there. If the
        // application lacks its updater, `readShipped` throws and the answer is false.
        replace(fs, paths.script, readShipped(services), PRIVATE_FOLDER);
        // Needed because `replace` leaves a script with the right text alone, even if its mode has
        // been changed.
        attempt(() => fs.chmodSync(paths.script, PRIVATE_FOLDER));
        // Attempted on its own: if the place cannot be recorded, the agent is still registered.
        attempt(leaveApplication);
        const domain = `gui/${process.getuid?.()}`;
        // launchd keeps the definition it has loaded, so a changed one takes effect only after the
        // old service is booted out. An unchanged one skips that.
        if (replace(fs, paths.definition, updaterPlistBody(updates.agentLabel, paths), 0o644)) {
          await runTool(LAUNCHCTL, ['bootout', `${domain}/${updates.agentLabel}`], LAUNCHCTL_MS);
        }
        // Asked for every time, since the agent may have been unloaded while its file stayed. The
        // answer is not looked at, because launchctl also reports an error for a service that is
        // loaded already.
        await runTool(LAUNCHCTL, ['bootstrap', domain, paths.definition], LAUNCHCTL_MS);
        return true;
      });
      return isInPlace === true;
    },
  };
}
