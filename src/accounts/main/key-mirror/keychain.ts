import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';

const TOOL = '/usr/bin/security';
const SERVICE = 'Telvano · Zazu';
const ACCOUNT = 'modelos';
const ITEM = ['-s', SERVICE, '-a', ACCOUNT];
const NOT_FOUND = 44;

/** Handles the keychain item. That holds the key's Base64, so no command line ever holds more than such characters. */
export function createKeychainItem({ spawnSync }: Pick<Services, 'spawnSync'>) {
  const run = (args: string[], input?: string) =>
    spawnSync(TOOL, args, { input, encoding: 'utf8', timeout: waits.keychainTool });

  return {
    holds(secret: string): boolean {
      const { status, stdout } = run(['find-generic-password', ...ITEM, '-w']);
      return status === 0 && stdout.trim() === secret;
    },
    /** Stores the secret through the tool's own input: every process's arguments are there for all to see. */
    put(secret: string): void {
      run(['-i'], `add-generic-password -U -s "${SERVICE}" -a "${ACCOUNT}" -w ${secret}\n`);
    },
    remove: () => run(['delete-generic-password', ...ITEM]).status,
    isGone: () => run(['find-generic-password', ...ITEM]).status === NOT_FOUND,
  };
}
