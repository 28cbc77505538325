// Traces why a Codex thread was or was not continued, in an application that was started with `ZUV_DEBUG_RESUME` set.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { PRIVATE } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';

/** Appends one JSON line, or nothing without the variable. Never fails. */
export function traceResume(
  { services }: Pick<MainContext, 'services'>,
  record: { ev: string; [field: string]: unknown },
): void {
  const { fs, env, folders } = services;
  if (!env.ZUV_DEBUG_RESUME) return;
  const { O_WRONLY, O_APPEND, O_CREAT, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
  attempt(() => {
    // Anybody can put something under this name: a link to a file of the user's, or a pipe that nobody reads.
    const flags = O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK;
    const file = fs.openSync(join(folders.temp, 'zuv-resume-debug.log'), flags, PRIVATE);
    try {
      fs.writeSync(file, `${JSON.stringify(record)}\n`);
    } finally {
      fs.closeSync(file);
    }
  });
}
