import type { Answer } from '../../base/answer.ts';
import type { Environment } from '../../base/main/services.ts';

export function findChromium(env: Environment): Answer<{ path: string }> {
  return { ok: true, path: env.ZUV_BROWSER ?? '/usr/bin/chromium' };
}
