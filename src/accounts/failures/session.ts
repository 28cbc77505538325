// Whether a failure means that the provider's session is gone.
import { shortText } from './short-text.ts';

const NO_SESSION_IN_JSON =
  /"(?:type|code)"\s*:\s*"[^"]*(?:authentication|invalid_api_key|unauthenticated)|"message"\s*:\s*"(?:not logged in|invalid api key)/i;
/** The first characters leave room for a prefix such as "Error: ". */
const NO_SESSION_IN_WORDS =
  /^.{0,11}(?:not logged in|failed to authenticate|please run `?\/login|run `?(?:claude|codex|grok|chatgpt) login|invalid api key|session (?:has )?expired)/i;

/** Whether the provider says that there is no session. */
export function esFalloDeSesion(diagnostic: unknown, status?: unknown): boolean {
  if (status === 401) return true;
  const text = shortText(diagnostic);
  return (text.startsWith('{') ? NO_SESSION_IN_JSON : NO_SESSION_IN_WORDS).test(text);
}

const LOST_SIGN_IN =
  /session has ended|log ?in again|refresh_token_invalidated|invalid[_\s-]?grant|\b(?:unauthorized|401)\b/i;

/** Whether a failure text of the Codex CLI reads, anywhere in it, as a lost sign-in. */
export const isCodexAuthError = (failure: string): boolean => LOST_SIGN_IN.test(failure);

/** Finds a tool's words: its 401 concerns that tool. "Please reauthenticate" is never ChatGPT's message. */
const OF_MCP_ORIGIN =
  /\bmcp (?:client|server)\b|rmcp|mcp\[|mcp__|invoking tool|tool call|(?:^|::|\s)mcp_[a-z]|please reauthenticate/i;
const OPENS_A_RECORD = /^\s*(?:\d{4}-\d\d-\d\dT\S*\s+)?(?:(?:error|warn|info|debug|trace|error:)\s|unexpected status)/i;
const LOG_HEADER = /\b(?:ERROR|WARN|INFO|DEBUG|TRACE)\s+([a-z\d_]+):[: ]/;
const CODEX_OWN_MODULES = ['codex_core', 'codex_login', 'codex_api', 'codex_exec'];
const MCP_TRANSPORT = /probe returned|\(HTTP 404\)/i;
const ABOUT_AUTHENTICATION = /\b401\b|unauthori[sz]ed|could not be refreshed/i;
const NOT_REFRESHED = /(?:access token|authentication session) could not be refreshed/i;
const SESSION_ENDED =
  /session (?:has )?expired|signed out|token(?:_| | is | has )expired|refresh[_ ]token[_ ](?:reused|expired|invalidated)|sign(?:ing)? in again|refresh token (?:was )?already used|not logged in/i;

const saysSessionGone = (text: string): boolean =>
  isCodexAuthError(text) || SESSION_ENDED.test(text) || NOT_REFRESHED.test(text);

function linesOutsideMcpRecords(stderr: string): string[] {
  let inMcpRecord = false;
  return stderr.split(/\r?\n/).filter((line) => {
    if (OF_MCP_ORIGIN.test(line)) inMcpRecord = true;
    else if (OPENS_A_RECORD.test(line)) inMcpRecord = false;
    return !inMcpRecord;
  });
}

function lineSaysSessionGone(line: string, strict: boolean): boolean {
  const module = LOG_HEADER.exec(line)?.[1];
  if (module ? !CODEX_OWN_MODULES.includes(module) : MCP_TRANSPORT.test(line)) return false;
  if (strict) return NOT_REFRESHED.test(line);
  return (!module || ABOUT_AUTHENTICATION.test(line)) && saysSessionGone(line);
}

/**
 * Whether Codex's own session is gone, by the texts of its error events or, with `deStderr`, by its standard error.
 * Without `estricto` it leans towards yes: a false verdict costs one renewal, a missed one ends the task.
 */
export function esSesionCaidaCodex(
  evidence: string | readonly string[] | null | undefined,
  deStderr = false,
  estricto = false,
): boolean {
  const texts = [evidence ?? []].flat();
  if (!deStderr) return saysSessionGone(texts.filter((text) => !OF_MCP_ORIGIN.test(text)).join('\n'));
  return linesOutsideMcpRecords(texts.join('\n')).some((line) => lineSaysSessionGone(line, estricto));
}
