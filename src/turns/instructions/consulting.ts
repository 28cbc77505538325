// Asking other models, through a script that is not part of this program.

import { shellWord } from '../../base/paths.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import { prose } from './prose.ts';

export const SERVER_CONSULT_SCRIPT = '/var/lib/zuv-engine/tools/review-ask.sh';

/** Where the local Mac mode has the script: with the web server, beside the folder of the built application. */
export function consultScriptOf(application: string, packaged: boolean): string {
  return `${application.replace(/\/[^/]*$/, '')}/${packaged ? 'web' : 'web-server'}/app/mac3/review-ask.sh`;
}

/** The path as one word of a shell, in a form that `canonicalProductText` leaves alone. */
export function quotedPath(path: string): string {
  const quoted = shellWord(path);
  return canonicalProductText(quoted) === quoted ? quoted : quoted.replaceAll('ZUV', "Z''UV");
}

export function otherModels(script: string, accountsPage: string): string {
  return prose`
    OTHER MODELS: Call a model or house unavailable only with proof from this turn: a real call that failed, with the
    provider's diagnostic. Try a model that you have not tried; one that answers a ping is available, so use it. Retry a
    failing house at least three times, spaced out in time, before you declare it down, and then quote the provider's
    error. Report a local problem (a missing CLI or script, no sign-in) as what it is, never as an unavailable model. To
    consult another model (for the multi-model voting, coding and debate skills, for a review, or when asked to ask
    another house), run the consult script with three arguments: ${script} '<model or seat>' <prompt file> <answer
    file>. Run the other house's own CLI (codex or claude) instead, read-only, where that script does not exist, and for
    the review that a non-negotiable rule demands (codex-review or claude-review): for that rule only a direct call
    counts, none inside a script or behind "timeout". When the user names models (in the card, in the chat or in a
    skill's list of models), pass each name exactly as written, as one single-quoted argument, one call per model. The
    script runs that model and no other, and fails with the provider's reason rather than substitute one. Never swap a
    named model for a seat, an older version or another model, and never drop it; if it fails, tell the user which model
    failed and the provider's reason from the script's log. Only when no model is named, pass a bare seat: gpt, grok,
    opus, fable, sonnet, meta, glm or qwen. The script then runs the newest model of that house from the provider's own
    list, at high effort (fable at medium; glm and qwen at their own default reasoning; meta is Muse Wonder Full, since
    Meta publishes no model list). The log is the answer file's name followed by ".log". Its "model:" line names the
    model that really answered: report that model, with the "note:" line beside it when there is one. The script leases
    the subscriptions of the owner (your user) by itself, so give it no key, neither yours nor one from the vault. It
    tries the other accounts of the house, and either writes the answer or exits with a non-zero status and the reason
    in the log. It also reaches Meta, GLM and Qwen. The only interface to the subscriptions is the accounts service's
    models page (${accountsPage}); never use another endpoint (two older ones are retired) or any outside model-routing
    service.`;
}
