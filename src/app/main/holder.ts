// A second start brings the first one's window to the front. Where that has none, it has to say so itself.
import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { APP_NAME } from '../../base/product.ts';
import { isServerEngine, type MainContext } from '../../bridge/main/context.ts';

/** The file that is there while an engine holds the profile. */
const markOf = ({ profile }: MainContext) => join(profile, 'engine-runs');

/** Notes whether an engine holds the profile from now on. */
export function noteHolder(context: MainContext): void {
  const { fs } = context.services;
  attempt(() => {
    if (isServerEngine(context.modes)) fs.writeFileSync(markOf(context), '');
    else fs.rmSync(markOf(context), { force: true });
  });
}

export function refuseSecondStart(context: MainContext): void {
  const { services, modes, profile, shell } = context;
  const isEngine = services.fs.existsSync(markOf(context));
  if (isEngine) console.error(`An engine of ${APP_NAME} holds ${profile}: end that one first.`);
  else if (modes.ZUV_WEB_MODE || isServerEngine(modes))
    console.error(`${APP_NAME} runs in ${profile} already: end that one first.`);
  shell.lifecycle.exit(isEngine || isServerEngine(modes) ? 1 : 0);
}
