// macOS has no call for its dictation: it is switched on and off by a click on its menu item.
import { type Answer, messageOf } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { outputOf } from '../../base/main/output.ts';
import { APP_NAME } from '../../base/product.ts';
import { waits } from '../waits.ts';
import type { DictationPorts } from './dictation-ports.ts';

const CLICK_DICTATION_ITEM = `tell application "System Events"
  set frontProcess to first application process whose frontmost is true
  repeat with barItem in menu bar items of menu bar 1 of frontProcess
    try
      repeat with menuEntry in menu items of menu 1 of barItem
        try
          set entryName to name of menuEntry
          if entryName contains "Dictat" or entryName contains "Dictad" then
            click menuEntry
            return "ok"
          end if
        end try
      end repeat
    end try
  end repeat
end tell
return "notfound"`;

const NOT_ALLOWED = /not authorized|assistive|accessibility|-1719|-25211/i;

function reasonOf(stdout: string, stderr: string): string {
  if (NOT_ALLOWED.test(stderr)) {
    return `Allow ${APP_NAME} in System Settings → Privacy & Security → Accessibility to use dictation`;
  }
  if (stdout.includes('notfound')) return 'Turn on macOS Dictation first: System Settings → Keyboard → Dictation';
  return stderr.trim().slice(0, 140) || 'could not start dictation';
}

export async function toggleMacDictation(clock: Clock, { processes }: DictationPorts): Promise<Answer> {
  try {
    const child = processes.spawn('/usr/bin/osascript', ['-e', CLICK_DICTATION_ITEM], {
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const { stdout, stderr, timedOut } = await outputOf(clock, child, { timeoutMs: waits.systemDictation });
    if (timedOut) {
      processes.killTree(child);
      return { ok: false, error: 'dictation trigger timed out' };
    }
    return stdout.text.includes('ok') ? { ok: true } : { ok: false, error: reasonOf(stdout.text, stderr.text) };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}
