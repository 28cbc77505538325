import type { Answer, Refusal } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';

declare module '../bridge/channels.ts' {
  interface Invokes {
    'app:quit'(): Refusal | undefined;
    'system:sleep'(): Answer;
    'fs:exists'(path: string): boolean;
    'file:read-buffer'(path: string): Uint8Array<ArrayBuffer> | null;
  }
  interface Sends {
    'tray:busy'(busy: boolean): void;
    'app:lang'(language: string): void;
    /** The page shows its first view. */
    'app:ready'(): void;
    'menu:set-new-panel-accel'(accelerator: string): void;
    /** A fault of the page's own code, for the error log. */
    'app:fault'(trace: string): void;
  }
  interface Events {
    'menu:new-panel': undefined;
    'menu:reset-sizes': undefined;
    'menu:ws': 'new' | 'rename' | 'skills' | 'loops' | 'vault' | 'delete';
    'open-settings': 'telegram' | 'shortcuts' | 'appearance' | 'subtasks';
    'open-import': 'claude' | 'cursor';
    'zuv:do-export': undefined;
    /** The main window is visible and focused. */
    'motion:active': boolean;
  }
}
