const LOST_SIGN_IN =
  /session has ended|log ?in again|refresh_token_invalidated|invalid[_\s-]?grant|\b(?:unauthorized|401)\b/i;

/** Whether a failure text of the Codex CLI reads, anywhere in it, as a lost sign-in. */
export const isCodexAuthError = (failure: string): boolean => LOST_SIGN_IN.test(failure);
